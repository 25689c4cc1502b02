/* A per-thread block of client data, freed when the library stops on that thread
 * (TOVKInitThreadLocalData). */
#pragma once

namespace tovk {

void clientDataFree();

}  // namespace tovk
