// Generic access for applications: type objects, found by name, the views of values and entities, and what
// introspection tells of them.
#pragma once

#include "nyx/GenericIf.h"
#include "nyx/Introspection.h"
#include "nyx/NyxType.h"
#include "nyx/Text.h"
