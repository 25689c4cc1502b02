/* The well-known CJK fonts of each character collection, with their PANOSE styles. */
#include "fonts/matching/cjk_styles.h"
#include "support/atoms.h"

namespace tovk {
namespace {

enum Pitch : uint8_t { proportional = 0, fixed = panoseMonospaced };

// Changes only weight and pitch in its copy of `style`. The family and serif fields stay as they
// are, and they matter more: fonts are ranked by them first, then by weight, and by pitch last.
constexpr PDFontPanose styled(PDFontPanose style, uint8_t weight, Pitch pitch) {
  style.weight = weight;
  style.proportion = pitch;
  return style;
}
// The weights in the tables below follow the font names where these state one: W1 gives 1, W3 and
// Light 3, Regular 4, W5 and Medium 5, Bold 7. A new record should keep to this scale, because
// weights are compared for equality and a name's weight digit is added to them.
constexpr PDFontPanose serif(uint8_t weight, Pitch pitch) { return styled(serifPanose, weight, pitch); }
constexpr PDFontPanose sans(uint8_t weight, Pitch pitch) { return styled(sansSerifPanose, weight, pitch); }
constexpr PDFontPanose rounded(uint8_t weight, Pitch pitch) { return styled(roundedPanose, weight, pitch); }
// When no font of the brush class with a fitting pitch is installed, closestCJKStyle searches
// again with an ordinary text style.
constexpr PDFontPanose brush(uint8_t weight, Pitch pitch) { return styled(brushPanose, weight, pitch); }

// Records ending in W1 also give the style of the heavier fonts in their family.
// PDFontNameTableLookup retries an unknown name that ends in 2 to 9 with a 1: "HiraKakuPro-W6"
// becomes "HiraKakuPro-W1", and its weight is 1 + 5 = 6. "HeiseiMin-W5" gets no style, since there
// is no "HeiseiMin-W1". Local names are compared exactly, after spaces were removed from the name
// sought, so they must be written without spaces and with their full-width letters.
constexpr PDFontStyleRecord japanese[] = {{"HeiseiMin-W3", u"平成明朝", serif(3, proportional)},
                                          {"HeiseiKakuGo-W5", u"平成角ゴシック", sans(5, proportional)},
                                          {"HeiseiMaruGo-W4", u"平成丸ゴシック", rounded(4, proportional)},
                                          {"Ryumin-Light", {}, serif(3, proportional)},
                                          {"GothicBBB-Medium", {}, sans(5, proportional)},
                                          {"HiraMinPro-W1", {}, serif(1, proportional)},
                                          {"HiraKakuPro-W1", {}, sans(1, proportional)},
                                          {"HiraKakuStd-W1", {}, sans(1, proportional)},
                                          {"HiraMaruPro-W1", {}, rounded(1, proportional)},
                                          {"MS-Mincho", u"ＭＳ明朝", serif(4, fixed)},
                                          {"MS-PMincho", u"ＭＳＰ明朝", serif(4, proportional)},
                                          {"MS-Gothic", u"ＭＳゴシック", sans(4, fixed)},
                                          {"MS-PGothic", u"ＭＳＰゴシック", sans(4, proportional)},
                                          {"MS-UIGothic", {}, sans(4, proportional)},
                                          {"Osaka", {}, sans(5, proportional)},
                                          {"NotoSerifCJKjp-Regular", {}, serif(4, proportional)},
                                          {"NotoSerifCJKjp-Bold", {}, serif(7, proportional)},
                                          {"NotoSansCJKjp-Regular", {}, sans(4, proportional)},
                                          {"NotoSansCJKjp-Bold", {}, sans(7, proportional)},
                                          {"IPAexMincho", u"IPAex明朝", serif(4, proportional)},
                                          {"IPAexGothic", u"IPAexゴシック", sans(4, proportional)},
                                          {"IPAMincho", u"IPA明朝", serif(4, fixed)},
                                          {"IPAPMincho", u"IPAP明朝", serif(4, proportional)},
                                          {"IPAGothic", u"IPAゴシック", sans(4, fixed)},
                                          {"IPAPGothic", u"IPAPゴシック", sans(4, proportional)},
                                          {"TakaoMincho", u"Takao明朝", serif(4, fixed)},
                                          {"TakaoPMincho", u"TakaoP明朝", serif(4, proportional)},
                                          {"TakaoGothic", u"Takaoゴシック", sans(4, fixed)},
                                          {"TakaoPGothic", u"TakaoPゴシック", sans(4, proportional)},
                                          {"VL-Gothic-Regular", u"VLゴシック", sans(4, fixed)},
                                          {"VL-PGothic-Regular", u"VLPゴシック", sans(4, proportional)}};

// The order of records does not matter: each name occurs once in a table, and closestCJKStyle
// sorts the installed ones before ranking them. The Kaiti and Fangsong faces are brush styles, so
// a request for a serif style prefers the Song faces.
constexpr PDFontStyleRecord simplifiedChinese[] = {
    {"STSong-Light", u"华文宋体", serif(3, proportional)},
    {"STHeiti-Regular", u"华文黑体", sans(4, proportional)},
    {"STKaiti-Regular", u"华文楷体", brush(4, proportional)},
    {"STFangsong-Light", u"华文仿宋", brush(3, proportional)},
    {"SimSun", u"宋体", serif(4, fixed)},
    {"NSimSun", u"新宋体", serif(4, fixed)},
    {"SimHei", u"黑体", sans(4, fixed)},
    {"KaiTi_GB2312", u"楷体_GB2312", brush(4, fixed)},
    {"FangSong_GB2312", u"仿宋_GB2312", brush(4, fixed)},
    {"NotoSerifCJKsc-Regular", {}, serif(4, proportional)},
    {"NotoSerifCJKsc-Bold", {}, serif(7, proportional)},
    {"NotoSansCJKsc-Regular", {}, sans(4, proportional)},
    {"NotoSansCJKsc-Bold", {}, sans(7, proportional)},
    {"UMingCN", {}, serif(3, fixed)},
    {"UKaiCN", {}, brush(4, fixed)},
    {"WenQuanYiZenHei", u"文泉驿正黑", sans(5, proportional)},
    {"WenQuanYiMicroHei", u"文泉驿微米黑", sans(4, proportional)}};

// WenQuanYiZenHei is also in the simplified Chinese table, with the same style but a local name in
// simplified characters. Each table needs its own spelling, because a local name is decoded with
// the host encoding of the collection's script before it is compared. An empty local name matches
// nothing, since the lookup returns early when the name sought is empty.
constexpr PDFontStyleRecord traditionalChinese[] = {
    {"MSung-Light", {}, serif(3, proportional)},
    {"MHei-Medium", {}, sans(5, proportional)},
    {"MKai-Medium", {}, brush(5, proportional)},
    {"MingLiU", u"細明體", serif(4, fixed)},
    {"PMingLiU", u"新細明體", serif(4, proportional)},
    {"DFKaiShu-SB-Estd-BF", u"標楷體", brush(4, fixed)},
    {"NotoSerifCJKtc-Regular", {}, serif(4, proportional)},
    {"NotoSerifCJKtc-Bold", {}, serif(7, proportional)},
    {"NotoSansCJKtc-Regular", {}, sans(4, proportional)},
    {"NotoSansCJKtc-Bold", {}, sans(7, proportional)},
    {"UMingTW", {}, serif(3, fixed)},
    {"UKaiTW", {}, brush(4, fixed)},
    {"WenQuanYiZenHei", u"文泉驛正黑", sans(5, proportional)}};

// Pairs such as Batang and BatangChe differ only in pitch. A wanted style that is monospaced rules
// out Batang, a proportional one rules out BatangChe, and other values allow both. Bold faces need
// their own records, because a style word does not change the weight: "Batang,Bold" is cut at the
// comma and gets the weight 4 of "Batang".
constexpr PDFontStyleRecord korean[] = {{"HYSMyeongJo-Medium", {}, serif(5, proportional)},
                                        {"HYGoThic-Medium", {}, sans(5, proportional)},
                                        {"HYRGoThic-Medium", {}, rounded(5, proportional)},
                                        {"Batang", u"바탕", serif(4, proportional)},
                                        {"BatangChe", u"바탕체", serif(4, fixed)},
                                        {"Dotum", u"돋움", sans(4, proportional)},
                                        {"DotumChe", u"돋움체", sans(4, fixed)},
                                        {"Gulim", u"굴림", rounded(4, proportional)},
                                        {"GulimChe", u"굴림체", rounded(4, fixed)},
                                        {"Gungsuh", u"궁서", brush(4, proportional)},
                                        {"GungsuhChe", u"궁서체", brush(4, fixed)},
                                        {"NotoSerifCJKkr-Regular", {}, serif(4, proportional)},
                                        {"NotoSerifCJKkr-Bold", {}, serif(7, proportional)},
                                        {"NotoSansCJKkr-Regular", {}, sans(4, proportional)},
                                        {"NotoSansCJKkr-Bold", {}, sans(7, proportional)},
                                        {"NanumMyeongjo", u"나눔명조", serif(4, proportional)},
                                        {"NanumMyeongjoBold", {}, serif(7, proportional)},
                                        {"NanumGothic", u"나눔고딕", sans(4, proportional)},
                                        {"NanumGothicBold", {}, sans(7, proportional)},
                                        {"UnBatang", u"은바탕", serif(4, proportional)},
                                        {"UnDotum", u"은돋움", sans(4, proportional)},
                                        {"UnGungseo", u"은궁서", brush(4, proportional)}};

}  // namespace

// The tables serve two purposes: PDFontGetCJKStyle looks up the style of a named font, and
// PDFindCJKFontByStyle takes the records as candidates and keeps those that are installed. A name
// added here therefore affects both. The spans refer to static arrays and stay valid.
std::span<const PDFontStyleRecord> CJKCollectionFontList(BXAtom collection) {
  switch (collection) {
    case atoms::Adobe_Japan1: return japanese;
    case atoms::Adobe_GB1: return simplifiedChinese;
    case atoms::Adobe_CNS1: return traditionalChinese;
    case atoms::Adobe_Korea1: return korean;
    // With an empty list, a search by style ends without a font instead of failing.
    default: return {};
  }
}

}  // namespace tovk
