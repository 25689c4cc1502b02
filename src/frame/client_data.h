/* A block of the client's own for each thread, which goes when the library stops there
 * (TOVKInitThreadLocalData). */
#pragma once

namespace tovk {

void clientDataFree();

}  // namespace tovk
