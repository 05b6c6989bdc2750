// Attribute logs for applications: trees of entities that are mirrored between processes.
#pragma once

#include "nyx/log/AttrLog.h"
