/* For authors of plug-ins.
 *
 * A plug-in is a shared object with the ending .ppi in the folder pdfplug_ins beside the program, or in a
 * folder in there. It exports PlugInMain, and the library starts it in steps; each returns false to give up:
 *
 *   1. PlugInMain stores the version of this protocol, kBXPlugInVersion, and the setup procedure.
 *   2. The setup procedure gets the table of core functions, which leads to all other tables, and stores
 *      the handshake procedure.
 *   3. The handshake procedure stores the plug-in's name and the procedures for the next step.
 *   4. Every plug-in makes its own tables (first phase), then replaces entries of others (second phase),
 *      then does the rest (third phase).
 *
 * What it serves, replaces and registers until then goes with the plug-in when the library stops on the
 * thread. Each thread loads and starts the plug-ins for itself. */
#ifndef TOVK_PLUGIN_H
#define TOVK_PLUGIN_H

#include "tovk/bx.h"

enum { kBXPlugInVersion = 0x20000 };

typedef struct BXExtensionHandshakeData {
  uint32_t version;
  BXAtom hostName;
  BXAtom name; /* to be stored: the plug-in's own, which no other may have */
  BXBool (*firstPhase)(void);
  BXBool (*secondPhase)(void);
  BXBool (*thirdPhase)(void);
  BXBool (*unload)(void);
} BXExtensionHandshakeData;

typedef BXBool (*BXPlugInHandshakeProc)(uint32_t version, BXExtensionHandshakeData* data);

typedef struct BXExtensionSetupData {
  uint32_t version;
  BXExtension extension; /* the plug-in itself, as an owner of what it registers */
  HFT core;
  BXPlugInHandshakeProc handshake; /* to be stored */
} BXExtensionSetupData;

typedef BXBool (*BXPlugInSetupProc)(uint32_t version, BXExtensionSetupData* data);

typedef struct BXPlugInModule {
  void* reserved;
  void* module; /* the plug-in's own handle */
} BXPlugInModule;

#ifdef __cplusplus
extern "C"
#endif
    __attribute__((visibility("default"))) BXBool
    PlugInMain(uint32_t hostVersion, uint32_t* version, BXPlugInSetupProc* setup,
               const BXPlugInModule* module);

#endif
