/*
 * Turns the Encoding or ToUnicode entry of a font into a shared CMap. A name leads to a predefined
 * CMap, while a stream is parsed after the base that its UseCMap entry refers to, which may itself
 * be a stream with a base. The script of a CMap is judged from a sample of its characters, and the
 * CMap of a collection is found by building its name.
 */
#include "fonts/codes/font_cmaps.h"

#include "fonts/cmaps/named.h"
#include "fonts/cmaps/parser.h"
#include "fonts/codes/collections.h"
#include "fonts/shared_tables.h"
#include "objects/type_tests.h"
#include "support/atoms.h"
#include "support/limits.h"
#include "support/text/host_encodings.h"

namespace tovk {
namespace {

constexpr size_t sampledCharacters = 256;
// The first stream has depth 0, so bases are read down to depth 4, and a stream at that depth is
// parsed without its own base.
constexpr int longestUseCMapChain = 4; /* also ends a chain that loops */

// Takes at most one character from each range, however many codes it covers, so one long range
// cannot fill the sample. Only two-byte values fit a single UTF-16 unit.
String16 sampleOfTexts(const PDCMap& cmap) {
  String16 sample;
  for (const CMapRange& range : cmap.mappings) {
    if (sample.size() == sampledCharacters) break;
    if (range.kind == CMapKind::text && range.size == 2 && range.value != 0)
      sample += static_cast<char16_t>(range.value);
  }
  return sample;
}

/* `depth` counts the UseCMap entries that were followed to reach `entry`. */
CMapRef readCMap(KelObj entry, int depth) {
  if (isName(entry)) return PDCMapAcquireByName(atomText(KelNameValue(entry)));
  if (!isStream(entry)) return nullptr;
  return std::static_pointer_cast<const PDCMap>(readSharedTable(entry, atoms::CMap, [&] {
    CMapRef base;
    // If the base is damaged, it stays null and the stream is still parsed for its own mappings.
    if (depth < longestUseCMapChain)
      unlessDamaged([&] { base = readCMap(entryOf(entry, atomFromText("UseCMap")), depth + 1); });
    const IOStm text = BXStmToIOStm(KelStreamOpenStm(entry, KelStmModeDecoded), false);
    // Has to be set before parsing, since a small compressed stream can decode to a huge one.
    text->mostBytes = limits::programText;
    return CMapParseEmbedded(*text, base.get());
  }));
}

}  // namespace

CMapRef PDCMapFromKelObj(KelObj entry) { return readCMap(entry, 0); }

CMapWithScript PDCMapFromKelObjWithCharset(KelObj entry, uint32_t preferredCharset) {
  CMapRef cmap = PDCMapFromKelObj(entry);
  if (!cmap) return {nullptr, kScriptNone};
  const uint32_t charset = BXUCS2BestCharset(sampleOfTexts(*cmap), preferredCharset);
  return {std::move(cmap), FontScriptFromHostEncoding(charset)};
}

CMapRef PDCMapAcquireForCollection(BXAtom collection, CIDTarget target) {
  const std::string_view name = atomText(collection);
  const size_t hyphen = name.find('-');
  if (hyphen == name.npos || collection == atoms::Adobe_Identity) return nullptr;
  // Adobe-Japan1 with the target unicode gives Adobe-Japan1-UCS2. For host, the pointer just after
  // the hyphen is passed without a length, so the atom's text must end in a zero byte.
  const char* suffix = target == CIDTarget::unicode ? "UCS2" : BXOrderingToHostCMapName(&name[hyphen] + 1);
  CMapRef cmap;
  if (suffix) unlessDamaged([&] { cmap = PDCMapAcquireByName(String(name) + '-' + suffix); });
  return cmap;
}

void PDWriteCMapResourceToStream(BXStmRec& out, std::string_view name) {
  const Vector<uint8_t> data = CMapFileRead(name);
  if (!data.empty()) out.Write(data.data(), data.size());
}

}  // namespace tovk
