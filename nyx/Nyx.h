// What applications use of the framework whatever they do: entities, their reactors, directories and the text
// form of values.
#pragma once

#include "nyx/Dir.h"
#include "nyx/Entity.h"
#include "nyx/Error.h"
#include "nyx/Text.h"
