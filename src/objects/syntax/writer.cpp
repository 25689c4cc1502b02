#include "objects/syntax/writer.h"

#include <algorithm>

#include "objects/array.h"
#include "objects/dictionary.h"
#include "objects/streams/stream.h"
#include "objects/strings.h"
#include "objects/syntax/peek.h"
#include "objects/type_tests.h"
#include "objects/xref/open.h"
#include "support/atoms.h"
#include "support/files/error_codes.h"
#include "support/limits.h"
#include "support/streams/tokens.h"

namespace tovk {

void KelSaveWriteNotifier::report(KelObj obj, uint64_t offset, uint64_t length) const {
  offset -= start;
  obj.type = static_cast<uint8_t>(KelObjGetType(obj));
  if (proc64) {
    proc64(obj, offset, length, clientData);
  } else if (proc32) {
    proc32(obj, checkedCast<uint32_t>(offset, err::fileTooBig),
           checkedCast<uint32_t>(length, err::fileTooBig), clientData);
  }
}

namespace {

class DepthScope : NotCopied {
 public:
  explicit DepthScope(KelObjWriter& writer) : writer_(writer) {
    require(writer.depth < limits::nesting, err::tooComplex); /* deeper nesting could not be read back */
    ++writer.depth;
  }
  ~DepthScope() { --writer_.depth; }

 private:
  KelObjWriter& writer_;
};

/* Writes a bracket or other text that needs no space before or after it. */
void writeBracket(KelObjWriter& writer, std::string_view bracket) {
  StmWriteCString(*writer.target, bracket);
  writer.separate = false;
}

/* Writes the space that must come between two words or numbers, if one is due. */
void KelWriterSeparate(KelObjWriter& writer) {
  if (writer.separate) StmWriteSpace(*writer.target);
  writer.separate = true;
}

void writeName(KelObjWriter& writer, std::string_view text) {
  StmWriteChar(*writer.target, '/');
  StmWriteName(*writer.target, text);
  writer.separate = true;
}

void KelWriteHexString(KelObjWriter& writer, std::string_view bytes) {
  StmWriteHexString(*writer.target, bytes);
  writer.separate = false;
}

void writeLiteralString(KelObjWriter& writer, std::string_view text) {
  constexpr int32_t lineLength = 255;
  StmWriteLiteralString(*writer.target, text, true, lineLength);
  writer.separate = false;
}

void writeString(KelObjWriter& writer, const KelObjView& view) {
  bool saving = writer.target.get() == outputOf(view.doc);
  String text = KelDocEncryptString(view.doc, static_cast<KelStringRec*>(view.entry->record)->text, saving);
  if (view.entry->flags & kelEntryHexString) return KelWriteHexString(writer, text);
  writeLiteralString(writer, text);
}

/* Returns the keys or indices that are marked as weak in the container with the id word `id`, if a save that
 * collects garbage is running; else null. Such a save leaves out the direct values there: only an indirect
 * object can be kept alive by another reference. */
template <class Slot>
const Set<Slot>* weakSlots(KelDoc doc, const Map<uint32_t, Set<Slot>>& marks, uint32_t id) {
  if (marks.empty() || !KelDocSaveCollectsGarbage(doc)) return nullptr;
  const auto found = marks.find(id);
  return found == marks.end() ? nullptr : &found->second;
}

void writeArray(KelObjWriter& writer, const KelObjView& view) {
  const Vector<KelObj>& elements = static_cast<KelArrayValue*>(view.entry->record)->elements;
  const Set<uint32_t>* weak = weakSlots(view.doc, view.doc->weakIndices, view.entry->id);
  writeBracket(writer, "[");
  for (uint32_t index = 0; index < elements.size(); ++index) {
    const bool dropped = weak && !elements[index].indirect && weak->contains(index);
    KelWriteObjRef(writer, dropped ? kelNullObj : elements[index]);
  }
  writeBracket(writer, "]");
}

void writeValue(KelObjWriter& writer, const KelObjView& view) {
  DepthScope scope(writer);
  switch (view.type) {
    case kelNull: return KelWriterWriteToken(writer, "null");
    case kelInteger:
    case kelInteger64: return KelWriterWriteInt(writer, KelInteger64Value(view.obj));
    case kelReal: KelWriterSeparate(writer); return StmWriteFloat(*writer.target, KelFloatValue(view.obj));
    case kelBoolean: return KelWriterWriteToken(writer, KelBooleanValue(view.obj) ? "true" : "false");
    case kelName:
    case kelLongName: return writeName(writer, KelNameGetString(view.obj));
    case kelString: return writeString(writer, view);
    case kelDict:
      writeBracket(writer, "<<");
      KelWriteDictEntries(writer, view.obj);
      return writeBracket(writer, ">>");
    case kelArray: return writeArray(writer, view);
    case kelStream: return KelStreamWriteBody(writer, view.obj);
    default: BXRaise(err::objectSyntax);
  }
}

/* Whether a value is written as null: it is null, destroyed, or has no number in the new file. Does not
 * load a referenced object. */
bool isNothing(KelObj obj) {
  if (!KelObjHasEntry(obj)) return KelObjIsNullValue(obj);
  KelObjEntry* entry = KelObjGetEntryAny(obj);
  if (!entry || !obj.indirect) return !entry;
  return (entry->isLoaded() && entry->type == kelNull) || KelObjGetSaveID(asIndirect(entry)).number == 0;
}

void writeLabel(KelObjWriter& writer, const KelIndirectEntry* entry) {
  if (writer.separate) StmWriteCR(*writer.target);
  writer.separate = false;
  KelSaveID id = KelObjGetSaveID(entry);
  KelWriterWriteInt(writer, id.number);
  KelWriterWriteInt(writer, id.generation);
  KelWriterWriteToken(writer, "obj");
}

void writeEndOfObject(KelObjWriter& writer) { writeBracket(writer, "\rendobj\r"); }

/* Notes where an object is about to be written. */
void noteWritten(const KelObjWriter& writer, KelIndirectEntry* entry) {
  const KelDoc doc = entry->doc();
  const bool inObjStm = doc->save && doc->save->inObjStm;
  entry->written = inObjStm ? 0 : writer.target->Tell();
  entry->writtenKind = inObjStm ? kelNotWritten : KelDocClassifyStm(doc, writer.target.get());
}

void writeIndirect(KelObjWriter& writer, const KelObjView& view, bool withLabel) {
  KelIndirectEntry* entry = asIndirect(view.entry);
  KelDoc doc = view.doc;
  KelCryptScope crypt(doc, entry,
                      KelDocDataIsPlain(doc, KelStreamIsXRefStream(view.obj), entry->id, *writer.target));
  uint64_t start = writer.target->Tell();
  noteWritten(writer, entry);
  if (withLabel) writeLabel(writer, entry);
  writeValue(writer, view);
  if (withLabel) writeEndOfObject(writer);
  if (writer.notifier && entry->flags & kelEntryReportPosition) {
    writer.notifier->report(view.obj, start, writer.target->Tell() - start);
  }
}

}  // namespace

void KelWriterWriteToken(KelObjWriter& writer, std::string_view word) {
  KelWriterSeparate(writer);
  StmWriteCString(*writer.target, word);
}

void KelWriterWriteInt(KelObjWriter& writer, int64_t value) {
  KelWriterSeparate(writer);
  StmWriteInt64(*writer.target, value);
}

void KelWriteObject(KelObjWriter& writer, KelObj obj, bool withLabel) {
  KelObjView view = KelObjResolve(obj, kelAny);
  if (!view.entry) return writeValue(writer, view);
  KelObjEntryLock lock(view.entry);
  if (view.entry->isIndirect()) {
    writeIndirect(writer, view, withLabel);
  } else {
    writeValue(writer, view);
  }
}

void KelWriteObjRef(KelObjWriter& writer, KelObj obj) {
  if (isNothing(obj)) return KelWriterWriteToken(writer, "null");
  if (!obj.indirect) return KelWriteObject(writer, obj, false);
  KelSaveID id = KelObjGetSaveID(asIndirect(KelObjGetEntryAny(obj)));
  KelWriterWriteInt(writer, id.number);
  KelWriterWriteInt(writer, id.generation);
  KelWriterWriteToken(writer, "R");
}

void KelWriteKey(KelObjWriter& writer, BXAtom key) { writeName(writer, atomText(key)); }

void KelWriteDictEntries(KelObjWriter& writer, KelObj dict, std::initializer_list<BXAtom> except) {
  KelObjView view = KelObjResolve(dict, kelDictOrStream);
  KelDoc doc = view.doc;
  KelObjEntryLock lock(view.entry);
  /* The Contents of a signature dictionary (one with ByteRange) is never encrypted. */
  bool isSignature = !doc->cryptContext.plain && KelDictKnownKeyString(dict, "ByteRange");
  const Set<KelKey>* weak = weakSlots(doc, doc->weakKeys, view.entry->id);
  for (const KelDictItem& item : KelObjEntryGetDictValue(view.entry).items()) {
    if (weak && !item.value.indirect && weak->contains(item.key)) continue;
    auto isKey = [&](BXAtom key) { return item.key == doc->names.find(key); };
    if (isNothing(item.value) || std::any_of(except.begin(), except.end(), isKey)) continue;
    std::string_view key = doc->names.text(item.key);
    writeName(writer, key);
    bool plain = isSignature && key == "Contents";
    KelCryptScope crypt(doc, doc->cryptContext.entry, plain || doc->cryptContext.plain);
    KelWriteObjRef(writer, item.value);
  }
}

/* ---- Objects that are not loaded ---- */

namespace {

void writeParsed(KelObjWriter& writer, KelDoc doc, ObjValue value);

void writeParsedEntries(KelObjWriter& writer, KelDoc doc, ObjValue dict) {
  for (const KelDictItem& item : KelOrderedPairs(doc, dict)) {
    const ObjValue value = dict.valueAt(item.value.value);
    if (value.Type() == kelReference && isNothing(MakeKelObj(doc, value, *doc->input))) continue;
    writeName(writer, doc->names.text(item.key));
    writeParsed(writer, doc, value);
  }
}

void writeParsed(KelObjWriter& writer, KelDoc doc, ObjValue value) {
  switch (value.Type()) {
    case kelInteger:
    case kelInteger64: return KelWriterWriteInt(writer, value.node().integer);
    case kelName: return writeName(writer, value.text());
    case kelString: return writeLiteralString(writer, value.text());
    case kelDict:
      writeBracket(writer, "<<");
      writeParsedEntries(writer, doc, value);
      return writeBracket(writer, ">>");
    case kelArray:
      writeBracket(writer, "[");
      for (uint32_t index = 0; index < value.Count(); ++index) writeParsed(writer, doc, value.GetAt(index));
      return writeBracket(writer, "]");
    default: return KelWriteObjRef(writer, MakeKelObj(doc, value, *doc->input));
  }
}

}  // namespace

bool KelPeekForWriting(KelIndirectEntry* entry, ObjTree& tree) {
  KelDoc doc = entry->doc();
  const bool isEncrypted = !KelObjIsNullValue(doc->encrypt) || !KelObjIsNullValue(encryptOfOutput(doc));
  const bool hasMarks = !doc->weakKeys.empty() || !doc->weakIndices.empty();
  if (isEncrypted || hasMarks || entry->flags & kelEntryReportPosition) return false;
  return KelObjEntryPeek(entry, tree) && tree.root.type != kelStream && tree.root.type != kelNull;
}

void KelWriteUnloadedObject(KelObjWriter& writer, KelIndirectEntry* entry, const ObjTree& tree,
                            bool withLabel) {
  KelDoc doc = entry->doc();
  KelCryptScope owner(doc, entry, true);
  noteWritten(writer, entry);
  if (withLabel) writeLabel(writer, entry);
  writeParsed(writer, doc, tree.value());
  if (withLabel) writeEndOfObject(writer);
}

/* ---- The end of a cross-reference section ---- */

void KelWriteTrailer(const IOStm& target, KelDoc doc, size_t size, KelPreviousMode mode, uint64_t previous) {
  KelObjWriter writer(target);
  StmWriteLine(*target, "trailer");
  writeBracket(writer, "<<");
  if (size) {
    KelWriteKey(writer, atoms::Size);
    KelWriterWriteInt(writer, static_cast<int64_t>(size));
  }
  KelWriteTrailerEntries(writer, doc, true, mode == kelNoPreviousNorRoot);
  if (size && mode == kelPreviousPlaceholder) StmWriteCString(*target, "/Prev           ");
  if (size && mode == kelPreviousOffset) StmPrintf(*target, "/Prev %U ", previous);
  if (doc->file && doc->save && doc->save->flags & KelSaveFlagUpdateFile) {
    StmPrintf(*target, "/BaseXRef %U/UpdateID", KelDocLastXrefOffset(doc));
    KelWriteHexString(writer, doc->updateID);
  }
  StmWriteLine(*target, ">>");
}

void KelWriteTrailerEntries(KelObjWriter& writer, KelDoc doc, bool withInfoAndID, bool withoutRoot) {
  KelCryptScope plain(doc, nullptr, true);
  auto write = [&](BXAtom key, KelObj value) {
    KelWriteKey(writer, key);
    KelWriteObjRef(writer, value);
  };
  if (!withoutRoot) write(atoms::Root, doc->root);
  KelObj encrypt = encryptOfOutput(doc);
  if (isDict(encrypt)) write(atoms::Encrypt, encrypt);
  if (!withInfoAndID || withoutRoot) return;
  if (isDict(doc->info)) write(atoms::Info, doc->info);
  if (doc->permanentID.empty() && doc->changingID.empty()) return;
  KelWriteKey(writer, atoms::ID);
  writeBracket(writer, "[");
  KelWriteHexString(writer, doc->permanentID);
  KelWriteHexString(writer, doc->changingID);
  writeBracket(writer, "]");
}

void KelWriteStartXref(BXStmRec& target, uint64_t offset) {
  StmPrintf(target, "startxref\n%U\n%%%%EOF\n", offset);
  target.Flush();
}

/* ---- PostScript ---- */

namespace {

/* Writes objects as PostScript values. It follows references, which may be cyclic, so the depth and the
 * number of values are limited. */
class PostScriptWriter {
 public:
  PostScriptWriter(BXStmRec& target, int32_t languageLevel, bool binary)
      : target_(target), languageLevel_(languageLevel), binary_(binary) {}

  void write(KelObj obj, int depth) {
    require(depth < limits::nesting && --valuesLeft_ > 0, err::tooComplex);
    KelObjView view = KelObjResolve(obj, kelAny);
    KelObjEntryLock lock(view.entry);
    switch (view.type) {
      case kelNull: return StmWriteCString(target_, "null ");
      case kelInteger:
      case kelInteger64: return StmPrintf(target_, "%B ", KelInteger64Value(obj));
      case kelReal: return StmPrintf(target_, "%F ", static_cast<double>(KelFloatValue(obj)));
      case kelBoolean: return StmWriteCString(target_, KelBooleanValue(obj) ? "true " : "false ");
      case kelName:
      case kelLongName: return StmWritePSName(target_, KelNameGetString(obj), binary_, false);
      case kelString: return StmWriteLiteralString(target_, KelStringValueAsView(obj), binary_, 255);
      case kelStream: return KelStreamWriteAsString(obj, target_, languageLevel_);
      case kelDict: return writeDict(view, depth);
      case kelArray: return writeArray(static_cast<KelArrayValue*>(view.entry->record)->elements, depth);
      default: BXRaise(err::objectSyntax);
    }
  }

 private:
  void writeArray(const Vector<KelObj>& elements, int depth) {
    StmWriteChar(target_, '[');
    for (size_t index = 0; index < elements.size(); ++index) {
      if (index) StmWriteCRLF(target_); /* printers limit the length of a line */
      write(elements[index], depth + 1);
    }
    StmWriteChar(target_, ']');
  }

  void writeDict(const KelObjView& view, int depth) {
    StmWriteCString(target_, "<<");
    for (const KelDictItem& item : KelObjEntryGetDictValue(view.entry).items()) {
      StmWritePSName(target_, view.doc->names.text(item.key), binary_, true);
      write(item.value, depth + 1);
      StmWriteCRLF(target_);
    }
    StmWriteCString(target_, ">> ");
  }

  BXStmRec& target_;
  int32_t languageLevel_;
  bool binary_;
  int valuesLeft_ = 1'000'000;
};

}  // namespace

void KelWriteDirectObject(KelObj obj, BXStmRec& target, int32_t languageLevel, bool binary) {
  PostScriptWriter(target, languageLevel, binary).write(obj, 0);
}

}  // namespace tovk
