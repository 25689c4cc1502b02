/* Ways to extend the library: notifications, its settings, function tables and plug-ins. */
#ifndef TOVK_BX_EXTENSIONS_H
#define TOVK_BX_EXTENSIONS_H

#include "tovk/bx/types.h"

/* ---- Notifications ---- */

/* Calls `procedure` whenever the event happens on this thread, with the event's arguments and then the client
 * data. tovk/notifications.h lists the events with their exact procedure types. The owner is the plug-in that
 * asks, or NULL. Of several procedures, the one registered last is called first. What they raise is dropped.
 * Raises kBXErrBadParameter for a NULL procedure, and for a selector that is not from 0 to 127. */
TOVK_API void BWExtensionMgrRegisterNotification(int32_t selector, BXExtension owner, BXProcedure procedure,
                                                 void* clientData);
/* Like BWExtensionMgrRegisterNotification, which uses priority 0. Procedures with a lower priority are called
 * first. */
TOVK_API void BXNotificationRegister(int32_t selector, BXExtension owner, BXProcedure procedure,
                                     void* clientData, int32_t priority);
/* Takes back the registration that was made with the same arguments. */
TOVK_API void BWExtensionMgrUnregisterNotification(int32_t selector, BXExtension owner, BXProcedure procedure,
                                                   void* clientData);

/* ---- Settings of the library ---- */

/* The value of a setting; (uintptr_t)-1 when there is none. "CanEdit" is 1, and "Product" is the library's
 * name, a C string. */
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

/* Returns the table of the wanted version, or NULL. */
typedef HFT (*BXHFTProvideProc)(BXHFTServer server, uint32_t version, void* clientData);
typedef void (*BXHFTDestroyProc)(BXHFTServer server, void* clientData);

enum { kHFTEntryReplaceable = 0x1 };

/* Registers a server under a name, for this thread. `destroy` may be NULL. It is not called when the plug-in
 * that made the server is unloaded: such a plug-in forgets its tables in its first phase. */
TOVK_API BXHFTServer BXHFTServerNew(const char* name, BXHFTProvideProc provide, BXHFTDestroyProc destroy,
                                    void* clientData);
/* Unregisters the server and calls its destroy procedure. */
TOVK_API void BXHFTServerDestroy(BXHFTServer server);
/* Returns a table; NULL when no server has that name, or it refuses the version. The library's own accept any
 * version up to theirs. */
TOVK_API HFT BXGetHFTByNameAndVersion(BXAtom name, uint32_t version);

/* Returns a new table of the server, with selectors that are all unset and replaceable. Raises
 * kBXErrBadParameter for a missing or short descriptor. */
TOVK_API HFT HFTNew(BXHFTServer server, const HFTDescriptor* descriptor);
/* Like HFTNew, for a table that has no version. */
TOVK_API HFT HFTNewSimple(BXHFTServer server, int32_t selectorCount);
/* Unsets all selectors. The memory stays until the library stops, so a late call raises and does not
 * crash. */
TOVK_API void HFTDestroy(HFT table);
/* Whether the table can be used: 0 for NULL and after HFTDestroy. */
TOVK_API BXBool HFTIsValid(HFT table);
/* The version of the table; -1 when it has none or is not valid. */
TOVK_API int32_t HFTGetVersion(HFT table);
/* Puts a procedure into a selector; with kHFTEntryReplaceable it can be replaced again. Raises
 * kBXErrSelectorNotReplaceable, also for a selector that the table does not have. */
TOVK_API void HFTReplaceEntry(HFT table, int32_t selector, BXProcedure procedure, uint32_t flags);
/* Like HFTReplaceEntry, on behalf of a plug-in. The replacement is undone when the plug-in is unloaded. */
TOVK_API void HFTReplaceEntryEx(HFT table, int32_t selector, BXProcedure procedure, BXExtension client,
                                uint32_t flags);
/* Undoes the replacement by `procedure`, even if another procedure has replaced that since. */
TOVK_API void HFTUnreplaceEntry(HFT table, int32_t selector, BXProcedure procedure);
/* The procedure that this one replaced, for a replacement that adds to it; NULL when there is none. */
TOVK_API BXProcedure HFTGetReplacedEntry(HFT table, int32_t selector, BXProcedure procedure);

/* 1 for the code 6, -1 for the others from 2 to 14, else 0. */
TOVK_API int32_t BXCodeClass(int32_t code);

/* ---- Plug-ins (their side is in tovk/plugin.h) ---- */

typedef BXBool (*BXExtensionEnumProc)(BXExtension extension, void* clientData);

/* Calls the procedure for each plug-in until it returns 0, and returns that plug-in; else NULL. With
 * `onlyLiving`, plug-ins that were unloaded are left out. */
TOVK_API BXExtension BXEnumExtensions(BXExtensionEnumProc procedure, void* clientData, BXBool onlyLiving);
/* Copies the name of the plug-in's file, cut to `size` bytes with the terminator. Returns the length of the
 * whole name, without the terminator. */
TOVK_API int32_t BXExtensionGetName(BXExtension extension, char* buffer, int32_t size);
/* The name that the plug-in gave in its handshake; BXAtomNull before that. */
TOVK_API BXAtom BXExtensionGetNameAtom(BXExtension extension);

/* Returns a procedure in the form that the library can call, which on this platform is the procedure
 * itself. */
TOVK_API BXProcedure BXCallbackCreate(BXExtension extension, BXProcedure procedure);
/* Releases that form, which on this platform does nothing. */
TOVK_API void BXCallbackDestroy(BXProcedure callback);

#endif
