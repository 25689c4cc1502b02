/* What the owner of a machine can be told while content runs. Every record is valid during the call only. */
#pragma once

#include "graphics/interpreter/compiled_content.h"
#include "graphics/text/text_buffers.h"

namespace tovk {

class IPMachine;

/* One string of a text-showing operator. The rest of its state is in machine.state(). */
struct TextItem {
  PDFontRec* font;
  std::string_view codes; /* whole codes, cleaned as the font's flags ask */
  bool fromArray;
  uint32_t firstCharacter;            /* bytes of the same TJ before this string */
  float adjustment;                   /* the number before it in a TJ array */
  graphics::Matrix matrix;            /* the text rendering matrix at its first glyph, without the CTM */
  std::span<const PlacedCode> glyphs; /* one for each code */
  graphics::Point end;                /* the origin that a further glyph would have, in user space */
};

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
  Operands operands;     /* their record is a TextRecord, a PathRecord or an inline image of the content */
  graphics::Rect bounds; /* of a mark or an XObject, in base space */
  BXAtom tag;            /* of marked content */
  KelObj object;         /* the XObject, or the property list */
};

/* These two return false to end the run. What they raise ends it too. */
using TextProc = bool (*)(IPMachine& machine, const TextItem& item, void* clientData);
using MonitorProc = bool (*)(IPMachine& machine, const MonitorEvent& event, void* clientData);
/* Told of a fault in the content; `detail` may be null. When it returns, the run goes on. */
using ContentErrorProc = void (*)(void* clientData, BXErrorCode code, const char* detail);

struct RunCallbacks {
  TextProc textProc = nullptr;
  void* textData = nullptr;
  MonitorProc monitorProc = nullptr;
  void* monitorData = nullptr;
  /* Like a monitor, and with its data, but told only where marked-content sequences begin and end. Those that
   * a content leaves open end with it. */
  MonitorProc sequenceProc = nullptr;
  ContentErrorProc errorProc = nullptr; /* without one, the first fault is raised */
  void* errorData = nullptr;
  BXCancelProc cancelProc = nullptr;
  void* cancelData = nullptr;
};

}  // namespace tovk
