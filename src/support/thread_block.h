/* All state of the library lives in one block per thread, made when the library starts there. Every subsystem
 * keeps its own record and has a typed pointer here, so that no subsystem's header shows in another's. A
 * subsystem makes its record in its start step and releases it in its stop step (library/startup.cpp). */
#pragma once

#include <cstdint>

#include "tovk/bx.h"

struct TOVKInitRec;

namespace tovk {

/* The state records of the subsystems; each is defined in its subsystem's folder. */
struct MemoryState;
struct AtomState;
struct ErrorTextState;
struct PlugInFrameState;
struct ExtensionUnloadState;
struct NotificationState;
struct HftState;
struct ExtensionState;
struct BXWarningHandlerRegistry;
struct StartRecord;
struct ConfigurationState;
struct TavState;
struct FileState;
struct TextState;
struct CabinetState;
struct EvaluationState;
struct KelState;
struct PDGlobals;
struct SaveState;
struct FontState;
struct GraphicsState;
struct ContentState;
struct TextAccessState;
struct InteractiveState;
struct PrintState;
struct ColorState;
struct PDFontState;
struct FontRealizationState;
struct ColorSettingsState;
struct EditingState;
struct GlyphState;

struct BXThreadBlock {
  uint32_t serial;     /* unique for every block of the process, from 1 */
  uint32_t number;     /* unique among living blocks; numbers given back are used again */
  BXThreadBlock* next; /* the next block in the list of all threads' blocks */
  int32_t startCount;  /* how often the library was started on this thread */
  uint32_t startFlags; /* the flags of the first start */
  void* clientData;    /* set by TOVKInitThreadLocalData */

  MemoryState* memory;
  AtomState* atoms;
  ErrorTextState* errorTexts;
  PlugInFrameState* plugInFrames;
  ExtensionUnloadState* extensionUnload;
  NotificationState* notifications;
  HftState* hft;
  ExtensionState* extensions;
  BXWarningHandlerRegistry* warnings;
  StartRecord* startRecord;
  ConfigurationState* configuration;
  TavState* tav;
  FileState* files;
  TextState* text;
  CabinetState* cabinets;
  EvaluationState* evaluation;
  KelState* kel;
  PDGlobals* pd;
  SaveState* save;
  FontState* fonts;
  GraphicsState* graphics;
  ContentState* content;
  TextAccessState* textAccess;
  InteractiveState* interactive;
  PrintState* print;
  ColorState* color;
  PDFontState* pdFonts;
  FontRealizationState* fontRealization;
  ColorSettingsState* colorSettings;
  EditingState* editing;
  GlyphState* glyphs;
};

/* Null until the library starts on this thread. Every allocation and atom look-up reads this pointer; the
 * initial-exec TLS model saves a call each time. */
extern thread_local constinit BXThreadBlock* threadBlock __attribute__((tls_model("initial-exec")));

/* The calling thread's block. The library must have been started on this thread. */
inline BXThreadBlock& block() { return *threadBlock; }

/* Create and destroy the calling thread's block. Neither does anything when there is nothing to do. */
BXErrorCode BXThreadBlockCreate();
BXErrorCode BXThreadBlockDestroy();
inline bool BXThreadBlockExists() { return threadBlock != nullptr; }

/* Whether this thread was started with kTOVKInitTestMode, which fixes the local time and new UUIDs. */
bool BXGetTestMode();

}  // namespace tovk
