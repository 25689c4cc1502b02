/* The keys and values of rich text runs, and small operations that the parser and the writer share. */
#pragma once

#include <optional>
#include <string_view>

#include "support/cabinets/cabinet.h"
#include "support/text/text.h"
#include "tovk/pd/color_value.h"

namespace tovk {

/* Every key is optional. */
namespace runKey {
inline constexpr char text[] = "text";                   /* lines end in a carriage return */
inline constexpr char endParagraph[] = "endParagraph";   /* boolean */
inline constexpr char bold[] = "bold";                   /* boolean: from a b element */
inline constexpr char italic[] = "italic";               /* boolean: from an i element */
inline constexpr char fontWeight[] = "fontWeight";       /* 100 to 900; 0: not understood */
inline constexpr char fontStyle[] = "fontStyle";         /* normal or italic */
inline constexpr char fontStretch[] = "fontStretch";     /* one of `stretchNames` */
inline constexpr char fontFamily[] = "fontFamily";       /* a list of atoms, the preferred one first */
inline constexpr char textSize[] = "textSize";           /* in points; 0: not set */
inline constexpr char textColor[] = "textColor";         /* a list: G, RGB or CMYK, then the components */
inline constexpr char alignment[] = "alignment";         /* left, right, center or justify */
inline constexpr char underline[] = "underline";         /* an atom, BXAtomNull for none; or a boolean */
inline constexpr char strikethrough[] = "strikethrough"; /* boolean */
inline constexpr char superscript[] = "superscript";     /* boolean */
inline constexpr char subscript[] = "subscript";         /* boolean */
inline constexpr char dir[] = "dir";                     /* ltr or rtl */
/* A link target, as a string; written to XHTML but never parsed from it. */
inline constexpr char href[] = "href";
/* Boolean. False for markup written by other programs, where the text of a paragraph does not end in a
 * carriage return. */
inline constexpr char ownMarkup[] = "pellmarmarkup";
}  // namespace runKey

inline constexpr int32_t normalWeight = 400;
inline constexpr int32_t boldWeight = 700;
inline constexpr std::string_view stretchNames[] = {"ultra-condensed", "extra-condensed", "condensed",
                                                    "semi-condensed",  "normal",          "semi-expanded",
                                                    "expanded",        "extra-expanded",  "ultra-expanded"};

inline constexpr std::string_view xhtmlNamespace = "http://www.w3.org/1999/xhtml";
inline constexpr std::string_view xfaNamespace = "http://www.xfa.org/schema/xfa-data/1.0/";
inline constexpr std::string_view producerPrefix = "Pellmar:";

/* ---- Cabinets as lists ---- */

String indexKey(int32_t index);
/* The key under which the next element goes. */
String nextKey(BXCab list);
/* In the order of enumeration: numbers first, ascending. */
Vector<String> keysOf(BXCab cabinet);
/* Returns a copy of `style`, or a new empty cabinet when it is null. */
CabHolder copyOfStyle(BXCab style);

/* ---- Runs ---- */

/* Null when there is none. */
BXCab PDRichTextLastRun(BXCab runs);
void PDRichTextAppendRun(BXCab runs, CabHolder run);
CabHolder PDRichTextFromPlainText(std::u16string_view text);
/* Returns the run's text, empty when there is none. Valid until the run changes. */
std::u16string_view textOfRun(BXCab run);
/* The `ownMarkup` flag of the first run. */
bool isOwnMarkup(BXCab runs);
/* Where joinRuns puts a carriage return between paragraphs: nowhere, always, or where the text has none. */
enum class ParagraphBreaks { none, all, missing };
String16 joinRuns(BXCab runs, ParagraphBreaks breaks);
/* Removes the characters below U+0020 from every run, except tabs and line ends. */
void PDRichTextRemoveControlChars(BXCab runs);

/* ---- Attributes, which clients may give in several types ---- */

int32_t RichTextCabGetInt(BXCab cabinet, const char* key, int32_t missing);
BXAtom RichTextCabGetAtom(BXCab cabinet, const char* key, BXAtom missing);

CabHolder ColorCabFromColorValue(const PDColorValueRec& color);
CabHolder ColorCabFromPackedColor(uint32_t packed, int16_t space);
/* Both are empty for null and for a cabinet that is no color. */
std::optional<PDColorValueRec> ColorValueFromColorCab(BXCab cabinet);
std::optional<uint32_t> PackedColorFromColorCab(BXCab cabinet, int16_t space);

}  // namespace tovk
