/* The files of a session lie on a disk that can become full. */
#ifndef SESSIONS_DISK_H
#define SESSIONS_DISK_H

#include "tovk/bx/file_systems.h"

BXFileSys smallDisk();

inline constexpr int32_t plentyOfRoom = INT32_MAX;
/* Sets how many more bytes can be written. */
void setRoomOnDisk(int32_t bytes);

#endif
