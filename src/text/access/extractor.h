/* A word extractor: a plug-in feeds it runs of text elements, or strings, in an order of the plug-in's
 * choosing, and is called back with each word as soon as the word is complete. Plug-ins reach these
 * functions through the HFT "CoreTool". */
#pragma once

#include "text/walk/run_making.h"
#include "tovk/pde/text.h"

typedef struct PDWordExtractorRec* PDWordExtractor;

/* Receives one word. `text` is zero-terminated UTF-16 in native byte order. `text` and `word` are valid
 * only during the call. Returns false to stop; the remaining words are then delivered when the next run is
 * added. */
typedef BXBool (*PDWordExtractorProc)(void* clientData, const char16_t* text, int32_t length, PDWord word,
                                      void* extra);

enum { kPDWordExtractorNoProcedure = 2, kPDWordExtractorBadVersion = 3 };

extern "C" {

/* `version` must be 1 or less. For a bad argument, returns null and stores the reason in `error` unless
 * that is null. */
PDWordExtractor PDWordExtractorNew(PDPage page, int16_t version, PDWordExtractorProc procedure,
                                   void* clientData, uint8_t* error, void* extra);
void PDWordExtractorDestroy(PDWordExtractor extractor);
/* These two feed the extractor a run of a text element, or a string. `matrix` maps the element to page
 * space. `matrix`, `control`, `box` and `text` may be null. If `control->hint` is `breakAfter`, the last
 * word counts as complete and is delivered too. */
void PDWordExtractorAddRun(PDWordExtractor extractor, PDEText text, int32_t run, const BXFixedMatrix* matrix,
                           PDWordAccessControl* control);
void PDWordExtractorAddString(PDWordExtractor extractor, BXText text, PDWordAccessControl* control,
                              const BXFixedRect* box, uint32_t offset, uint32_t ocTag);
PDStyle PDWordExtractorGetNthCharStyle(PDWordExtractor extractor, PDWord word, int32_t byte);
/* Like PDWordFinderEnumWordsStr: splits `text` into words. `procedure` gets each word, with a null `text`. */
BXBool PDWordExtractorEnumWordsStr(PDWordExtractor extractor, const uint16_t* text, uint32_t byteCount,
                                   uint32_t firstOffset, PDWordExtractorProc procedure, void* clientData);

}  // extern "C"
