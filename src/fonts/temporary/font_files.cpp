/*
 * Puts font programs into numbered files, installs them, and finds them again by face name, weight
 * and slant. A TemporaryFontFile picks its path when made; the file must be written before
 * WinTempFontInstallFile, which reads the names and style back from the installed program and
 * builds a description that leads to that font. The folder, the font list and the counter are
 * shared through the realization state.
 */
#include "fonts/temporary/font_files.h"

#include <fcntl.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "fonts/font_sets.h"
#include "fonts/realization/state.h"
#include "fonts/sfnt/name_table.h"
#include "fonts/sfnt/reader.h"
#include "support/os/file.h"

namespace tovk {
namespace {

TemporaryFontFiles& files() { return realizationState().temporaryFiles; }

struct TrueTypeNames {
  String family, fullName;
  int32_t weight = 400;
  bool italic = false;
};

/* Converts UTF-16BE to Latin-1; returns an empty string if a character does not fit. */
String narrowed(std::string_view utf16) {
  String text;
  for (; utf16.size() >= 2; utf16.remove_prefix(2)) {
    // The bytes 00 41 give "A", while 04 10 makes the whole result empty. An odd last byte is
    // ignored.
    if (utf16[0] != 0) return {};
    text += utf16[1];
  }
  return text;
}

/* Reads the family and full name from the English Windows records, or else from the Macintosh ones. */
void takeNames(const NameRecords& records, TrueTypeNames& names) {
  constexpr uint16_t macintosh = 1, windows = 3, english = 0x409, familyID = 1, fullNameID = 4;
  // The Macintosh pass runs only if the Windows records gave neither name, so names from the two
  // platforms are not mixed. If a name occurs twice, the later record wins.
  for (const uint16_t platform : {windows, macintosh}) {
    for (const NameRecord& record : records) {
      if (record.platform != platform || record.language != (platform == windows ? english : 0)) continue;
      const String text = platform == windows ? narrowed(record.text) : record.text;
      if (record.nameID == familyID) names.family = text;
      if (record.nameID == fullNameID) names.fullName = text;
    }
    if (!names.family.empty() || !names.fullName.empty()) return;
  }
}

TrueTypeNames TrueTypeFileReadNames(ByteSpan program) {
  constexpr size_t macStyleOffset = 44, weightClassOffset = 4;
  constexpr uint16_t boldStyle = 1, italicStyle = 2;
  const SfntReadCtx font = SfntReadStartFont(program);
  const uint16_t style = u16At(font.Table(fourCharacters("head")), macStyleOffset);
  const ByteSpan os2 = font.Table(fourCharacters("OS/2"));
  const uint16_t weight = os2.empty() ? uint16_t{0} : u16At(os2, weightClassOffset);
  TrueTypeNames names;
  // A missing OS/2 table gives 0, which is out of range, so the bold bit decides between 800 and
  // the default 400. A weight of 700 is kept even if the bold bit is clear.
  if (weight >= 100 && weight <= 900)
    names.weight = weight;
  else if (style & boldStyle)
    names.weight = 800;
  names.italic = style & italicStyle;
  takeNames(readNames(font.Table(fourCharacters("name"))), names);
  return names;
}

/* Sets the face name of `description` to the family name or the full name in `names`, whichever makes a
 * look-up of `description` return `font`. Returns false if neither does. */
bool WinFontResolveFaceName(LOGFONTA& description, const TrueTypeNames& names, const gv::FontRef& font) {
  for (const String& name : {names.family, names.fullName}) {
    gv::setFaceName(description, name);
    // The null second argument leaves out the installed fonts. Comparing with `font` rejects
    // another temporary font that answers to the same name.
    if (!name.empty() && files().fonts.create(description, nullptr) == font) return true;
  }
  return false;
}

}  // namespace

TemporaryFontFiles::~TemporaryFontFiles() {
  std::error_code ignored;
  // The error code overload reports a failed deletion without throwing, which would end the
  // program in a destructor.
  if (!folder.empty()) std::filesystem::remove_all(folder, ignored);
}

TemporaryFontFile::TemporaryFontFile() {
  if (files().folder.empty()) require(os::createTemporaryFolder(files().folder) == 0, err::writeError);
  // The first file is ZTR1. The counter does not go back when a file is deleted, so its name is
  // not taken by the next one.
  path_ = files().folder + "/ZTR" + std::to_string(++files().lastNumber);
}

TemporaryFontFile::~TemporaryFontFile() {
  // Uninstalled first, so that the list does not refer to a file that is gone.
  files().fonts.removeResource(font_);
  std::remove(path_.c_str());
}

std::string_view TemporaryFontFile::name() const {
  return std::string_view(path_).substr(path_.rfind('/') + 1);
}

void TemporaryFontFile::write(ByteSpan program) {
  os::Descriptor file;
  size_t done = 0;
  // The first failure skips the remaining calls. The result of closing counts too, because some
  // write errors appear only then.
  const bool failed = os::open(path_.c_str(), O_WRONLY | O_CREAT | O_TRUNC, file) ||
                      os::writeAt(file.get(), program.data(), program.size(), 0, done) || file.close();
  require(!failed, err::writeError);
}

bool TemporaryFontFile::WinTempFontInstallFile() {
  constexpr uint8_t trueTypeOnly = 7, embeddedFont = 0x80;
  const gv::FontRef font = files().fonts.addResource(path_);
  // Takes the font out of the list again on each failing path below, including a raised error.
  auto undo = onExit([&] { files().fonts.removeResource(font); });
  TrueTypeNames names;
  if (!font || font->GetFontTechnology() != gv::technologyTrueType ||
      unlessDamaged([&] { names = TrueTypeFileReadNames(font->program()); }))
    return false;
  description_ = {.lfHeight = -128,
                  .lfWidth = 100,
                  .lfWeight = names.weight,
                  .lfItalic = names.italic,
                  .lfOutPrecision = trueTypeOnly,
                  .lfClipPrecision = embeddedFont};
  // Later look-ups have only this description, so a font that it does not find is refused.
  if (!WinFontResolveFaceName(description_, names, font)) return false;
  // From here on the destructor uninstalls the font, through `font_`.
  undo.dismiss();
  font_ = font;
  return true;
}

gv::FontRef WinFontCacheFind(const LOGFONTA& description) {
  // Temporary fonts are tried first, so they take precedence over installed ones that match the
  // same description.
  gv::FontRef font = files().fonts.create(description, nullptr);
  if (!font) font = files().fonts.create(description, PDGetGVFontSet().get());
  require(static_cast<bool>(font), err::badFont);
  return font;
}

size_t WinFontReadData(const LOGFONTA& description, size_t offset, std::span<uint8_t> out) {
  const gv::FontRef font = WinFontCacheFind(description);
  const ByteSpan program = font->program();
  // Without the limit, an offset past the end would be undefined behaviour in subspan. With 100
  // bytes, offset 90 and room for 20, 10 are copied.
  const ByteSpan rest = program.subspan(std::min(offset, program.size()));
  const size_t count = std::min(rest.size(), out.size());
  std::copy_n(rest.begin(), count, out.begin());
  return count;
}

}  // namespace tovk
