/* The types that all families of the interface share. */
#ifndef TOVK_BX_TYPES_H
#define TOVK_BX_TYPES_H

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>
#include <uchar.h>

#ifdef __cplusplus
#define TOVK_API extern "C" __attribute__((visibility("default")))
#else
#include <stdbool.h>
#define TOVK_API __attribute__((visibility("default")))
#endif

typedef uint32_t BXAtom;      /* a number for an interned name; 0 is the empty name */
typedef int32_t BXFixed;      /* a 16.16 fixed-point number */
typedef uint16_t BXBool;      /* 0 or 1, where the interface has a 16-bit boolean */
typedef uint32_t BXErrorCode; /* severity << 28 | system << 16 | code; 0 is no error */

/* A procedure of any type. It is called as what its place asks for, so cast it back to exactly that. */
typedef void (*BXProcedure)(void);

typedef struct BXExtensionRec* BXExtension; /* a plug-in, or the library itself */

typedef struct BXStmRec* BXStm;               /* a byte stream */
typedef struct BXFileRec* BXFile;             /* an open file */
typedef const struct BXFileSysRec* BXFileSys; /* NULL: the default file system */
typedef struct BXPathNameRec* BXPathName;     /* a path of one file system */
typedef struct BXTextRec* BXText;             /* a text that people read */
typedef struct BXCabRec* BXCab;               /* named, typed values */

#endif
