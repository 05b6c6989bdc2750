// Generic access for applications: type objects, found by name, and the views of values and entities.
#pragma once

#include "nyx/GenericIf.h"
#include "nyx/NyxType.h"
#include "nyx/Text.h"
