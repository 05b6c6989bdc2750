/*
 * Writes a reference as id 0, and reads past one without using it.
 */
#include "nyx/Tables.h"

namespace Nyx {

void writeReference(NyxType const&, void const*, NboAttrLog::Out& to) { to.put(U64(0)); }
void readReference(NyxType const&, void*, NboAttrLog::In& from) { from.next<U64>(); }

}  // namespace Nyx
