/*
 * Opens font files of this machine and remembers what lists of fonts ask about them. The first
 * open of a face copies the answers into a Facts object, kept in a process-wide map under path,
 * index and modification time. A later call with the same key builds its font from those facts and
 * a face from Face::openFileLater.
 */
#include "platform/fonts/installed_font.h"

#include <filesystem>
#include <map>
#include <mutex>

#include "platform/fonts/face.h"
#include "platform/fonts/face_font.h"

namespace tovk::gv {
namespace {

namespace fs = std::filesystem;

/* What lists of fonts ask of each. */
struct Facts {
  // Asks everything while the font is open. All members are const, so threads can share one object
  // without a lock.
  explicit Facts(const Font& font)
      : technology(font.GetFontTechnology()),
        designAxes(font.GetNumDesignAxes()),
        script(font.GetWritingScript()),
        codePages(font.codePages()),
        faceName(font.faceName()),
        familyName(font.GetFamilyName()),
        styleName(font.GetStyleName()),
        fullName(font.GetFullName()),
        nativeFullName(font.nativeFullName()) {}

  const Technology technology;
  const uint32_t designAxes;
  const WritingScript script;
  const std::vector<FontCodePage> codePages;
  const std::string faceName, familyName, styleName, fullName;
  const std::u16string nativeFullName;
};
using FactsRef = std::shared_ptr<const Facts>;

class InstalledFont final : public FaceFont {
 public:
  InstalledFont(std::shared_ptr<Face> face, FontValues values, FactsRef facts)
      : FaceFont(std::move(face), std::move(values)), facts_(std::move(facts)) {}

  std::string faceName() const override { return facts_->faceName; }
  std::string GetFamilyName() const override { return facts_->familyName; }
  std::string GetStyleName() const override { return facts_->styleName; }
  std::string GetFullName() const override { return facts_->fullName; }
  // The facts come from a font opened without chosen values, so they do not hold once
  // values_.writingScript is set; FaceFont then answers. The script and the code pages follow the
  // same rule.
  std::u16string nativeFullName() const override {
    return values_.writingScript ? FaceFont::nativeFullName() : facts_->nativeFullName;
  }
  Technology GetFontTechnology() const override { return facts_->technology; }
  uint32_t GetNumDesignAxes() const override { return facts_->designAxes; }
  WritingScript GetWritingScript() const override {
    return values_.writingScript ? FaceFont::GetWritingScript() : facts_->script;
  }
  std::vector<FontCodePage> codePages() const override {
    return values_.writingScript ? FaceFont::codePages() : facts_->codePages;
  }

 protected:
  FontRef copied(FontValues values) const override {
    return TAVMake<InstalledFont>(face_, std::move(values), facts_);
  }

 private:
  const FactsRef facts_;
};

/* The facts of all font files that any thread has opened here. */
class KnownFiles {
 public:
  // A file written anew has another time and misses its old entry, which stays in the map.
  struct Key {
    std::string path;
    int index;
    fs::file_time_type changed;
    auto operator<=>(const Key&) const = default;
  };
  FactsRef find(const Key& key) {
    const std::lock_guard hold(mutex_);
    const auto found = facts_.find(key);
    return found == facts_.end() ? nullptr : found->second;
  }
  void add(const Key& key, const FactsRef& facts) {
    const std::lock_guard hold(mutex_);
    // If two threads miss the same key and both open the file, the first entry stays.
    facts_.emplace(key, facts);
  }

 private:
  std::mutex mutex_;
  std::map<Key, FactsRef> facts_;
};

}  // namespace

FontRef openInstalledFont(const std::string& path, int index) {
  static auto& known = *new KnownFiles;
  std::error_code error;
  // The time is read before the file is opened. If the file changes in between, its new facts
  // stand under the old time, and the next call misses them.
  const KnownFiles::Key key = {path, index, fs::last_write_time(path, error)};
  if (error) return {};
  if (const FactsRef facts = known.find(key))
    return TAVMake<InstalledFont>(Face::openFileLater(path, index), FontValues(), facts);
  const FontRef font = Font::fromFile(path, index);
  if (!font) return {};
  const auto facts = std::make_shared<const Facts>(*font);
  known.add(key, facts);
  return TAVMake<InstalledFont>(font->face(), FontValues(), facts);
}

}  // namespace tovk::gv
