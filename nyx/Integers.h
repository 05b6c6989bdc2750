// The number types of the data model, in the global namespace as its callers know them.
#pragma once

using U8 = unsigned char;
using U16 = unsigned short;
using U32 = unsigned int;
using U64 = unsigned long long;
using S8 = signed char;
using S16 = short;
using S32 = int;
using S64 = long long;
