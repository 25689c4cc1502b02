/* Creates and destroys word finders, including those that a document owns. */
#include "text/finder/finder.h"

#include <algorithm>
#include <cstring>

#include "document/catalog.h"
#include "fonts/encodings/tables.h"
#include "support/errors.h"
#include "text/finder/state.h"

using namespace tovk;

namespace {

constexpr int32_t purgePriority = 145;
constexpr const char* defaultLigatureNames[] = {"fi", "fl", "ff", "ffi", "ffl", "ch", "cl",   "ct",
                                                "ll", "ss", "fs", "st",  "oe",  "OE", nullptr};

// Resolves version 0 to 4 for a tagged document or none at all, and to 3 for an untagged one.
// Raises for a negative version or one above the latest.
uint16_t versionFor(PDDoc doc, int16_t wanted) {
  require(wanted >= 0 && wanted <= latestFinderVersion);
  if (wanted != 0) return static_cast<uint16_t>(wanted);
  return !doc || PDDocIsTagged(doc) ? 4 : 3;
}

// Keeps "the document does not say" apart from "right to left"; a plain bool would lose that
// difference.
std::optional<bool> isLeftToRight(PDDoc document) {
  if (!document || !PDDocNamesReadingDirection(document)) return std::nullopt;
  return PDDocIsLeftToRight(document);
}

/* Called when memory is short. Frees the cached word list unless it is in use, and returns whether it did. */
BXBool PDWordFinderPurge(size_t, void* clientData) {
  PDWordFinderRec& finder = *static_cast<PDWordFinder>(clientData);
  // An acquired list is still held by someone, and a page being built still needs its data, so
  // both cases refuse the purge.
  if (!finder.acquired.empty() || finder.isBuilding || !finder.list) return false;
  finder.PDWordFinderReleaseCurrentList();
  return true;
}

// The returned pointer carries one reference, which the caller must adopt or which
// PDWordFinderDestroy drops later. If the constructor raises, nothing is left to release.
PDWordFinder newFinder(PDDoc doc, int16_t version, OutputMode mode, uint16_t flags,
                       const PDWordFinderOptionsRec& options = {}) {
  return CountedPointer(new PDWordFinderRec(doc, version, mode, flags, options)).detach();
}

/* Returns the document's own finder of that version and output mode, creating it if needed. Returns null if
 * the finder requested last has another version and a word list that is not released. */
PDWordFinder finderOfDocument(PDDoc doc, int16_t wanted, OutputMode mode) {
  if (!doc) return nullptr;
  // Resolved before any comparison, so that on a tagged document a request for version 0 and one
  // for version 4 share the same finder.
  const uint16_t version = versionFor(doc, wanted);
  if (const auto text = textAccessState().documents.find(doc); text != textAccessState().documents.end()) {
    auto& finders = text->second.finders;
    // Searches from the back, where the most recently requested finder stands, and looks only at
    // finders of the same output mode.
    const auto last = std::find_if(finders.rbegin(), finders.rend(),
                                   [&](const auto& finder) { return finder->outputMode == mode; });
    if (last != finders.rend() && (*last)->version != version) {
      if (!(*last)->acquired.empty()) return nullptr;
      (*last)->PDWordFinderReleaseCurrentList();
    }
    const auto match = std::ranges::find_if(finders, [&](const auto& finder) {
      return finder->outputMode == mode && finder->version == version;
    });
    if (match != finders.end()) {
      // Moves the match to the back and keeps the order of the rest: with finders A, B, C and a
      // match on B, the order becomes A, C, B.
      std::rotate(match, match + 1, finders.end());
      return finders.back().get();
    }
  }
  const auto finder = CountedPointer<PDWordFinderRec>::adopt(
      newFinder(doc, wanted, mode, kPDWordFinderXYTable | kPDWordFinderOrderTable));
  finder->belongsToDocument = true;
  // The vector's reference keeps the finder alive after the local one ends, so callers only borrow
  // the returned pointer. `belongsToDocument` makes PDWordFinderDestroy leave it alone.
  textAccessState().documents[doc].finders.push_back(finder);
  return finder.get();
}

}  // namespace

PDWordFinderRec::PDWordFinderRec(PDDoc document, int16_t wantedVersion, OutputMode mode, uint16_t flags,
                                 const PDWordFinderOptionsRec& clientOptions)
    : DocumentObserver(document),
      version(versionFor(document, wantedVersion)),
      outputMode(mode),
      creationFlags(flags),
      options(clientOptions),
      characters(clientOptions),
      outputEncoding(PDGetWinAnsiEncodingNames()),
      ligatureNames(defaultLigatureNames),
      leftToRight(isLeftToRight(document)) {
  // Registered only once all members are set up, since a purge may call back into the finder. If
  // versionFor raises above, there is no purge registration to undo, and the base class takes back
  // the observer. The destructor removes the same pair of procedure and pointer before the members
  // go.
  BXMemoryPurgeProcAdd(PDWordFinderPurge, this, purgePriority);
}

PDWordFinderRec::~PDWordFinderRec() { BXMemoryPurgeProcRemove(PDWordFinderPurge, this); }

// Only sets flags and frees nothing, because a client may be using the words at this moment. The
// flags add up over several edits: an annotation change after a contents change leaves
// `fontsAreStale` set.
void PDWordFinderRec::documentChanged(TextChange change) {
  isStale = true;
  fontsAreStale |= change == TextChange::contents || change == TextChange::resources;
}

// Unlike documentChanged, this must free at once, as the document's objects and fonts are going
// away. The finder itself lives on, and lists in `acquired` stay until they are released.
void PDWordFinderRec::documentDropped() {
  PDWordFinderReleaseCurrentList();
  fonts.PDWordFontInfoFreeAll();
  styles = {};
  roleMap.reset();
}

// Gives up only the finder's own references, so a list that is also in `acquired` survives. A page
// number of -1 means that no page is cached.
void PDWordFinderRec::PDWordFinderReleaseCurrentList() {
  currentList.reset();
  visibleList.reset();
  list.reset();
  pageNumber = -1;
}

bool FinderProgress::goesOn() {
  if (!procedure) return true;
  if (interval > 0) {
    // With an interval of 2 and a call made at second 10, `nextTime` is 12: checks at seconds 11
    // and 12 go on without a call, and the one at 13 calls again. An interval of 0 skips this test
    // and calls every time.
    const uint32_t now = BXSecs();
    if (now <= nextTime) return true;
    nextTime = now + interval;
  }
  return procedure(startTime, clientData);
}

PDWordFinder PDDocCreateWordFinderEx(PDDoc doc, int16_t version, BXBool unicode,
                                     const PDWordFinderOptionsRec* given) {
  return edge([&] {
    PDWordFinderOptionsRec options = {};
    // Copies only as many bytes as the client's structure has, so fields missing from a shorter
    // one stay zero. A structure larger than this one is ignored as a whole, which leaves the
    // default options.
    if (given && given->size <= sizeof options) std::memcpy(&options, given, given->size);
    const uint16_t flags = kPDWordFinderOrderTable | (options.noXYSortTable ? 0 : kPDWordFinderXYTable);
    return newFinder(doc, version, unicode ? OutputMode::unicode : OutputMode::host, flags, options);
  });
}

PDWordFinder PDDocCreateWordFinderUCS(PDDoc doc, int16_t version, uint16_t flags, void*) {
  return edge([&] { return newFinder(doc, version, OutputMode::unicode, flags); });
}

PDWordFinder PDDocCreateWordFinder(PDDoc doc, const uint16_t* charTypes, const char* const* encoding,
                                   const char* const* ligatures, int16_t version, uint16_t flags, void*) {
  return edge([&] {
    const PDWordFinder finder =
        newFinder(doc, version, encoding ? OutputMode::clientEncoding : OutputMode::host, flags);
    // These tables are stored as pointers, so the client must keep them as long as the finder uses
    // them. A null `encoding` or `ligatures` keeps the default that the constructor set.
    finder->charTypes = charTypes;
    if (encoding) finder->outputEncoding = encoding;
    if (ligatures) finder->ligatureNames = ligatures;
    return finder;
  });
}

void PDWordFinderDestroy(PDWordFinder finder) {
  if (!finder) return;
  edge([&] {
    // Silently does nothing while a list is acquired, a page is being built or the document owns
    // the finder. Otherwise it drops the creator's reference, and the finder is deleted when no
    // other holder remains.
    if (finder->acquired.empty() && !finder->isBuilding && !finder->belongsToDocument)
      finder->DropReference();
  });
}

PDWordFinder PDDocGetWordFinder(PDDoc doc, int16_t version) {
  return edge([&] { return finderOfDocument(doc, version, OutputMode::unicode); });
}

PDWordFinder PDDocGetWordFinderHost(PDDoc doc, int16_t version) {
  return edge([&] { return finderOfDocument(doc, version, OutputMode::host); });
}

// Returns the version of the given finder, and the latest one only when `finder` is null.
uint16_t PDWordFinderGetLatestAlgVersion(PDWordFinder finder) {
  return finder ? finder->version : latestFinderVersion;
}

/* ---- For plug-ins ---- */

extern "C" {

void PDWordFinderGetAlgVersion(PDWordFinder finder, uint16_t* version, uint16_t* variant) {
  if (version) *version = PDWordFinderGetLatestAlgVersion(finder);
  if (variant) *variant = finder ? finder->variant : 0;
}

/* Does nothing once the finder holds or is building a word list. */
void PDWordFinderSetAlgVersion(PDWordFinder finder, uint16_t version, uint16_t variant) {
  constexpr uint16_t lastVariantOfVersion2 = 3;
  if (!finder || finder->list || finder->isBuilding || !finder->acquired.empty()) return;
  // Unknown versions are not refused here, unlike at creation. Version 9 becomes 4 with variant 0,
  // and so does version 0; version 2 with variant 5 becomes version 2 with variant 3.
  const bool isKnown = version >= 1 && version <= latestFinderVersion;
  finder->version = isKnown ? version : latestFinderVersion;
  finder->variant = !isKnown ? 0 : version == 2 ? std::min(variant, lastVariantOfVersion2) : variant;
  // Font information gathered under the old version must not be carried over to the new one.
  finder->fonts.PDWordFontInfoFreeAll();
}

void PDWordFinderSetProgressProc(PDWordFinder finder, uint32_t interval, PDWordFinderProgressProc procedure,
                                 void* clientData) {
  // Replaces the whole record, so `nextTime` and `startTime` return to 0. A null procedure turns
  // the progress calls off.
  edge([&] { required(finder).progress = {procedure, clientData, interval}; });
}

}  // extern "C"
