/*
 * Keeps the font records of each document and finds them by dictionary or by name. The document's
 * fontTable owns the records, while fontsByDict and fontsByName only point into it. A lookup that
 * finds nothing parses the dictionary, descendants first, and adds the record once it is complete.
 * When a dictionary changes, the record is updated in place, so PDFont pointers stay valid. State
 * shared by all documents of a thread, such as the records held for clients, lives in
 * block().pdFonts between PDFontRecordsInit and PDFontRecordsTerm.
 */
#include "fonts/records/font_table.h"

#include "document/globals.h"
#include "fonts/realization/realized_font.h"
#include "fonts/records/doc_resources.h"
#include "fonts/records/font_reader.h"
#include "fonts/records/metrics.h"
#include "fonts/records/standard_fonts.h"
#include "fonts/records/type3.h"
#include "objects/document.h"
#include "objects/names.h"
#include "objects/type_tests.h"

namespace tovk {
namespace {

constexpr int32_t mostDescendants = 256; /* a CMap's font number is one byte */
constexpr int32_t type3PurgePriority = 140;

// The index is the table's size before the record is appended. The table holds pointers, so its
// growth does not move the records.
PDFont PDFontTableAdd(std::unique_ptr<PDFontRec> font) {
  auto& table = resourcesOf(font->doc).fontTable;
  font->tableIndex = checkedCast<uint32_t>(table.size());
  block().pdFonts->fonts.insert(font.get());
  return table.emplace_back(std::move(font)).get();
}

/* Returns the Subtype of a font dictionary. A missing one is inferred from the other entries, as is that of a
 * CIDFont that is labeled as a simple font. Returns BXAtomNull if the entries describe no font. */
BXAtom subtypeOf(KelObj dictionary) {
  const auto has = [&](BXAtom key) { return !isNull(entryOf(dictionary, key)); };
  const BXAtom declared = nameOf(dictionary, atoms::Subtype);
  const bool isTrueType = isStream(entryOf(entryOf(dictionary, atoms::FontDescriptor), atoms::FontFile2));
  const bool mayBeMislabeled =
      declared == BXAtomNull || declared == atoms::TrueType || declared == atoms::Type1;
  // A simple font has no use for CIDSystemInfo, so with neither Encoding nor Widths beside it the
  // dictionary is taken for a CIDFont. An embedded FontFile2 then decides for CIDFontType2.
  if (mayBeMislabeled && has(atoms::CIDSystemInfo) && !has(atoms::Encoding) && !has(atoms::Widths))
    return isTrueType ? atoms::CIDFontType2 : atoms::CIDFontType0;
  if (declared != BXAtomNull) return declared;
  if (has(atoms::DescendantFonts)) return atoms::Type0;
  if (has(atoms::CharProcs)) return atoms::Type3;
  const KelObj name = entryOf(dictionary, atoms::BaseFont, KelTypeName);
  // Without a descriptor, only the name of a standard font is enough to draw with.
  if (!has(atoms::FontDescriptor) && (isNull(name) || !PDBase14ResourceRow(KelNameGetString(name))))
    return BXAtomNull;
  return isTrueType ? atoms::TrueType : atoms::Type1;
}

/* Returns the DescendantFonts of a Type 0 font. Only CIDFonts are accepted, and they have no descendants,
 * so a font that lists itself cannot cause endless recursion. */
Vector<PDFont> readDescendants(PDDoc doc, KelObj dictionary) {
  Vector<PDFont> descendants;
  const auto add = [&](KelObj cidFont) {
    const BXAtom subtype = subtypeOf(cidFont);
    // Checked before the lookup, which would otherwise descend into a nested Type 0 font.
    require(subtype == atoms::CIDFontType0 || subtype == atoms::CIDFontType2, err::badFont);
    descendants.push_back(PDFontTableFindOrAdd(doc, cidFont));
    // The lookup may return an older record, whose subtype was set when it was made, so the record
    // is checked as well.
    require(descendants.back()->isCIDFont(), err::badFont);
  };
  const KelObj entry = entryOf(dictionary, atoms::DescendantFonts);
  require(lengthOf(entry) <= mostDescendants, err::badFont);
  if (isDict(entry)) add(entry); /* some producers omit the array around the CIDFont */
  for (KelObj element : elementsOf(entry)) {
    // A descendant's position is its font number in the CMap. Skipping a null element would shift
    // the numbers of those after it, so the list ends here.
    if (isNull(element)) break;
    add(element);
  }
  require(!descendants.empty(), err::badFont);
  return descendants;
}

// The key is the name as passed in, so "_Abc" and "Abc" get separate records. If making the font
// raises an error, the null entry stays and the next call tries again.
PDFont fontOfName(PDDoc doc, std::string_view name) {
  PDFont& known = resourcesOf(doc).fontsByName[String(name)];
  if (known) return known;
  auto font = std::make_unique<PDFontRec>(doc, kelNullObj);
  makeFontFromName(*font, name);
  return known = PDFontTableAdd(std::move(font));
}

BXBool PDPurgeType3GlyphCachesProc(size_t, void*) {
  bool any = false;
  // Unlike a short-circuiting ||, |= purges every document even after one has released something.
  for (PDDoc doc : globals().documents) any |= PDDocPurgeType3GlyphCaches(doc);
  return any;
}

}  // namespace

DocResourcesRec* findResources(PDDoc doc) {
  // A closing document gives null, so callers must test the result.
  return doc->closing ? nullptr : findDocumentPart<DocResourcesRec>(*doc);
}

DocResourcesRec& resourcesOf(PDDoc doc) { return documentPart<DocResourcesRec>(*doc); }

void PDFontRecordsInit() {
  block().pdFonts = new PDFontState;
  BXMemoryPurgeProcAdd(PDPurgeType3GlyphCachesProc, nullptr, type3PurgePriority);
}

void PDFontRecordsTerm() {
  BXMemoryPurgeProcRemove(PDPurgeType3GlyphCachesProc, nullptr);
  // The pointer is cleared before the state is deleted, so a releaseClientHold during or after the
  // deletion finds null and returns.
  delete std::exchange(block().pdFonts, nullptr);
}

// Keeps a record alive for a client that has only its plain address. Holds are counted per
// address: two calls need two releases.
void holdForClient(const void* address, std::shared_ptr<const void> record) {
  PDFontState::ClientHold& hold = block().pdFonts->clientHolds[address];
  hold.record = std::move(record);
  ++hold.count;
}

void releaseClientHold(const void* address) {
  // A client may release its record after the thread's font state has gone; there is nothing left
  // to count then.
  if (!threadBlock || !block().pdFonts) return;
  auto& holds = block().pdFonts->clientHolds;
  if (const auto hold = holds.find(address); hold != holds.end() && --hold->second.count == 0)
    holds.erase(hold);
}

PDFont PDFontTableFind(PDDoc doc, KelObj dictionary) {
  const auto& fonts = resourcesOf(doc).fontsByDict;
  const auto found = isDict(dictionary) ? fonts.find(KelObjIdentity(dictionary)) : fonts.end();
  return found == fonts.end() ? nullptr : found->second;
}

// `name` matters only if the dictionary is null; otherwise the name comes from the dictionary.
PDFont PDFontTableFindOrAdd(PDDoc doc, KelObj dictionary, std::string_view name) {
  if (isNull(dictionary)) return fontOfName(doc, name);
  if (PDFont known = PDFontTableFind(doc, dictionary)) return known;
  const BXAtom subtype = subtypeOf(dictionary);
  require(isDict(dictionary) && subtype != BXAtomNull, err::badFont);
  auto font = std::make_unique<PDFontRec>(doc, dictionary);
  font->subtype = subtype;
  // Must come before readFontDict, which takes the flags, the character collection and the box
  // from the descendants.
  if (font->isType0()) font->descendants = readDescendants(doc, dictionary);
  readFontDict(*font);
  // Added only after a successful read, so badFont leaves no half-filled record in the table.
  // Descendants added on the way remain.
  PDFont added = PDFontTableAdd(std::move(font));
  resourcesOf(doc).fontsByDict.emplace(KelObjIdentity(dictionary), added);
  return added;
}

uint32_t PDFontTableCount(PDDoc doc) { return static_cast<uint32_t>(resourcesOf(doc).fontTable.size()); }

PDFont PDFontTableGetFont(PDDoc doc, uint32_t index) {
  const auto& table = resourcesOf(doc).fontTable;
  require(index < table.size());
  return table[index].get();
}

// Fonts have no reference count, so the client holds the document instead. The lookup comes first:
// a bad index raises before a reference is taken.
PDFont PDFontTableAcquireFont(PDDoc doc, uint32_t index) {
  PDFont font = PDFontTableGetFont(doc, index);
  PDDocAddRef(doc);
  return font;
}

void PDFontTableReleaseFont(PDFont font) {
  // This may be the document's last reference, so the font must not be used afterwards.
  if (font) PDDocDropRef(font->doc);
}

// Drops what was derived from the old dictionary and reads the current one into the same record.
void PDFontReread(PDFont font) {
  PDFontUnrealize(font);
  const auto retire = [&](auto& record) {
    // Old records move to the document's list instead of being freed, as pointers to them may
    // still be in use. The null left behind makes the next use build a new one.
    if (record) resourcesOf(font->doc).formerRecords.push_back(std::exchange(record, nullptr));
  };
  retire(font->encodingRec);
  retire(font->toUnicodeRec);
  retire(font->widthsRec);
  forgetWhetherEmbedded(font);
  font->cidToGid.reset();
  // A font made from a name has nothing to read again.
  if (isNull(font->fontDict)) return;
  const KelObj array = entryOf(font->fontDict, atoms::DescendantFonts);
  // Pairs the array with the existing descendants up to the shorter of the two; none are added or
  // removed. This precedes readFontDict, which reads their values.
  for (int32_t i = 0; i < lengthOf(array) && static_cast<size_t>(i) < font->descendants.size(); ++i)
    PDFontReplaceDict(font->descendants[static_cast<size_t>(i)], KelArrayGet(array, i));
  readFontDict(*font);
}

void PDFontReplaceDict(PDFont font, KelObj dictionary) {
  require(isDict(dictionary), err::badFont);
  auto& fonts = resourcesOf(font->doc).fontsByDict;
  const auto old = fonts.find(KelObjIdentity(font->fontDict));
  // The entry may belong to another record, which must stay findable.
  if (old != fonts.end() && old->second == font) fonts.erase(old);
  font->fontDict = dictionary;
  // If the new dictionary already has a record, try_emplace leaves that one as the result of
  // lookups.
  fonts.try_emplace(KelObjIdentity(dictionary), font);
  PDFontReread(font);
}

// The table also lists CIDFonts, so the descendants of Type 0 fonts are covered without a separate
// step.
void PDDocUnrealizeFonts(PDDoc doc) {
  for (const auto& font : resourcesOf(doc).fontTable) {
    PDFontUnrealize(font.get());
    forgetWhetherEmbedded(font.get());
  }
}

}  // namespace tovk

using namespace tovk;

PDFont PDFontFromKelObj(KelObj dictionary) {
  return edge([&] {
    // An object whose file has no PDDoc gives null and not an error.
    const auto doc = static_cast<PDDoc>(KelDocGetPDDoc(KelObjGetDoc(dictionary)));
    return doc ? PDFontTableFindOrAdd(doc, dictionary) : nullptr;
  });
}

void PDDocEnumLoadedFonts(PDDoc doc, PDLoadedFontEnumProc procedure, void* clientData) {
  edge([&] {
    PDDocCheckValid(doc);
    require(procedure != nullptr);
    // The count is read anew in each round and fonts are fetched by index, so the procedure may
    // load further fonts; they are visited too.
    for (uint32_t i = 0; i < PDFontTableCount(doc); ++i) {
      PDFont font = PDFontTableGetFont(doc, i);
      // CIDFonts are passed over, being parts of a Type 0 font. The enumeration ends when the
      // procedure returns false.
      if (!font->isCIDFont() && !procedure(font, clientData)) break;
    }
  });
}
