/*
 * Keeps the settings that drawing, printing, fonts and text consult, in the PDGlobals of the
 * calling thread. Getters read through preferences(), which falls back to shared defaults when the
 * thread has no globals; setters drop the new value in that case, so they have an effect only once
 * the globals exist. Changing a page area also checks the box name and then notifies the open
 * documents. A few pointer settings can be reached by key as well, through PDPrefGet and
 * PDPrefSet.
 */
#include "document/preferences.h"

#include "document/document.h"
#include "document/globals.h"
#include "support/notifications.h"

namespace tovk {

const PDPreferences& preferences() {
  // Allocated once and never deleted, so the reference stays valid even while static objects are
  // being destroyed at exit.
  static const auto& defaults = *new PDPreferences;
  PDGlobals* state = PDGetGlobals();
  return state ? state->preferences : defaults;
}

namespace {

// The member's type and the value's type are deduced separately, so an int or a comparison result
// can be passed for a narrower field; the cast then converts it.
template <class T, class V>
void set(T PDPreferences::* member, V value) {
  if (PDGlobals* state = PDGetGlobals()) state->preferences.*member = static_cast<T>(value);
}

/* Notifies listeners of a page area change in every open document. `areas` has bit 0 for the viewing area and
 * bit 1 for the clipping area. An error in one document does not stop the others. */
void tellPageAreas(uint32_t areas) {
  // A copy, because a listener might open or close a document and so change the list during the
  // loop.
  const Vector<PDDoc> documents = globals().documents;
  for (PDDoc doc : documents) {
    ignoreErrors([&] {
      int32_t pages = PDDocGetNumPages(doc);
      if (pages > 0) BXNotifyPageAreaDidChange(doc, areas, 0, pages - 1);
    });
  }
}

/* Returns the member that PDPrefGet and PDPrefSet access for `key`; null for an unknown key. */
void* PDPreferences::* namedPreference(BXAtom key) {
  // Every entry has to be a void* member, since one member pointer type serves the whole table.
  // Settings of other types have their own functions.
  static constexpr std::pair<std::string_view, void * PDPreferences::*> named[] = {
      {"BlendingColorSpace", &PDPreferences::blendingColorSpace},
      {"OCZoomProc", &PDPreferences::ocZoomProc},
      {"OCLanguageProc", &PDPreferences::ocLanguageProc},
      {"OCUserProc", &PDPreferences::ocUserProc},
      {"OCAutoStateProc", &PDPreferences::ocAutoStateProc},
      {"ReadAheadLog", &PDPreferences::readAheadLog},
  };
  for (const auto& [name, member] : named) {
    // Comparing text rather than atoms lets the table be a compile-time constant.
    if (name == atomText(key)) return member;
  }
  return nullptr;
}

/* Returns the bit for color spaces with `family` components, or 0 if there are no such spaces. */
uint8_t familyBit(int32_t family) { return family == 1 || family == 3 || family == 4 ? 1 << family : 0; }

}  // namespace

uint16_t PDPrefGetDDR() { return preferences().deviceDependentRendering; }
uint16_t PDPrefGetSecondDrawOption() { return preferences().secondDrawOption; }
BXBool PDPrefGetRaiseContentErrors() { return preferences().raiseContentErrors; }
float PDPrefGetBlendingGamma() { return preferences().blendingGamma; }
BXBool PDPrefGetLargeImages() { return preferences().largeImages; }
BXBool PDPrefGetUseLocalFonts() { return preferences().useLocalFonts; }
BXBool PDPrefGetUsePageLabels() { return preferences().usePageLabels; }
void PDPrefSetUsePageLabels(BXBool on) { set(&PDPreferences::usePageLabels, on != 0); }
uint16_t PDPrefGetSerif() { return preferences().serifPreference; }
void PDPrefSetSerif(uint16_t preference) { set(&PDPreferences::serifPreference, preference); }
uint16_t PDPrefGetReadingDirection() { return preferences().readingDirection; }
void PDPrefSetReadingDirection(uint16_t direction) { set(&PDPreferences::readingDirection, direction); }
BXBool PDPrefGetSpotToProcess() { return preferences().spotToProcess; }
void PDPrefSetSpotToProcess(BXBool on) { set(&PDPreferences::spotToProcess, on != 0); }
BXBool PDPrefGetAnnotSequenceNumbers() { return preferences().annotSequenceNumbers; }
void PDPrefSetAnnotSequenceNumbers(BXBool on) { set(&PDPreferences::annotSequenceNumbers, on != 0); }
BXBool PDPrefGetReadFirstPageAhead() { return preferences().readFirstPageAhead; }
void PDPrefSetReadFirstPageAhead(BXBool on) { set(&PDPreferences::readFirstPageAhead, on != 0); }
BXBool PDPrefGetKeepFileMode() { return preferences().keepFileMode; }
uint16_t PDPrefGetOverprintPrinting() { return preferences().overprintPrinting; }
void PDPrefSetOverprintPrinting(uint16_t on) { set(&PDPreferences::overprintPrinting, on); }
uint16_t PDPrintGetTrappingSetting() { return preferences().trapping; }

// For 3 components the bit is 1 << 3 = 8. An unsupported count such as 2 gives the mask 0, so the
// answer is false.
BXBool PDPrefGetUseDefaultWorkingSpace(int32_t family) {
  return (preferences().useDefaultWorkingSpace & familyBit(family)) != 0;
}

BXBool PDPrefGetReplaceColors(bool* allColors, bool* lineArt, PDColorValueRec* page,
                              PDColorValueRec* foreground) {
  const auto& replaced = preferences().replaced;
  // When replacement is off the four outputs are left untouched, so callers must test the result
  // before using them. When it is on, all four are written without a null check.
  if (!replaced.on) return false;
  *allColors = replaced.allColors;
  *lineArt = replaced.lineArt;
  *page = replaced.page;
  *foreground = replaced.foreground;
  return true;
}

// Any `area` other than 0 selects the clipping box; PDPrefSetPageArea makes the same choice.
BXAtom PDPrefGetPageArea(int32_t area) { return area == 0 ? preferences().viewBox : preferences().clipBox; }

void PDPrefSetPageArea(int32_t area, BXAtom box) {
  edge([&] {
    require(box == atoms::MediaBox || box == atoms::CropBox || box == atoms::BleedBox ||
            box == atoms::TrimBox || box == atoms::ArtBox);
    // Setting the current box again sends no notifications.
    if (PDPrefGetPageArea(area) == box) return;
    set(area == 0 ? &PDPreferences::viewBox : &PDPreferences::clipBox, box);
    // The new box is stored before this point, so a listener that asks for the page area gets the
    // new value. The argument is a bit mask, not the area number: area 0 becomes 1 and area 1
    // becomes 2.
    if (PDGetGlobals()) tellPageAreas(area == 0 ? 1 : 2);
  });
}

}  // namespace tovk

using namespace tovk;

uint16_t PDPrefGetGreekLevel() { return preferences().greekLevel; }
void PDPrefSetGreekLevel(uint16_t level) { set(&PDPreferences::greekLevel, level); }
uint16_t PDPrefGetAntialiasLevel() { return preferences().antialiasLevel; }
void PDPrefSetAntialiasLevel(uint16_t level) { set(&PDPreferences::antialiasLevel, level); }
float PDPrefGetAnnotZoomFactor() { return preferences().annotZoomFactor; }
void PDPrefSetAnnotZoomFactor(float factor) { set(&PDPreferences::annotZoomFactor, factor); }
void PDPrefSetUseLocalFonts(BXBool on) { set(&PDPreferences::useLocalFonts, on != 0); }

BXBool PDPrefGetDontDrawAnnot(BXAtom subtype) { return preferences().annotsNotDrawn.count(subtype) != 0; }

// Edits the set in place, so it looks up the globals itself instead of using set(). Adding a
// subtype twice or erasing an absent one changes nothing.
void PDPrefSetDontDrawAnnot(BXAtom subtype, BXBool on) {
  edge([&] {
    PDGlobals* state = PDGetGlobals();
    if (!state) return;
    if (on) {
      state->preferences.annotsNotDrawn.insert(subtype);
    } else {
      state->preferences.annotsNotDrawn.erase(subtype);
    }
  });
}

BXBool PDPrefGet(BXAtom key, void** value) {
  return edge([&]() -> BXBool {
    const auto member = namedPreference(key);
    // With a null `value` the call only tells whether the key is known. For an unknown key
    // `*value` is not written.
    if (member && value) *value = preferences().*member;
    return member != nullptr;
  });
}

BXBool PDPrefSet(BXAtom key, void* value) {
  return edge([&]() -> BXBool {
    const auto member = namedPreference(key);
    // Only the pointer is stored. The file name under ReadAheadLog is read again for each log
    // line, so the client must keep that string alive while it is set. The result is true for a
    // known key even if the thread has no globals and the value was dropped.
    if (member) set(member, value);
    return member != nullptr;
  });
}

void PDFreeMemory(size_t bytes) {
  edge([&] { BXPurgeMemory(bytes); });
}

BXBool PDPrefGetSuppressICCSpaces(int32_t family) {
  return (preferences().suppressICCSpaces & familyBit(family)) != 0;
}

void PDPrefSetSuppressICCSpaces(int32_t family, BXBool on) {
  // Changes one family's bit and keeps the others: with bits 8 (family 3), turning on family 4
  // gives 8 | 16 = 24, and turning off family 3 then leaves 16. For an unsupported family the bit
  // is 0 and nothing changes.
  uint8_t bits = preferences().suppressICCSpaces;
  set(&PDPreferences::suppressICCSpaces, on ? bits | familyBit(family) : bits & ~familyBit(family));
}
