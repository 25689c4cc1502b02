/*
 * Keeps the character classes and Unicode ranges of four CJK character collections in constant
 * tables and looks them up by collection atom or by script number. The functions that return
 * classes, ranges or a script go through findCJKCollection and turn its null into an empty span or
 * kScriptRoman, so their callers need no null check. The pointers and spans refer to constants
 * with static storage, so they stay valid and nobody frees them. The two conversions between
 * scripts and Windows character sets handle Thai themselves and leave other values to the BX
 * functions.
 */
#include "fonts/codes/collections.h"

#include "fonts/error_codes.h"
#include "support/atoms.h"
#include "support/text/characters.h"

namespace tovk {
namespace {

// Shorthands for the tables below. Comma, hyphen and period contain all bits of sign, and upper
// contains kCharLetter, so a test for the general bit also finds the special cases. For the same
// reason lower stands for any letter without the upper-case bit.
constexpr uint16_t space = kCharSpace;
constexpr uint16_t sign = kCharWordDelimiter | kCharPunctuation;
constexpr uint16_t comma = sign | kCharComma;
constexpr uint16_t hyphen = sign | kCharHyphen;
constexpr uint16_t period = sign | kCharFullStop;
constexpr uint16_t digit = kCharDigit;
constexpr uint16_t lower = kCharLetter;
constexpr uint16_t upper = kCharLetter | kCharUpperCase;

// In each of these tables the ranges must ascend without overlap, because classOfCID stops at the
// first range whose last CID is not below the one it seeks. Here CID 100 passes {sign, 92, 97},
// stops at {space, 231, 231} and gets no class, since 100 < 231. Gaps therefore need no entries.
constexpr CIDClassRange japaneseClasses[] = {
    {space, 0, 1},      {sign, 2, 12},     {comma, 13, 13},   {hyphen, 14, 14},  {period, 15, 15},
    {digit, 16, 26},    {sign, 27, 33},    {upper, 34, 59},   {sign, 60, 65},    {lower, 66, 91},
    {sign, 92, 97},     {space, 231, 231}, {sign, 232, 242},  {comma, 243, 243}, {hyphen, 244, 244},
    {period, 245, 245}, {sign, 246, 246},  {digit, 247, 256}, {sign, 257, 263},  {upper, 264, 289},
    {sign, 290, 295},   {lower, 296, 321}, {sign, 322, 327},  {space, 633, 633}, {digit, 780, 789},
    {upper, 790, 815},  {lower, 816, 841}};
// The entries from 13648 repeat the order of CIDs 1 to 94, shifted by 13647: the capitals at 34 to
// 59 appear again at 13681 to 13706.
constexpr CIDClassRange traditionalChineseClasses[] = {
    {space, 0, 1},          {sign, 2, 12},          {comma, 13, 13},      {hyphen, 14, 14},
    {period, 15, 15},       {digit, 16, 26},        {sign, 27, 33},       {upper, 34, 59},
    {sign, 60, 65},         {lower, 66, 91},        {sign, 92, 95},       {space, 99, 99},
    {sign, 128, 139},       {hyphen, 209, 209},     {digit, 333, 342},    {upper, 365, 390},
    {lower, 391, 416},      {space, 13648, 13648},  {sign, 13649, 13659}, {comma, 13660, 13660},
    {hyphen, 13661, 13661}, {period, 13662, 13662}, {sign, 13663, 13663}, {digit, 13664, 13673},
    {sign, 13674, 13680},   {upper, 13681, 13706},  {sign, 13707, 13712}, {lower, 13713, 13738},
    {sign, 13739, 13741}};
// The 2350 CIDs from 1086 to 3435 are marked lower, which is just kCharLetter, so isWordCharacter
// accepts them.
constexpr CIDClassRange koreanClasses[] = {
    {space, 0, 1},       {sign, 2, 12},       {comma, 13, 13},      {hyphen, 14, 14},     {period, 15, 15},
    {digit, 16, 26},     {sign, 27, 33},      {upper, 34, 59},      {sign, 60, 65},       {lower, 66, 91},
    {sign, 92, 96},      {space, 101, 101},   {sign, 264, 274},     {comma, 275, 275},    {hyphen, 276, 276},
    {period, 277, 277},  {sign, 278, 278},    {digit, 279, 288},    {sign, 289, 295},     {upper, 296, 321},
    {sign, 322, 327},    {lower, 328, 353},   {sign, 354, 356},     {lower, 1086, 3435},  {space, 8094, 8094},
    {sign, 8095, 8105},  {comma, 8106, 8106}, {hyphen, 8107, 8107}, {period, 8108, 8108}, {sign, 8109, 8109},
    {digit, 8110, 8119}, {sign, 8120, 8126},  {upper, 8127, 8152},  {sign, 8153, 8158},   {lower, 8159, 8184},
    {sign, 8185, 8187}};
// The entries from 814 to 907 repeat CIDs 2 to 95, shifted by 812, so the capitals start at 34 +
// 812 = 846. CID 7716 is a space that stands apart from them and must come last to keep the order.
constexpr CIDClassRange simplifiedChineseClasses[] = {
    {space, 0, 1},      {sign, 2, 12},      {comma, 13, 13},   {hyphen, 14, 14},  {period, 15, 15},
    {digit, 16, 26},    {sign, 27, 33},     {upper, 34, 59},   {sign, 60, 65},    {lower, 66, 91},
    {sign, 92, 95},     {space, 96, 96},    {sign, 262, 272},  {comma, 273, 273}, {hyphen, 274, 274},
    {period, 275, 275}, {sign, 276, 276},   {digit, 277, 286}, {sign, 287, 293},  {upper, 294, 319},
    {sign, 320, 325},   {lower, 326, 351},  {sign, 352, 355},  {sign, 814, 824},  {comma, 825, 825},
    {hyphen, 826, 826}, {period, 827, 827}, {sign, 828, 828},  {digit, 829, 838}, {sign, 839, 845},
    {upper, 846, 871},  {sign, 872, 877},   {lower, 878, 903}, {sign, 904, 907},  {space, 7716, 7716}};

/* In all four collections, printable ASCII starts at CID 1. Only the CID of the yen sign differs. */
template <uint16_t yenCID>
constexpr UnicodeCIDRange basicRanges[] = {{0x20, 0x7E, 1}, {0xA5, 0xA5, yenCID}};

// The Unicode ranges and the classes have to agree on CIDs. For example, U+0041 maps to 1 + (0x41
// - 0x20) = 34, which is where the first upper range of each class table begins.
constexpr CJKCollection collections[] = {
    {atoms::Adobe_Japan1, "Japan1", kScriptJapanese, 6, err::needsJapanese, japaneseClasses, basicRanges<61>},
    {atoms::Adobe_CNS1, "CNS1", kScriptTraditionalChinese, 4, err::needsTraditionalChinese,
     traditionalChineseClasses, basicRanges<13652>},
    {atoms::Adobe_Korea1, "Korea1", kScriptKorean, 2, err::needsKorean, koreanClasses, basicRanges<145>},
    {atoms::Adobe_GB1, "GB1", kScriptSimplifiedChinese, 4, err::needsSimplifiedChinese,
     simplifiedChineseClasses, basicRanges<817>}};

// The value of THAI_CHARSET in the Windows API.
constexpr uint32_t thaiCharset = 222;

}  // namespace

const CJKCollection* findCJKCollection(BXAtom collection) {
  for (const CJKCollection& known : collections)
    if (known.name == collection) return &known;
  return nullptr;
}

// Takes a plain integer because a script number need not have an enumerator. Roman and Thai have
// names in Script but no entry here, so they give null too.
const CJKCollection* findCJKCollectionOfScript(int32_t script) {
  for (const CJKCollection& known : collections)
    if (known.script == script) return &known;
  return nullptr;
}

// The empty span has a meaning of its own: classOfCID answers it with kCharUnlisted, whereas a CID
// missing from a known collection gets 0.
std::span<const CIDClassRange> CJKCollectionCIDClasses(BXAtom collection) {
  const CJKCollection* known = findCJKCollection(collection);
  return known ? known->classes : std::span<const CIDClassRange>();
}

std::span<const UnicodeCIDRange> CJKCollectionUnicodeRanges(BXAtom collection) {
  const CJKCollection* known = findCJKCollection(collection);
  return known ? known->basicRanges : std::span<const UnicodeCIDRange>();
}

// A caller that must tell an unknown collection from Roman text has to use findCJKCollection
// instead.
Script PDCJKCollectionGetScript(BXAtom collection) {
  const CJKCollection* known = findCJKCollection(collection);
  return known ? known->script : kScriptRoman;
}

// Must stay the mirror image of FontScriptFromHostEncoding: 21 becomes 222 here, and 222 becomes
// 21 there.
uint32_t FontScriptToHostEncoding(int32_t script) {
  return script == kScriptThai ? thaiCharset : BXScriptToHostEncoding(script);
}

int32_t FontScriptFromHostEncoding(uint32_t charset) {
  return charset == thaiCharset ? kScriptThai : BXScriptFromHostEncoding(charset);
}

}  // namespace tovk
