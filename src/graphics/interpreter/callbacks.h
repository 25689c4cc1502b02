/* The callbacks that an IPMachine calls while content runs. Every record passed is valid only during the
 * call. */
#pragma once

#include "graphics/interpreter/compiler/compiled_content.h"
#include "graphics/text/text_args.h"

namespace tovk {

class IPMachine;

/* One string of a text-showing operator. The rest of its state is in machine.state(). */
struct TextItem {
  PDFontRec* font;
  std::string_view codes; /* whole character codes; PDFontTrimLineEnds (text/layout.h) has been applied */
  bool fromArray;
  uint32_t firstCharacter; /* the number of bytes in the same TJ array before this string */
  float adjustment;        /* the number that precedes this string in a TJ array */
  /* The text rendering matrix at the string's first glyph, without the CTM. */
  graphics::Matrix matrix;
  std::span<const PlacedCode> glyphs; /* one for each code */
  graphics::Point end;                /* the origin that a further glyph would have, in user space */
};

/* One operator, as reported to a MonitorProc. */
struct MonitorEvent {
  enum Kind {
    showText = 1,
    showTextArray,
    path,
    inlineImage,
    xObject,
    save,
    restore,
    charWidth,
    cacheDevice,
    beginMarkedContent,
    markPoint,
    endMarkedContent,
    beginMarkedContentWithProperties,
    markPointWithProperties
  };
  Kind kind;
  /* For text, a path or an inline image, operands.record() is an index into `texts`, `paths` or
   * `inlineImages` of operands.content(). */
  Operands operands;
  graphics::Rect bounds; /* bounding box of a mark or an XObject, in the user space that the run started in */
  BXAtom tag;            /* the tag, for marked-content events */
  KelObj object;         /* the XObject, or the property list */
};

/* TextProc and MonitorProc return false to end the run. An error that they raise ends it too. */
using TextProc = bool (*)(IPMachine& machine, const TextItem& item, void* clientData);
using MonitorProc = bool (*)(IPMachine& machine, const MonitorEvent& event, void* clientData);
/* Called for an error in the content; `detail` may be null. If it returns, the run continues. */
using ContentErrorProc = void (*)(void* clientData, BXErrorCode code, const char* detail);

struct RunCallbacks {
  TextProc textProc = nullptr;
  void* textData = nullptr;
  MonitorProc monitorProc = nullptr;
  void* monitorData = nullptr;
  /* Called with `monitorData`, only at the start and end of marked-content sequences. Sequences left open
   * are ended at the end of their content stream. */
  MonitorProc sequenceProc = nullptr;
  ContentErrorProc errorProc = nullptr; /* if null, the first error in the content is raised */
  void* errorData = nullptr;
  BXCancelProc cancelProc = nullptr;
  void* cancelData = nullptr;

  /* Asks the client, who may draw any page meanwhile, whether to cancel. */
  bool cancels() const;
};

}  // namespace tovk
