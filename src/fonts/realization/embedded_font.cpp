#include "fonts/realization/embedded_font.h"

#include "document/document.h"
#include "fonts/font_sets.h"
#include "fonts/realization/state.h"
#include "fonts/realization/substitutes.h"
#include "fonts/records/problems.h"
#include "fonts/records/program.h"
#include "frame/bindings/gv.h"
#include "objects/type_tests.h"

namespace tovk {

struct PDEmbeddedFontRec {
  ~PDEmbeddedFontRec() { realizationState().embeddedPrograms.erase(key); }

  EmbeddedProgramKey key = {};
  std::unique_ptr<TemporaryFontFile> file; /* null unless the program was installed as a file */
  gv::FontRef font;
};

namespace {

/* Holds the bytes of a font program, and hands them to the font layer. */
class FontStmDataStoreAdaptor : public TAVDataStore {
 public:
  explicit FontStmDataStoreAdaptor(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {}

  CTAVError GetBlock(int64_t position, Block& block) override {
    const size_t start = std::min(static_cast<size_t>(position), bytes_.size());
    block = {bytes_.data() + start, bytes_.size() - start};
    return {};
  }

 private:
  const std::vector<uint8_t> bytes_;
};

/* Loads the font program `bytes` by installing it as a temporary font file. Leaves `program` unchanged if
 * installing fails, as it does for a subset without a name table. */
void installAsFile(ByteSpan bytes, PDEmbeddedFontRec& program) {
  auto file = std::make_unique<TemporaryFontFile>();
  file->write(bytes);
  if (!file->WinTempFontInstallFile()) return;
  program.font = GVFontDictNewCopiedFont(WinFontCacheFind(file->description()), {.wasEmbedded = true});
  program.file = std::move(file);
}

/* Returns null unless some font holds the program. */
std::shared_ptr<PDEmbeddedFontRec> PDEmbeddedFontFind(const EmbeddedProgramKey& key) {
  const auto& programs = realizationState().embeddedPrograms;
  const auto known = programs.find(key);
  return known == programs.end() ? nullptr : known->second.lock();
}

/* Lets PDEmbeddedFontFind return `program` until its last holder drops it. */
void PDEmbeddedFontAdd(const EmbeddedProgramKey& key, const std::shared_ptr<PDEmbeddedFontRec>& program) {
  program->key = key;
  realizationState().embeddedPrograms.emplace(key, program);
}

/* Returns the font's embedded program, from the cache if it is already loaded; null if it cannot be
 * parsed. */
std::shared_ptr<PDEmbeddedFontRec> PDFontProgramLoad(PDFont font) {
  const KelObj stream = fontProgramStream(font);
  const EmbeddedProgramKey embeddedKey = {font->doc->serial, KelObjIdentity(stream),
                                          isStream(stream) ? KelStreamLength64(stream) : 0};
  if (auto known = PDEmbeddedFontFind(embeddedKey)) return known;

  std::vector<uint8_t> bytes = PDFontReadEmbeddedProgram(font);
  auto program = std::make_shared<PDEmbeddedFontRec>();
  if (realizationState().programsThroughFiles && font->subtype == atoms::TrueType)
    installAsFile(bytes, *program);
  if (!program->font)
    program->font =
        GVFontDictNewFont(TAVMake<FontStmDataStoreAdaptor>(std::move(bytes)), {.wasEmbedded = true});
  if (!program->font) return nullptr;
  PDEmbeddedFontAdd(embeddedKey, program);
  return program;
}

}  // namespace

bool realizeEmbeddedProgram(PDRealizedFont& realized) {
  PDFont font = realized.pdFont;
  if (font->has(kFontProgramFailed)) return false;
  unlessDamaged([&] { realized.program = PDFontProgramLoad(font); });
  if (!realized.program) {
    font->set(kFontProgramFailed);
    PDFontReportError(font, err::cannotExtractFont);
    return false;
  }
  PDFontMarkExtracted(font);

  const String name = PDFontNameEscape(programNameOf(font));
  gv::FontValues values = {.fontName = std::string(realized.reserveName(name, realized.program->key.length)),
                           .fontDesc = fontDescOf(font)};
  values.writingScript = PDFontGetCIDScript(font);
  realized.font = GVFontDictNewCopiedFont(realized.program->font, values);
  if (!realized.font) return false;
  realized.flags |= kRealizedEmbedded;
  if (const CGVFontSet fonts = PDGetGVEmbeddedFontSet()) fonts->AddFont(realized.font);
  return true;
}

}  // namespace tovk
