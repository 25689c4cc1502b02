/* The profile for four inks that belong to no profile of their own. */
#pragma once

namespace tovk::colour {

/* Computed from a model of offset printing on coated paper; the engine's handle. */
void* makePressProfile();

}  // namespace tovk::colour
