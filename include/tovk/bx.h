/* The support layer: errors, memory, names, numbers, text, files and streams.
 *
 * Plain C. Errors are not returned but raised: push a frame, set a jump, call, and pop the frame.
 *
 *     BXExceptionFrame frame;
 *     BXPushExceptionFrame(&frame, NULL);
 *     if (_setjmp(frame.jump) == 0) {
 *       ... calls that may raise ...
 *       BXPopExceptionFrame();
 *     } else {
 *       ... frame.code says what went wrong; the frame is popped already ...
 *     }
 */
#ifndef TOVK_BX_H
#define TOVK_BX_H

#include <setjmp.h>
#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#include <uchar.h>
#define TOVK_API extern "C" __attribute__((visibility("default")))
#else
#include <stdbool.h>
#include <uchar.h>
#define TOVK_API __attribute__((visibility("default")))
#endif

/* ---- Basic types ---- */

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

/* ---- Errors ---- */

typedef struct BXExceptionFrame BXExceptionFrame;

/* Called with an error that reached its frame. When it returns, the error goes on to the next frame. When it
 * leaves by a jump or an exception, its frame is still there to be popped. */
typedef uintptr_t (*BXExceptionHandler)(BXExceptionFrame* frame, BXErrorCode code, uint32_t extra);

struct BXExceptionFrame {
  BXExceptionFrame* previous;
  BXExceptionHandler handler; /* NULL: resume at the jump buffer */
  uint32_t extra;
  BXErrorCode code;
  jmp_buf jump;
};

TOVK_API void BXPushExceptionFrame(BXExceptionFrame* frame, BXExceptionHandler handler);
TOVK_API void BXPopExceptionFrame(void);
TOVK_API BXExceptionFrame** BXGetExceptionFrameListHead(void);
TOVK_API void BXRaise(BXErrorCode code) __attribute__((noreturn));
TOVK_API void BXRaiseEx(BXErrorCode code, uint32_t extra) __attribute__((noreturn));

/* Frames of plug-ins: an error calls `callback` with the client data, usually RestorePlugInFrame with a jump
 * buffer. The frame stays until it is popped, also after an error; each serves one. */
typedef uintptr_t (*BRExceptionProc)(void* clientData);

TOVK_API void BRPushExceptionFrame(void* clientData, BRExceptionProc callback);
TOVK_API void BRPopExceptionFrame(void);
TOVK_API BXErrorCode BRGetExceptionErrorCode(void); /* what the last error was */
TOVK_API uintptr_t RestorePlugInFrame(void* jumpBuffer) __attribute__((noreturn));

/* What an error says. The buffer always ends in a zero. */
typedef char* (*BXErrorStringProc)(BXErrorCode code, char* buffer, int32_t size);

TOVK_API char* BXGetErrorString(BXErrorCode code, char* buffer, int32_t size);
TOVK_API void BXSetErrorStringProc(BXErrorStringProc procedure);
/* An error code of the client's own, with its text. The severity is from 0 to 15. */
TOVK_API BXErrorCode BXRegisterErrorString(int32_t severity, const char* text);

/* ---- Warnings ---- */

enum {                         /* what a handler can ask for */
       kBXWarningHeader = 1,   /* a file's header names no version that there is */
       kBXWarningFile = 2,     /* a damaged or odd file, while it is opened or saved */
       kBXWarningDocument = 8, /* document information, metadata, print replacements */
       kBXWarningContent = 16, /* page contents */
       kBXWarningFont = 32
};

/* The four words and the record depend on the warning. */
typedef void (*BXWarningProc)(uint32_t type, uintptr_t first, uintptr_t second, uintptr_t third,
                              uintptr_t fourth, const void* information, void* clientData);

/* A handler is a procedure with its client data. Registered again it keeps its first mask. */
TOVK_API void BXRegisterWarningHandler(BXWarningProc procedure, uint32_t mask, void* clientData);
TOVK_API void BXUnregisterWarningHandler(BXWarningProc procedure, void* clientData);
TOVK_API void BXSetWarningHandlerMask(BXWarningProc procedure, uint32_t mask, void* clientData);
TOVK_API uint32_t BXGetWarningHandlerMask(BXWarningProc procedure, void* clientData); /* 0: not registered */

/* ---- Memory ----
 *
 * Blocks of the calling thread's heap, aligned to 16 bytes. They are freed on the thread that made them, and
 * none outlives its last TOVKTerm. */

TOVK_API void* BXmalloc(size_t size); /* NULL when there is no memory */
TOVK_API void* BXrealloc(void* pointer, size_t size);
TOVK_API void BXfree(void* pointer);

/* Lets the library's caches go until `target` bytes are available or nothing is left to drop. Answers the
 * bytes gained. */
TOVK_API size_t BXPurgeMemory(size_t target);

/* ---- Names ----
 *
 * An atom is the number of an interned string. Those of the names that the library knows are the same on
 * every thread; others belong to the thread that made them. */

#define BXAtomNull ((BXAtom)0xFFFFFFFF) /* no atom */

TOVK_API BXAtom BXAtomFromString(const char* text);
TOVK_API BXBool BXAtomExistsForString(const char* text, BXAtom* atom); /* makes none; `atom` may be NULL */
TOVK_API const char* BXAtomGetString(BXAtom atom);                     /* NULL for a number not given yet */
TOVK_API BXAtom BXAtomGetCount(void);

/* ---- UUIDs ---- */

typedef struct BXUUID {
  uint32_t data1;
  uint16_t data2;
  uint16_t data3;
  uint8_t data4[8];
} BXUUID;

TOVK_API void BXUUIDToCString(char* buffer, const BXUUID* uuid); /* writes 36 characters and a zero */
TOVK_API BXBool BXUUIDFromCString(BXUUID* uuid, const char* text);
TOVK_API BXBool BXUUIDGenFromHash(BXUUID* uuid, const uint8_t* hash); /* of 16 bytes */
TOVK_API void BXUUIDGenFromName(BXUUID* uuid, const BXUUID* nameSpace, const void* name, size_t length);
TOVK_API BXBool BXUUIDGenUnique(BXUUID* uuid);

/* ---- Fixed-point geometry ---- */

/* y grows upward: a normalised rectangle has left <= right and bottom <= top. */
typedef struct BXFixedPoint {
  BXFixed h, v;
} BXFixedPoint;

typedef struct BXFixedRect {
  BXFixed left, top, right, bottom;
} BXFixedRect;

/* Maps (x, y) to (a*x + c*y + h, b*x + d*y + v). */
typedef struct BXFixedMatrix {
  BXFixed a, b, c, d, h, v;
} BXFixedMatrix;

/* Of a rectangle: (left, top), (right, top), (left, bottom), (right, bottom). */
typedef struct BXFixedQuad {
  BXFixedPoint p0, p1, p2, p3;
} BXFixedQuad;

typedef struct BXRealPoint {
  float x, y;
} BXRealPoint;

typedef struct FloatRect {
  float x0, y0, x1, y1;
} FloatRect;

/* Maps (x, y) to (a*x + c*y + e, b*x + d*y + f). */
typedef struct FloatMatrix {
  float a, b, c, d, e, f;
} FloatMatrix;

/* What does not fit becomes the nearest number that does. */
TOVK_API BXFixed BXFixedMul(BXFixed a, BXFixed b);
TOVK_API BXFixed BXFixedDiv(BXFixed a, BXFixed b);
TOVK_API float BXFixedToFloat(BXFixed number);
TOVK_API BXFixed FloatToBXFixed(double number);

/* Decimal text with at most `places` digits after the point, cut to `size` bytes with the terminator. */
TOVK_API void BXFixedToCString(BXFixed number, char* buffer, uint32_t size, int16_t places);
TOVK_API BXFixed BXCStringToFixed(const char* text);

/* The result may be the same record as an operand. Of the two matrices, `second` is applied first. */
TOVK_API void BXFixedMatrixConcat(BXFixedMatrix* result, const BXFixedMatrix* first,
                                  const BXFixedMatrix* second);
/* The identity when there is no inverse. Answers `result`. */
TOVK_API BXFixedMatrix* BXFixedMatrixInvert(BXFixedMatrix* result, const BXFixedMatrix* matrix);
TOVK_API void BXFixedMatrixTransform(BXFixedPoint* result, const BXFixedMatrix* matrix,
                                     const BXFixedPoint* point);
/* The bounding rectangle of the four transformed corners. */
TOVK_API void BXFixedMatrixTransformRect(BXFixedRect* result, const BXFixedMatrix* matrix,
                                         const BXFixedRect* rect);

/* ---- Dates and time ---- */

typedef struct BXDateRec* BXDate;         /* an instant, and the offset of the zone it was given in */
typedef struct BXTimeSpanRec* BXTimeSpan; /* a signed 64-bit number of seconds */

/* Counts may exceed their natural range: 90 minutes, 400 days. */
typedef struct BXCalendarTimeSpan {
  uint32_t years, months, days, hours, minutes, seconds;
} BXCalendarTimeSpan;

typedef struct BXTimeRec {
  int16_t year;
  int16_t month; /* 1 to 12 */
  int16_t date;  /* 1 to 31 */
  int16_t hour;
  int16_t minute;
  int16_t second;
  int16_t millisecond;
  int16_t day;       /* of the week, 0 is Sunday */
  int16_t gmtOffset; /* half hours east of UTC; -48 on input: not known */
} BXTimeRec;

enum {
  kBXDatePDF = 1,            /* D:20050131120000+01'00' */
  kBXDateDots = 2,           /* 2005.01.31 12:00:00 +01'00' */
  kBXDateDashes = 3,         /* the same with dashes; only written */
  kBXDateUTCTime = 4,        /* of ASN.1 */
  kBXDateGeneralizedTime = 5 /* of ASN.1 */
};

/* Seconds since the start of 1970, UTC. */
TOVK_API uint32_t BXSecs(void);

TOVK_API BXDate BXDateNew(void);
TOVK_API BXDate BXDateDup(BXDate date);
TOVK_API void BXDateDestroy(BXDate date);
TOVK_API void BXDateCopy(BXDate source, BXDate destination);
TOVK_API void BXDateClear(BXDate date);
TOVK_API void BXDateSetToCurrentUTCTime(BXDate date);
TOVK_API void BXDateSetToCurrentLocalTime(BXDate date);
TOVK_API void BXDateSetLocalTimeOffset(BXDate date);
TOVK_API void BXDateSetTimeFromRec(BXDate date, const BXTimeRec* record);
TOVK_API BXTimeRec BXDateGetUTCTime(BXDate date);
TOVK_API BXTimeRec BXDateGetLocalTime(BXDate date);
TOVK_API void BXDateSetTimeFromString(BXDate date, const char* text, int16_t format);
TOVK_API char* BXDateGetTimeString(BXDate date, int16_t format); /* free it with BXfree */
TOVK_API int32_t BXDateCompare(BXDate a, BXDate b);
TOVK_API void BXDateExactDiff(BXDate a, BXDate b, BXTimeSpan result);
TOVK_API void BXDateCalendarDiff(BXDate a, BXDate b, BXCalendarTimeSpan* result);
TOVK_API void BXDateAddTimeSpan(BXDate date, BXTimeSpan span);
TOVK_API void BXDateSubtractTimeSpan(BXDate date, BXTimeSpan span);
TOVK_API void BXDateAddCalendarTimeSpan(BXDate date, const BXCalendarTimeSpan* span);
TOVK_API void BXDateSubtractCalendarTimeSpan(BXDate date, const BXCalendarTimeSpan* span);

TOVK_API BXTimeSpan BXTimeSpanNew(void);
TOVK_API BXTimeSpan BXTimeSpanDup(BXTimeSpan span);
TOVK_API void BXTimeSpanDestroy(BXTimeSpan span);
TOVK_API void BXTimeSpanCopy(BXTimeSpan source, BXTimeSpan destination);
TOVK_API void BXTimeSpanSet(BXTimeSpan span, int32_t high, uint32_t low);
TOVK_API void BXTimeSpanSetFromBXInt32(BXTimeSpan span, int32_t seconds);
TOVK_API void BXTimeSpanSetFromString(BXTimeSpan span, const char* text);
/* Answers 0 and sets `overflow` when the span does not fit; else leaves `overflow` alone. */
TOVK_API int32_t BXTimeSpanGetBXInt32(BXTimeSpan span, BXBool* overflow);
TOVK_API void BXTimeSpanAdd(BXTimeSpan a, BXTimeSpan b, BXTimeSpan result);
TOVK_API void BXTimeSpanDiff(BXTimeSpan a, BXTimeSpan b, BXTimeSpan result);
TOVK_API int32_t BXTimeSpanCompare(BXTimeSpan a, BXTimeSpan b);
TOVK_API void BXTimeSpanNegate(BXTimeSpan span);

/* How long a calendar span is depends on where it begins. No base means the start of 1970. */
TOVK_API int32_t BXCalendarTimeSpanCompare(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b,
                                           BXDate base);
TOVK_API void BXCalendarTimeSpanAddWithBase(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b,
                                            BXDate base, BXCalendarTimeSpan* result);
TOVK_API void BXCalendarTimeSpanDiff(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b, BXDate base,
                                     BXCalendarTimeSpan* result);

/* ---- Notifications ---- */

/* Calls `procedure` whenever the event happens on this thread, with the event's arguments and then the client
 * data. tovk/notifications.h lists the events with their exact procedure types. The owner is the plug-in that
 * asks, or NULL. Of the procedures for one event, the one registered last is called first. */
TOVK_API void BWExtensionMgrRegisterNotification(int32_t selector, BXExtension owner, BXProcedure procedure,
                                                 void* clientData);
/* The same with a priority: procedures with a lower one are called first. The function above gives 0. */
TOVK_API void BXNotificationRegister(int32_t selector, BXExtension owner, BXProcedure procedure,
                                     void* clientData, int32_t priority);
/* Takes back the registration that was made with the same arguments. */
TOVK_API void BWExtensionMgrUnregisterNotification(int32_t selector, BXExtension owner, BXProcedure procedure,
                                                   void* clientData);

/* ---- Settings of the library ---- */

/* The value, which may be a text; (uintptr_t)-1 when there is none. */
TOVK_API uintptr_t BXGetConfiguration(BXAtom key);

/* ---- Host function tables ---- */

/* A numbered table of procedures that plug-ins call through: table[n] is selector n, from 1. Cast it to its
 * type. Selectors without a procedure raise an error. */
typedef BXProcedure* HFT;

typedef struct BXHFTServerRec* BXHFTServer;

typedef struct HFTDescriptor {
  uint32_t size; /* sizeof(HFTDescriptor) */
  int32_t selectorCount;
  int32_t version;
} HFTDescriptor;

/* Answers the table of the wanted version, or NULL. */
typedef HFT (*BXHFTProvideProc)(BXHFTServer server, uint32_t version, void* clientData);
typedef void (*BXHFTDestroyProc)(BXHFTServer server, void* clientData);

enum { kHFTEntryReplaceable = 0x1 };

TOVK_API BXHFTServer BXHFTServerNew(const char* name, BXHFTProvideProc provide, BXHFTDestroyProc destroy,
                                    void* clientData);
TOVK_API void BXHFTServerDestroy(BXHFTServer server);
TOVK_API HFT BXGetHFTByNameAndVersion(BXAtom name, uint32_t version);

TOVK_API HFT HFTNew(BXHFTServer server, const HFTDescriptor* descriptor);
TOVK_API HFT HFTNewSimple(BXHFTServer server, int32_t selectorCount);
TOVK_API void HFTDestroy(HFT table);
TOVK_API BXBool HFTIsValid(HFT table);
TOVK_API int32_t HFTGetVersion(HFT table);
TOVK_API void HFTReplaceEntry(HFT table, int32_t selector, BXProcedure procedure, uint32_t flags);
TOVK_API void HFTReplaceEntryEx(HFT table, int32_t selector, BXProcedure procedure, BXExtension client,
                                uint32_t flags);
TOVK_API void HFTUnreplaceEntry(HFT table, int32_t selector, BXProcedure procedure);
/* The procedure that this one replaced, for a replacement that adds to it; NULL when there is none. */
TOVK_API BXProcedure HFTGetReplacedEntry(HFT table, int32_t selector, BXProcedure procedure);

TOVK_API int32_t BXCodeClass(int32_t code); /* 1 for 6, -1 for the others from 2 to 14, else 0 */

/* ---- Plug-ins (their side is in tovk/plugin.h) ---- */

typedef BXBool (*BXExtensionEnumProc)(BXExtension extension, void* clientData);

/* Calls the procedure for one plug-in after the other until it answers false; answers that plug-in, else
 * NULL. */
TOVK_API BXExtension BXEnumExtensions(BXExtensionEnumProc procedure, void* clientData, BXBool onlyLiving);
TOVK_API int32_t BXExtensionGetName(BXExtension extension, char* buffer, int32_t size); /* its file's name */
TOVK_API BXAtom BXExtensionGetNameAtom(BXExtension extension); /* BXAtomNull: no name yet */

/* A procedure as the library can call it, and its release. In this library that is the procedure itself. */
TOVK_API BXProcedure BXCallbackCreate(BXExtension extension, BXProcedure procedure);
TOVK_API void BXCallbackDestroy(BXProcedure callback);

/* ---- File systems and path names ---- */

/* Every file is reached through a file system: a record of procedures. NULL means the default one, the
 * machine's own. A client may supply others; a record may stop early (its size says where) and leave any
 * procedure NULL, and what it lacks is then not to be had on that file system.
 *
 * A path name is an opaque handle of the file system that made it, and is released there. Strings that these
 * functions return are freed with BXfree. */
typedef struct BXFileSysRec BXFileSysRec;
typedef struct BXMDFileRec* BXMDFile; /* a file system's own token for an open file, whatever it is */
typedef struct BXFolderIteratorRec* BXFolderIterator;
typedef struct BXFileSysItemPropsRec BXFileSysItemPropsRec;

typedef struct BXPlatformPathRec {
  BXAtom type;
  void* data; /* of type Cstring: zero-terminated text */
} BXPlatformPathRec;
typedef BXPlatformPathRec* BXPlatformPath;

typedef struct BXFileRange {
  int32_t offset;
  int32_t length;
} BXFileRange;

struct BXFileSysRec {
  uint32_t size; /* sizeof(BXFileSysRec) */

  BXErrorCode (*open)(BXPathName path, uint16_t mode, BXMDFile* handle);
  BXErrorCode (*close)(BXMDFile handle);
  BXErrorCode (*flush)(BXMDFile handle);
  BXErrorCode (*setPos)(BXMDFile handle, int32_t position);
  BXErrorCode (*getPos)(BXMDFile handle, int32_t* position);
  BXErrorCode (*setEOF)(BXMDFile handle, int32_t end);
  BXErrorCode (*getEOF)(BXMDFile handle, int32_t* end);
  /* Both answer the number of bytes moved; the item size is always 1. */
  int32_t (*read)(void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error);
  int32_t (*write)(const void* buffer, int32_t itemSize, int32_t count, BXMDFile handle, BXErrorCode* error);

  BXErrorCode (*remove)(BXPathName path);
  BXErrorCode (*rename)(BXMDFile* handle, BXPathName oldPath,
                        BXPathName newPath); /* an open file; may replace its handle */
  BXBool (*isSameFile)(BXMDFile handle, BXPathName openPath, BXPathName otherPath);
  BXErrorCode (*getName)(BXPathName path, char* buffer, int32_t size); /* the last component */
  BXPathName (*getTempPathName)(BXPathName near);
  BXPathName (*copyPathName)(BXPathName path);
  char* (*diPathFromPath)(BXPathName path, BXPathName relativeTo);
  BXPathName (*pathFromDIPath)(const char* text, BXPathName relativeTo);
  void (*disposePathName)(BXPathName path);
  BXAtom (*getFileSysName)(void);
  uint32_t (*getStorageFreeSpace)(BXPathName path); /* the largest number when there is more */
  BXErrorCode (*flushVolume)(BXPathName path);

  /* Files whose bytes arrive in pieces. */
  uint32_t (*getFileFlags)(BXMDFile handle);
  void (*reserved1)(void);
  void (*reserved2)(void);
  void (*reserved3)(void);
  void (*yield)(BXMDFile handle); /* lets the source run while a read waits */
  BXErrorCode (*mreadRequest)(BXMDFile handle, BXFile file, const BXFileRange* ranges, int32_t count);
  uint32_t (*getStatus)(BXMDFile handle); /* bit 0: the user stopped the transfer */

  BXPathName (*createPathName)(BXAtom type, const void* data, const void* second);
  BXPathName (*acquireFileSysPath)(BXPathName path, BXFileSys target);
  void (*clearOutstandingMReads)(BXMDFile handle);

  BXErrorCode (*getItemProps)(BXPathName path, BXFileSysItemPropsRec* properties);
  BXFolderIterator (*firstFolderItem)(BXPathName folder, BXFileSysItemPropsRec* properties, BXPathName* item);
  BXBool (*nextFolderItem)(BXFolderIterator iterator, BXFileSysItemPropsRec* properties, BXPathName* item);
  void (*destroyFolderIterator)(BXFolderIterator iterator);

  uint32_t (*setMode)(BXMDFile handle, uint32_t value, uint32_t mask); /* answers the flags as they were */
  char* (*urlFromPath)(BXPathName path);
  BXPathName (*acquireParent)(BXPathName path);
  BXErrorCode (*createFolder)(BXPathName path);
  BXErrorCode (*removeFolder)(BXPathName path);
  char* (*displayStringFromPath)(BXPathName path);
  void (*setTypeAndCreator)(BXPathName path, uint32_t type, uint32_t creator);
  void (*getTypeAndCreator)(BXPathName path, uint32_t* type, uint32_t* creator);
  BXMDFile (*reopen)(BXMDFile handle, uint16_t mode, BXErrorCode* error);
  BXErrorCode (*hardFlush)(BXMDFile handle);
  void* (*getPlatformThing)(BXPathName path, BXAtom type);
  BXErrorCode (*getItemPropsAsCab)(BXPathName path, BXCab cab);
  BXErrorCode (*canPerformOpOnItem)(BXPathName path, BXAtom operation);
  BXErrorCode (*performOpOnItem)(BXPathName path, BXAtom operation, BXCab parameters);
  BXErrorCode (*acquirePlatformPath)(BXPathName path, BXAtom type, BXPlatformPath* result);
  void (*releasePlatformPath)(BXPlatformPath path);
  BXErrorCode (*getNameAsText)(BXPathName path, BXText text);
  BXErrorCode (*displayTextFromPath)(BXPathName path, BXText text);
  void (*rangeArrived)(int32_t offset, int32_t length, uint32_t zero);
  BXBool (*canSetEOF)(BXMDFile handle, int32_t end);
  BXErrorCode (*diPathFromPathEx)(BXPathName path, BXPathName relativeTo, BXText text);
  BXPathName (*pathFromDIPathEx)(BXText text, BXPathName relativeTo);

  /* Files of any size. Without these a file system holds files up to 2 GB. */
  void (*getFilePosLimit)(int64_t* limit);
  BXErrorCode (*open64)(BXPathName path, uint16_t mode, BXMDFile* handle);
  BXErrorCode (*setPos64)(BXMDFile handle, int64_t position);
  BXErrorCode (*getPos64)(BXMDFile handle, int64_t* position);
  BXErrorCode (*setEOF64)(BXMDFile handle, int64_t end);
  BXErrorCode (*getEOF64)(BXMDFile handle, int64_t* end);

  BXErrorCode (*getNameForDisplay)(BXPathName path, BXText text);

  /* Puts an open file into the place of `target` (which may be missing) in one step, with the target's access
   * rights: wholly or not at all. The handle stays open. */
  BXErrorCode (*replace)(BXMDFile handle, BXPathName path, BXPathName target);
};

TOVK_API BXFileSys BXGetDefaultFileSys(void);
TOVK_API BXFileSys BXGetRamFileSys(void);                /* files in memory, shared by all threads */
TOVK_API void BXRamFileSysSetLimitKB(int32_t kilobytes); /* how much of them stays in memory; 0: all */
TOVK_API BXFileSys BXGetTempFileSys(void);               /* where this thread keeps temporary files */
TOVK_API void BXSetTempFileSys(BXFileSys fileSys);

/* File systems that this thread finds by their names. */
TOVK_API BXBool BXFileRegisterFileSys(BXExtension owner, BXFileSys fileSys);
TOVK_API BXBool BXFileUnregisterFileSys(BXExtension owner, BXFileSys fileSys);
TOVK_API BXFileSys BXFileGetFileSysByName(BXAtom name);

/* A path name of the default file system. Of a relative path it is the full one. */
TOVK_API BXPathName BXPathFromPlatformPath(const char* path);
TOVK_API BXPathName BXFileSysCreatePathName(BXFileSys fileSys, BXAtom type, const void* data,
                                            const void* second);
TOVK_API BXPathName BXFileSysCopyPathName(BXFileSys fileSys, BXPathName path);
TOVK_API void BXFileSysReleasePathName(BXFileSys fileSys, BXPathName path);
TOVK_API BXPathName BXFileSysAcquireParent(BXFileSys fileSys, BXPathName path);
/* The same file on another file system; copied there when it must be. */
TOVK_API BXPathName BXFileSysAcquireFileSysPath(BXFileSys fileSys, BXPathName path, BXFileSys target);
TOVK_API BXErrorCode BXFileSysGetNameFromPath(BXFileSys fileSys, BXPathName path, char* buffer, int32_t size);
TOVK_API BXErrorCode BXFileSysGetNameFromPathAsBXText(BXFileSys fileSys, BXPathName path, BXText text);
TOVK_API BXErrorCode BXFileSysGetNameFromPathForDisplay(BXFileSys fileSys, BXPathName path, BXText text);
TOVK_API char* BXFileSysDisplayStringFromPath(BXFileSys fileSys, BXPathName path);
TOVK_API BXErrorCode BXFileSysDisplayBXTextFromPath(BXFileSys fileSys, BXPathName path, BXText text);
TOVK_API char* BXFileSysURLFromPath(BXFileSys fileSys, BXPathName path);

/* Paths as file specifications in PDF documents have them. */
TOVK_API char* BXFileSysDIPathFromPath(BXFileSys fileSys, BXPathName path, BXPathName relativeTo);
TOVK_API BXErrorCode BXFileSysDIPathFromPathEx(BXFileSys fileSys, BXPathName path, BXPathName relativeTo,
                                               BXText text);
TOVK_API BXPathName BXFileSysPathFromDIPath(BXFileSys fileSys, const char* text, BXPathName relativeTo);
TOVK_API BXPathName BXFileSysPathFromDIPathEx(BXFileSys fileSys, BXText text, BXPathName relativeTo);

TOVK_API BXErrorCode BXFileSysAcquirePlatformPath(BXFileSys fileSys, BXPathName path, BXAtom type,
                                                  BXPlatformPath* result);
TOVK_API void BXFileSysReleasePlatformPath(BXFileSys fileSys, BXPlatformPath path);
TOVK_API char* BXPlatformPathGetCstringPtr(BXPlatformPath path);
/* The forms of other platforms: always NULL here. */
TOVK_API void* BXPlatformPathGetFSSpecPtr(BXPlatformPath path);
TOVK_API void* BXPlatformPathGetFSRefPtr(BXPlatformPath path);
TOVK_API void* BXPlatformPathGetFSRefWithCFStringRefRecPtr(BXPlatformPath path);
TOVK_API void* BXPlatformPathGetCFURLRefRecPtr(BXPlatformPath path);
TOVK_API void* BXPlatformPathGetPOSIXPathPtr(BXPlatformPath path);
TOVK_API void* BXFileSysGetPlatformThing(BXFileSys fileSys, BXPathName path, BXAtom type); /* always NULL */

/* A name in `near`'s folder (or in the thread's folder for temporary files) that nothing else uses. */
TOVK_API BXPathName BXFileSysGetTempPathName(BXFileSys fileSys, BXPathName near);
TOVK_API BXPathName BXFileSysGetDefaultTempPath(void); /* not a copy */
TOVK_API BXBool BXFileSysSetDefaultTempPath(BXFileSys fileSys, BXPathName path);

TOVK_API BXErrorCode BXFileSysRemove(BXFileSys fileSys, BXPathName path);
TOVK_API uint32_t BXFileSysGetStorageFreeSpace(BXFileSys fileSys, BXPathName path);
TOVK_API BXErrorCode BXFileSysFlushVolume(BXFileSys fileSys, BXPathName path);
TOVK_API int64_t BXFileSysGetFilePosLimit(BXFileSys fileSys);
TOVK_API void BXFileSysSetTypeAndCreator(BXFileSys fileSys, BXPathName path, uint32_t type, uint32_t creator);
TOVK_API void BXFileSysGetTypeAndCreator(BXFileSys fileSys, BXPathName path, uint32_t* type,
                                         uint32_t* creator);
TOVK_API BXErrorCode BXFileSysCanPerformOpOnItem(BXFileSys fileSys, BXPathName path, BXAtom operation);
TOVK_API BXErrorCode BXFileSysPerformOpOnItem(BXFileSys fileSys, BXPathName path, BXAtom operation,
                                              BXCab parameters);

/* ---- Files ---- */

/* An open file belongs to the thread that opened it. Opening, closing and reopening answer an error code; the
 * other calls raise. */

enum { /* open modes */
       kBXFileRead = 0x1,
       kBXFileWrite = 0x2,
       kBXFileCreate = 0x4, /* a new file, or an old one made empty */
       kBXFileSequential = 0x8,
       kBXFileTemporary = 0x40 /* gone when it is closed */
};

enum { /* what getFileFlags answers */
       kBXFileSlow = 0x1,
       kBXFileServedInPieces = 0x2,
       kBXFileTakesRequests = 0x4, /* several ranges in one request */
       kBXFilePushed = 0x8         /* the bytes arrive through BXFilePushData */
};

enum { /* mode flags, for BXFileSetMode */
       kBXFileNoYield = 0x1,
       kBXFileNoReadAhead = 0x2,
       kBXFileNoWait = 0x4,    /* a read of missing bytes raises "Bytes not ready." */
       kBXFileNoRequest = 0x8, /* with kBXFileNoWait: and does not ask for them */
       kBXFileReadWhenStopped = 0x1000
};

TOVK_API BXErrorCode BXFileSysOpenFile(BXFileSys fileSys, BXPathName path, uint16_t mode,
                                       BXFile* file); /* up to 2 GB */
TOVK_API BXErrorCode BXFileSysOpenFile64(BXFileSys fileSys, BXPathName path, uint16_t mode, BXFile* file);
TOVK_API BXErrorCode BXFileReopen(BXFile file, uint16_t mode);
TOVK_API BXErrorCode BXFileClose(BXFile file); /* the file is gone, whatever the answer */

TOVK_API int32_t BXFileRead(BXFile file, void* buffer, int32_t count);
TOVK_API int32_t BXFileWrite(BXFile file, const void* buffer, int32_t count);
TOVK_API void BXFileFlush(BXFile file);
TOVK_API BXErrorCode BXFileHardFlush(BXFile file); /* down to the disk */

TOVK_API int32_t BXFileGetPos(BXFile file);
TOVK_API int64_t BXFileGetPos64(BXFile file);
TOVK_API void BXFileSetPos(BXFile file, int32_t position);
TOVK_API void BXFileSetPos64(BXFile file, int64_t position);
TOVK_API int32_t BXFileGetEOF(BXFile file);
TOVK_API int64_t BXFileGetEOF64(BXFile file);
TOVK_API void BXFileSetEOF(BXFile file, int32_t end);
TOVK_API void BXFileSetEOF64(BXFile file, int64_t end);
TOVK_API BXBool BXFileCanSetEOF(BXFile file, int32_t end);

TOVK_API uint16_t BXFileGetOpenMode(BXFile file);
TOVK_API BXFileSys BXFileGetFileSys(BXFile file);
TOVK_API BXPathName BXFileAcquirePathName(BXFile file);
TOVK_API char* BXFileGetURL(BXFile file);
TOVK_API BXBool BXFileIsSame(BXFile file, BXPathName path, BXFileSys fileSys);
TOVK_API BXBool BXFileGetMDFile(BXFile file, BXMDFile* handle, BXFileSys* fileSys);
TOVK_API BXBool BXFileFromMDFile(BXMDFile handle, BXFileSys fileSys, BXFile* file);

/* Files that a client serves in pieces: the library asks for ranges, the client pushes the bytes. */
TOVK_API void BXFileMReadRequest(BXFile file, const BXFileRange* ranges, int32_t count);
TOVK_API void BXFilePushData(BXFile file, const void* data, int32_t offset, int32_t length);
TOVK_API void BXFileClearOutstandingMReads(BXFile file);
TOVK_API BXBool BXFileHasOutstandingMReads(BXFile file);
TOVK_API uint32_t BXFileSetMode(BXFile file, uint32_t value,
                                uint32_t mask); /* answers the flags as they were */

/* ---- Folders and item properties ---- */

/* Fields beyond the size are neither read nor written. */
struct BXFileSysItemPropsRec {
  uint32_t size; /* sizeof(BXFileSysItemPropsRec) */
  BXBool isThere;
  int16_t type; /* 0 a file, 1 a folder, -1 not known */
  BXBool isHidden;
  BXBool isReadOnly;
  BXBool creationDateKnown;
  BXTimeRec creationDate;
  BXBool modDateKnown;
  BXTimeRec modDate;
  uint32_t fileSize;
  uint32_t fileSizeHigh;
  int32_t folderSize; /* number of items; -1 not counted */
  uint32_t creatorCode;
  uint32_t typeCode;
};

TOVK_API BXErrorCode BXFileSysGetItemProps(BXFileSys fileSys, BXPathName path,
                                           BXFileSysItemPropsRec* properties);
TOVK_API BXErrorCode BXFileSysGetItemPropsAsCab(BXFileSys fileSys, BXPathName path, BXCab cab);
TOVK_API BXErrorCode BXFileSysConvertCabToItemProps(BXFileSysItemPropsRec* properties, BXCab cab);
TOVK_API BXErrorCode BXFileSysConvertItemPropsToCab(BXCab cab, const BXFileSysItemPropsRec* properties);

/* NULL when the folder is empty. Properties and item path are answered when asked for; release each path. */
TOVK_API BXFolderIterator BXFileSysFirstFolderItem(BXFileSys fileSys, BXPathName folder,
                                                   BXFileSysItemPropsRec* properties, BXPathName* item);
TOVK_API BXBool BXFileSysNextFolderItem(BXFileSys fileSys, BXFolderIterator iterator,
                                        BXFileSysItemPropsRec* properties, BXPathName* item);
TOVK_API void BXFileSysDestroyFolderIterator(BXFileSys fileSys, BXFolderIterator iterator);

TOVK_API BXErrorCode BXFileSysCreateFolder(BXFileSys fileSys, BXPathName path, BXBool createParents);
TOVK_API BXErrorCode BXFileSysRemoveFolder(BXFileSys fileSys, BXPathName path);

/* ---- Streams ----
 *
 * Functions of an open stream do not raise: a short count or -1 tells of the end or of an error. */

/* Fills a buffer and answers how many bytes it placed there; 0 or -1 at the end. */
typedef int32_t (*BXStmReadProc)(void* buffer, int32_t size, void* clientData);
/* Takes data and answers how many bytes; fewer than offered are an error. */
typedef int32_t (*BXStmWriteProc)(const void* data, int32_t count, void* clientData);
typedef void (*BXStmDestroyProc)(void* clientData);
typedef void (*BXStmSeekProc)(int64_t position, void* clientData);
typedef int64_t (*BXStmLengthProc)(void* clientData);

typedef struct BXProcStmRdExRec {
  size_t size; /* of the fields that are set */
  BXStmReadProc read;
  BXStmDestroyProc destroy; /* or NULL; when the stream goes */
  BXStmSeekProc seek;       /* or NULL */
  BXStmLengthProc length;   /* for seeks from the end */
  uint32_t bufferSize;      /* 0 is 65,536 */
} BXProcStmRdExRec;

/* Over a file, which stays open; writing starts at its end. A buffer size of 0 is 4,096. */
TOVK_API BXStm BXFileStmRdOpen(BXFile file, uint16_t bufferSize);
TOVK_API BXStm BXFileStmWrOpen(BXFile file, uint16_t bufferSize);
/* Over a block of memory, which must outlive the stream. */
TOVK_API BXStm BXMemStmRdOpen(const void* data, size_t length);
TOVK_API BXStm BXProcStmRdOpen(BXStmReadProc read, void* clientData);
TOVK_API BXStm BXProcStmRdOpenEx(const BXProcStmRdExRec* procedures, void* clientData);
TOVK_API BXStm BXProcStmWrOpen(BXStmWriteProc write, BXStmDestroyProc destroy, void* clientData);

/* Answer the number of whole items. */
TOVK_API int32_t BXStmRead(void* destination, int32_t itemSize, int32_t itemCount, BXStm stream);
TOVK_API int32_t BXStmWrite(const void* source, int32_t itemSize, int32_t itemCount, BXStm stream);
/* Writes out what is buffered, or reads to the end. Answer 0, or -1 after an error. */
TOVK_API int32_t BXStmFlush(BXStm stream);
TOVK_API int32_t BXStmClose(BXStm stream);

/* ---- Text ----
 *
 * A BXText holds UTF-16 and, beside it or in its place, bytes in one host encoding; each form is made from
 * the other when it is asked for. Pointers answered by functions without "Copy" belong to the text and stay
 * valid until it changes; copies are freed with BXfree.
 *
 * A host encoding is a character-set number (0 Western, 128 Japanese, 129 Korean, 134 and 136 Chinese, ...);
 * 255 is PDFDocEncoding. A script is one of the numbers that BXScriptToHostEncoding knows. */

/* The forms in which Unicode text comes and goes. */
enum {
  kBXTextUTF16BE = 0,
  kBXTextUTF16 = 1, /* in the machine's byte order */
  kBXTextUTF8 = 2,
  kBXTextUTF32BE = 3,
  kBXTextUTF32 = 4
};

TOVK_API uint32_t BXScriptToHostEncoding(int32_t script);
TOVK_API int32_t BXScriptFromHostEncoding(uint32_t encoding); /* -1: the encoding belongs to no script */
/* 1 when the byte begins a two-byte character, else 0. */
TOVK_API int32_t BXHostMBLen(uint32_t encoding, uint8_t byte);
TOVK_API BXBool BXIsValidUTF8(const char* bytes, int32_t length);

TOVK_API BXText BXTextNew(void);
TOVK_API void BXTextDestroy(BXText text);
TOVK_API BXText BXTextDup(BXText text);
TOVK_API void BXTextCopy(BXText destination, BXText source);

/* Without a length the characters end at a zero one. Lengths are in bytes. */
TOVK_API BXText BXTextFromUnicode(const void* characters, int16_t format);
TOVK_API BXText BXTextFromSizedUnicode(const void* characters, int16_t format, int32_t length);
TOVK_API BXText BXTextFromEncoded(const char* bytes, uint32_t encoding);
TOVK_API BXText BXTextFromSizedEncoded(const char* bytes, int32_t length, uint32_t encoding);
TOVK_API BXText BXTextFromScriptText(const char* bytes, int32_t script);
TOVK_API BXText BXTextFromSizedScriptText(const char* bytes, int32_t length, int32_t script);
/* The text strings of PDF files: PDFDocEncoding, or UTF-16 after a byte-order mark. */
TOVK_API BXText BXTextFromPDText(const char* bytes);
TOVK_API BXText BXTextFromSizedPDText(const char* bytes, int32_t length);
TOVK_API BXText BXTextFromInt32(int32_t value);
TOVK_API BXText BXTextFromUns32(uint32_t value);

TOVK_API void BXTextSetUnicode(BXText text, const void* characters, int16_t format);
TOVK_API void BXTextSetSizedUnicode(BXText text, const void* characters, int16_t format, int32_t length);
TOVK_API void BXTextSetEncoded(BXText text, const char* bytes, uint32_t encoding);
TOVK_API void BXTextSetSizedEncoded(BXText text, const char* bytes, int32_t length, uint32_t encoding);
TOVK_API void BXTextSetScriptText(BXText text, const char* bytes, int32_t script);
TOVK_API void BXTextSetSizedScriptText(BXText text, const char* bytes, int32_t length, int32_t script);
TOVK_API void BXTextSetPDText(BXText text, const char* bytes);
TOVK_API void BXTextSetSizedPDText(BXText text, const char* bytes, int32_t length);
TOVK_API void BXTextMakeEmpty(BXText text);

TOVK_API const char16_t* BXTextGetUnicode(BXText text);
TOVK_API void* BXTextGetUnicodeCopy(BXText text, int16_t format);
TOVK_API const char* BXTextGetEncoded(BXText text, uint32_t encoding);
TOVK_API char* BXTextGetEncodedCopy(BXText text, uint32_t encoding);
TOVK_API const char* BXTextGetScriptText(BXText text, int32_t script);
TOVK_API char* BXTextGetScriptTextCopy(BXText text, int32_t script);
TOVK_API char* BXTextGetPDTextCopy(BXText text, int32_t* length); /* length may be NULL */
TOVK_API BXBool BXTextIsEmpty(BXText text);

/* Two ASCII letters, the first in the high byte; 0 when unset. */
TOVK_API uint16_t BXTextGetLanguage(BXText text);
TOVK_API uint16_t BXTextGetCountry(BXText text);
TOVK_API void BXTextSetLanguage(BXText text, uint16_t language);
TOVK_API void BXTextSetCountry(BXText text, uint16_t country);

/* The encoding (or script) that can hold the text: the preferred one when it can. */
TOVK_API uint32_t BXTextGetBestEncoding(BXText text, uint32_t preferred);
TOVK_API int32_t BXTextGetBestScript(BXText text, int32_t preferred);

/* Negative, 0 or positive; 0 only for equal texts. BXTextCmp orders as the user's language does. */
TOVK_API int32_t BXTextCmp(BXText a, BXText b);
TOVK_API int32_t BXTextCaseSensitiveCmp(BXText a, BXText b);

TOVK_API void BXTextCat(BXText destination, BXText source);
TOVK_API void BXTextCatMany(BXText destination, ...);                        /* texts, then NULL */
TOVK_API void BXTextReplace(BXText text, BXText target, BXText replacement); /* a NULL replacement deletes */
TOVK_API void BXTextReplaceASCII(BXText text, const char* target, BXText replacement);
TOVK_API void BXTextReplaceBadChars(BXText text, const char* badCharacters, char replacement);

/* What BXTextFilter can do. */
enum {
  kBXTextFilterNone = 0,
  kBXTextFilterLineEnds = 1, /* every line end becomes CR LF */
  kBXTextFilterUpperCase = 2,
  kBXTextFilterMaskLetters = 3,      /* letters become X and x, placeholders stay */
  kBXTextFilterUpperCaseFormat = 4,  /* upper case, placeholders stay */
  kBXTextFilterMnemonics = 5,        /* the marks of menu shortcuts go */
  kBXTextFilterNarrow = 6,           /* fullwidth forms become ASCII */
  kBXTextFilterOneLine = 7,          /* every line end becomes a space */
  kBXTextFilterPseudoLanguage = 1000 /* a mock translation that stays readable */
};

TOVK_API void BXTextFilter(BXText text, int16_t filter);
TOVK_API void BXTextNormalizeEndOfLine(BXText text);

/* Replaces every %expression% of the text by its value; names in it are entries of the cabinet. */
TOVK_API void BXTextEval(BXText text, BXCab cabinet);

/* A procedure that expressions can call: a pointer entry whose type name is "BXTextEvalProc". */
typedef BXText (*BXTextEvalProc)(BXCab arguments);

/* ---- Cabinets ----
 *
 * A key is a name of letters, digits, spaces and "_", or a path of names joined by ":" that leads through
 * cabinets in cabinets. A put under a NULL key appends under the next free number. A put whose path
 * leads through another value than a cabinet stores nothing.
 *
 * Strings, binaries, texts and cabinets that are put belong to the cabinet from then on, unless the put
 * raises. When nothing was stored, a cabinet stays the caller's and the others are freed. A NULL one removes
 * the key. Getters answer the default (or NULL) when there is no such entry of that type. */

/* Types of values. */
enum {
  kBXCabNone = -1,
  kBXCabBool = 0,
  kBXCabInt = 1,
  kBXCabAtom = 2,
  kBXCabDouble = 3,
  kBXCabString = 4,
  kBXCabText = 5,
  kBXCabBinary = 6,
  kBXCabPointer = 7,
  kBXCabCabinet = 8,
  kBXCabNull = 9,
  kBXCabUns = 10,
  kBXCabInt64 = 11,
  kBXCabUns64 = 12
};

/* Answers whether to go on. */
typedef BXBool (*BXCabEnumProc)(BXCab cabinet, const char* key, int16_t type, void* clientData);
typedef void (*BXCabPointerDestroyProc)(void* pointer);

TOVK_API BXCab BXCabNew(void);
TOVK_API void BXCabDestroy(BXCab cabinet);
TOVK_API BXCab BXCabDup(BXCab cabinet);
TOVK_API void BXCabCopy(BXCab source, BXCab destination);
TOVK_API int32_t BXCabNumEntries(BXCab cabinet);
TOVK_API BXBool BXCabKnown(BXCab cabinet, const char* key);
TOVK_API int16_t BXCabGetType(BXCab cabinet, const char* key);

TOVK_API void BXCabPutBool(BXCab cabinet, const char* key, BXBool value);
TOVK_API void BXCabPutInt(BXCab cabinet, const char* key, int32_t value);
TOVK_API void BXCabPutUns(BXCab cabinet, const char* key, uint32_t value);
TOVK_API void BXCabPutInt64(BXCab cabinet, const char* key, int64_t value);
TOVK_API void BXCabPutUns64(BXCab cabinet, const char* key, uint64_t value);
TOVK_API void BXCabPutAtom(BXCab cabinet, const char* key, BXAtom value);
TOVK_API void BXCabPutDouble(BXCab cabinet, const char* key, double value);
TOVK_API void BXCabPutNull(BXCab cabinet, const char* key);
TOVK_API void BXCabPutString(BXCab cabinet, const char* key, char* string);
TOVK_API void BXCabPutBinary(BXCab cabinet, const char* key, void* data, int32_t length);
TOVK_API void BXCabPutText(BXCab cabinet, const char* key, BXText text);
TOVK_API void BXCabPutCab(BXCab cabinet, const char* key, BXCab value);
/* The same pointer under several keys is one shared value: `destroy` (may be NULL) runs once, at the last. */
TOVK_API void BXCabPutPointerRaw(BXCab cabinet, const char* key, const char* typeName, void* pointer,
                                 BXCabPointerDestroyProc destroy);

TOVK_API BXBool BXCabGetBool(BXCab cabinet, const char* key, BXBool defaultValue);
TOVK_API int32_t BXCabGetInt(BXCab cabinet, const char* key, int32_t defaultValue);
TOVK_API uint32_t BXCabGetUns(BXCab cabinet, const char* key, uint32_t defaultValue);
TOVK_API int64_t BXCabGetInt64(BXCab cabinet, const char* key, int64_t defaultValue);
TOVK_API uint64_t BXCabGetUns64(BXCab cabinet, const char* key, uint64_t defaultValue);
TOVK_API BXAtom BXCabGetAtom(BXCab cabinet, const char* key, BXAtom defaultValue);
TOVK_API double BXCabGetDouble(BXCab cabinet, const char* key, double defaultValue);
TOVK_API char* BXCabGetString(BXCab cabinet, const char* key);
TOVK_API char* BXCabGetStringCopy(BXCab cabinet, const char* key);
TOVK_API void* BXCabGetBinary(BXCab cabinet, const char* key, int32_t* length);
TOVK_API void* BXCabGetBinaryCopy(BXCab cabinet, const char* key, int32_t* length);
TOVK_API BXText BXCabGetText(BXCab cabinet, const char* key);
TOVK_API BXCab BXCabGetCab(BXCab cabinet, const char* key);
TOVK_API void* BXCabGetPointerRaw(BXCab cabinet, const char* key, const char* typeName);
TOVK_API const char* BXCabGetPointerType(BXCab cabinet, const char* key);
TOVK_API BXCabPointerDestroyProc BXCabGetPointerDestroyProc(BXCab cabinet, const char* key);

/* These take the entry out and hand its value to the caller. */
TOVK_API char* BXCabDetachString(BXCab cabinet, const char* key);
TOVK_API void* BXCabDetachBinary(BXCab cabinet, const char* key, int32_t* length);
TOVK_API BXText BXCabDetachText(BXCab cabinet, const char* key);
TOVK_API BXCab BXCabDetachCab(BXCab cabinet, const char* key);
/* `last` tells whether no other entry holds the pointer. */
TOVK_API void* BXCabDetachPointerRaw(BXCab cabinet, const char* key, const char* typeName, BXBool* last);

TOVK_API void BXCabRemove(BXCab cabinet, const char* key);
TOVK_API void BXCabRename(BXCab cabinet, const char* oldName, const char* newName);
TOVK_API void BXCabMakeEmpty(BXCab cabinet);
TOVK_API void BXCabDestroyEmpties(BXCab cabinet, BXBool recursive);

/* Numbers first, in their order, then the other names. */
TOVK_API void BXCabEnum(BXCab cabinet, BXCabEnumProc procedure, void* clientData);
TOVK_API void BXConstCabEnum(BXCab cabinet, BXCabEnumProc procedure, void* clientData);

TOVK_API BXBool BXCabEqual(BXCab a, BXCab b);
TOVK_API BXBool BXCabValueEqual(BXCab a, const char* keyA, BXCab b, const char* keyB);

enum {                            /* what BXCabMunge does to the destination */
       kBXCabRemoveKnown = 0,     /* remove the keys that the source has */
       kBXCabRemoveUnknown = 1,   /* remove the keys that the source lacks */
       kBXCabRemoveEqual = 2,     /* remove what equals the source's value */
       kBXCabRemoveDifferent = 3, /* remove what differs from the source's value */
       kBXCabCopyAll = 4,
       kBXCabCopyKnown = 5,   /* copy what the destination has already */
       kBXCabCopyUnknown = 6, /* copy what the destination lacks */
       kBXCabRemoveNull = 7   /* remove the keys whose source value is null */
};

TOVK_API void BXCabMunge(BXCab destination, BXCab source, int32_t mode);

typedef struct BXCabEntryRec {
  const char* key; /* NULL ends the array */
  int16_t type;
  int32_t value;       /* a bool, an int, an atom, the length of a binary, the script of a text */
  const void* pointer; /* the characters of a string or text, the bytes of a binary */
  double number;       /* a double, uns, int64 or uns64 */
} BXCabEntryRec;

TOVK_API BXCab BXCabFromEntryList(const BXCabEntryRec* entries);

/* A path of a file system, kept in a form that outlives the session. The cabinet takes the path name; the
 * getters' results belong to the caller, and are both NULL when there are none. */
TOVK_API void BXCabPutPathName(BXCab cabinet, const char* key, BXFileSys fileSys, BXPathName path);
TOVK_API void BXCabGetPathNameCopy(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path);
TOVK_API void BXCabDetachPathName(BXCab cabinet, const char* key, BXFileSys* fileSys, BXPathName* path);

/* A cabinet as text. Pointers and 64-bit integers have no form there and are left out. The reader answers
 * NULL for anything malformed. */
TOVK_API void BXCabWriteToStream(BXCab cabinet, BXStm stream);
TOVK_API BXCab BXCabReadFromStream(BXStm stream);

/* ---- Progress of long operations ---- */

/* Any procedure may be NULL, but values and texts are only reported when all of them are there. */
typedef struct BXProgressMonitorProcs {
  size_t size; /* sizeof(BXProgressMonitorProcs) */
  void (*beginOperation)(void* clientData);
  void (*endOperation)(void* clientData);
  void (*setDuration)(int32_t duration, void* clientData);
  void (*setCurrValue)(int32_t value, void* clientData);
  int32_t (*getDuration)(void* clientData);
  int32_t (*getCurrValue)(void* clientData);
  void (*setText)(BXText text, void* clientData);
} BXProgressMonitorProcs;

/* Asked now and then; a true answer ends the operation. */
typedef BXBool (*BXCancelProc)(void* clientData);

#endif
