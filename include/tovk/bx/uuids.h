/* UUIDs. These functions never raise. Given a NULL pointer, they store no UUID, and return 0 if they have a
 * result. */
#ifndef TOVK_BX_UUIDS_H
#define TOVK_BX_UUIDS_H

#include "tovk/bx/types.h"

typedef struct BXUUID {
  uint32_t data1;
  uint16_t data2;
  uint16_t data3;
  uint8_t data4[8];
} BXUUID;

/* Writes the UUID as 36 characters (hexadecimal digits and hyphens) and a terminator. */
TOVK_API void BXUUIDToCString(char* buffer, const BXUUID* uuid);
/* Reads the text form that BXUUIDToCString writes. Returns 0 for any other text. */
TOVK_API BXBool BXUUIDFromCString(BXUUID* uuid, const char* text);
/* Makes a name-based UUID from the 16 bytes of an MD5 digest. */
TOVK_API BXBool BXUUIDGenFromHash(BXUUID* uuid, const uint8_t* hash);
/* Makes the name-based UUID (version 3) of `length` bytes in a namespace. */
TOVK_API void BXUUIDGenFromName(BXUUID* uuid, const BXUUID* nameSpace, const void* name, size_t length);
/* Makes a random UUID. Returns 0 when it cannot. */
TOVK_API BXBool BXUUIDGenUnique(BXUUID* uuid);

#endif
