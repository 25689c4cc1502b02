/* Writes objects as XML, through callbacks of a KelObjWalker.
 *
 * Each object is an element: DICT, ARRAY, STREAM, NULL, INT, FIXED, BOOL, NAME or STRING. The attribute
 * DEFINE gives the number of an indirect object where it is first met, and REF where it is met again. KEY
 * is the object's key in its dictionary. Bytes that XML cannot hold are written in hexadecimal, so that
 * nothing is lost. */
#include <algorithm>

#include "objects/document.h"
#include "objects/streams/stream.h"
#include "objects/strings.h"
#include "objects/walks/walker.h"
#include "support/streams/tokens.h"

namespace tovk {
namespace {

constexpr const char* elementNames[] = {"NULL",   "INT",  "FIXED", "BOOL",  "NAME",
                                        "STRING", "DICT", "ARRAY", "STREAM"};

const char* elementName(KelObj obj) { return elementNames[KelObjGetType(obj)]; }

/* The ASCII characters that XML text can hold. */
bool isPrintable(uint32_t code) {
  return code == '\t' || code == '\n' || code == '\r' || (code >= 32 && code <= 127);
}

bool isPrintable(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char c) { return isPrintable(static_cast<uint8_t>(c)); });
}

void writeHex(BXStmRec& out, uint8_t byte) {
  constexpr char digits[] = "0123456789ABCDEF";
  StmWriteChar(out, digits[byte >> 4]);
  StmWriteChar(out, digits[byte & 15]);
}

void writeCode(BXStmRec& out, uint32_t code) {
  StmWriteCString(out, "&#");
  StmWriteUns32(out, code);
  StmWriteChar(out, ';');
}

/* Writes a character as XML text. A carriage return becomes a character reference, because XML parsers
 * would turn a literal one into a line feed. */
void writeEscaped(BXStmRec& out, char c) {
  switch (c) {
    case '"': return StmWriteCString(out, "&quot;");
    case '&': return StmWriteCString(out, "&amp;");
    case '\'': return StmWriteCString(out, "&apos;");
    case '<': return StmWriteCString(out, "&lt;");
    case '>': return StmWriteCString(out, "&gt;");
    case '\r': return writeCode(out, '\r');
    default: return StmWriteChar(out, c);
  }
}

/* Writes a name as the value of an XML attribute. Control codes and non-ASCII bytes, which an attribute
 * would not preserve, become "%XX", and so does the percent sign. A name without these uses XML escapes
 * only. */
void writeNameText(BXStmRec& out, std::string_view text) {
  auto isPlain = [](char c) { return c >= 32 && c != 127 && c != '%'; };
  if (std::all_of(text.begin(), text.end(), isPlain)) {
    for (char c : text) writeEscaped(out, c);
    return;
  }
  for (char c : text) {
    if (isPlain(c) && c != '"' && c != '&' && c != '\'' && c != '<') {
      StmWriteChar(out, c);
    } else {
      StmWriteChar(out, '%');
      writeHex(out, static_cast<uint8_t>(c));
    }
  }
}

/* Writes a start tag without its closing bracket, such as <DICT KEY="Pages" DEFINE="2/0". */
void openElement(BXStmRec& out, KelObj obj, bool repeated, KelObjWalker walker) {
  StmWriteChar(out, '<');
  StmWriteCString(out, elementName(obj));
  int32_t depth = KelObjWalkerGetDepth(walker);
  KelType container = KelObjGetType(KelObjWalkerGetPathContainer(walker, depth));
  if (container == KelTypeDict || container == KelTypeStream) {
    StmWriteCString(out, " KEY=\"");
    writeNameText(out, atomText(static_cast<BXAtom>(KelObjWalkerGetPathKey(walker, depth))));
    StmWriteChar(out, '"');
  }
  if (!obj.indirect) return;
  StmWriteCString(out, repeated ? " REF=\"" : " DEFINE=\"");
  StmWriteInt32(out, KelObjGetID(obj));
  StmWriteChar(out, '/');
  StmWriteInt32(out, obj.generation);
  StmWriteChar(out, '"');
}

void closeElement(BXStmRec& out, KelObj obj) {
  StmWriteCString(out, "</");
  StmWriteCString(out, elementName(obj));
  StmWriteCString(out, ">\n");
}

/* ---- Strings ---- */

bool hasByteOrderMark(std::string_view text) {
  return text.size() % 2 == 0 && text.substr(0, 2) == "\xFE\xFF";
}

uint32_t unitAt(std::string_view text, size_t at) {
  return static_cast<uint32_t>(static_cast<uint8_t>(text[at]) << 8 | static_cast<uint8_t>(text[at + 1]));
}

/* Whether a string is UTF-16BE that XML can hold: it has a byte order mark, and no forbidden control codes
 * or surrogates. */
bool isUnicodeForXML(std::string_view text) {
  if (!hasByteOrderMark(text)) return false;
  for (size_t at = 2; at < text.size(); at += 2) {
    uint32_t unit = unitAt(text, at);
    if (!isPrintable(unit) && (unit < 0x80 || (unit >= 0xD800 && unit < 0xE000) || unit >= 0xFFFE))
      return false;
  }
  return true;
}

void writeString(BXStmRec& out, std::string_view text) {
  if (text.empty()) return StmWriteChar(out, '>');
  if (isUnicodeForXML(text)) {
    StmWriteCString(out, " ENCODING=\"Unicode\">");
    for (size_t at = 2; at < text.size(); at += 2) {
      uint32_t unit = unitAt(text, at);
      if (isPrintable(unit))
        writeEscaped(out, static_cast<char>(unit));
      else
        writeCode(out, unit);
    }
  } else if (isPrintable(text)) {
    StmWriteCString(out, " ENCODING=\"ASCII\">");
    for (char c : text) writeEscaped(out, c);
  } else {
    StmWriteCString(out, " ENCODING=\"HEX\">");
    StmWriteHex(out, text);
  }
}

/* ---- Stream data ---- */

constexpr int32_t longestText = 4096; /* longer streams (in encoded bytes) are written in hexadecimal */
constexpr int column = 80;
constexpr int rawTagLength = 32;

/* Calls procedure(byte) for each byte of the data, until the procedure returns false. True when all data
 * was read without damage. */
template <class F>
bool forEachByte(KelObj stream, uint32_t mode, F&& procedure) {
  IOStm data = KelStreamGetDataStm(stream, mode);
  for (int byte = data->GetByte(); byte >= 0; byte = data->GetByte())
    if (!procedure(static_cast<uint8_t>(byte))) return false;
  return !data->broken;
}

bool isText(KelObj stream) {
  if (KelStreamLength64(stream) > longestText) return false;
  bool text = false;
  unlessDamaged(
      [&] { text = forEachByte(stream, KelStmModeDecoded, [](uint8_t byte) { return isPrintable(byte); }); });
  return text;
}

void writeData(BXStmRec& out, KelObj stream) {
  if (isText(stream)) {
    StmWriteCString(out, "<DATA MODE=\"FILTERED\" ENCODING=\"ASCII\">");
    forEachByte(stream, KelStmModeDecoded, [&](uint8_t byte) {
      writeEscaped(out, static_cast<char>(byte));
      return true;
    });
  } else {
    StmWriteCString(out, "<DATA MODE=\"RAW\" ENCODING=\"HEX\">");
    int at = rawTagLength;
    forEachByte(stream, KelStmModeDecrypted, [&](uint8_t byte) {
      writeHex(out, byte);
      if ((at += 2) >= column) {
        StmWriteChar(out, '\n');
        at = 0;
      }
      return true;
    });
  }
  StmWriteCString(out, "</DATA>\n");
}

/* ---- The walker's procedures ---- */

BXBool XMLDumpContainerBegin(KelObj obj, BXBool repeated, BXStm stream, void* walker) {
  openElement(required(stream), obj, repeated, static_cast<KelObjWalker>(walker));
  StmWriteCString(*stream, repeated ? "/>\n" : ">\n");
  return true;
}

BXBool XMLDumpContainerEnd(KelObj obj, BXBool repeated, BXStm stream, void*) {
  if (!repeated) closeElement(required(stream), obj);
  return true;
}

BXBool XMLDumpStreamData(KelObj obj, BXBool, BXStm stream, void*) {
  writeData(required(stream), obj);
  return true;
}

BXBool XMLDumpObject(KelObj obj, BXBool repeated, BXStm stream, void* walker) {
  BXStmRec& out = required(stream);
  openElement(out, obj, repeated, static_cast<KelObjWalker>(walker));
  KelType type = KelObjGetType(obj);
  if (repeated || type == KelTypeNull) {
    StmWriteCString(out, "/>\n");
    return true;
  }
  if (type == KelTypeString) {
    writeString(out, KelStringValueAsView(obj));
    closeElement(out, obj);
    return true;
  }
  StmWriteCString(out, " VAL=\"");
  if (type == KelTypeInteger) StmWriteInt64(out, KelInteger64Value(obj));
  if (type == KelTypeReal) StmWriteFloat(out, KelFloatValue(obj));
  if (type == KelTypeBoolean) StmWriteCString(out, KelBooleanValue(obj) ? "true" : "false");
  if (type == KelTypeName) writeNameText(out, KelNameGetString(obj));
  StmWriteCString(out, "\"/>\n");
  return true;
}

}  // namespace

void XMLDumpAddProcs(KelObjWalker walker) {
  KelObjWalkerAddBeginProc(walker, XMLDumpContainerBegin, walker);
  KelObjWalkerAddEndProc(walker, XMLDumpContainerEnd, walker);
  KelObjWalkerAddStreamDataProc(walker, XMLDumpStreamData, walker);
  KelObjWalkerAddLeafProc(walker, XMLDumpObject, walker);
}

void XMLDumpDocument(KelObjWalker walker, KelDoc doc) {
  edge([&] {
    require(doc);
    BXStmRec& stream = required(KelObjWalkerGetStream(walker));
    StmWriteCString(stream, "<PDF>\n<CATALOG>\n");
    KelObjWalkerWalk(walker, KelDocGetRoot(doc));
    StmWriteCString(stream, "</CATALOG>\n<INFO>\n");
    KelObjWalkerWalk(walker, KelDocGetInfoDict(doc));
    StmWriteCString(stream, "</INFO>\n</PDF>\n");
  });
}

}  // namespace tovk
