// Generic access for applications: type objects, found by name, the views of values and entities, and what
// introspection tells of them.
#pragma once

#include "nyx/NyxType.h"
#include "nyx/Text.h"
#include "nyx/reflection/GenericIf.h"
#include "nyx/reflection/Introspection.h"
