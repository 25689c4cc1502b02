/* Transparency flattening. A page with transparency or simulated overprint is recorded first; the
 * flattener then sends opaque objects unchanged and rasterizes the rest. */
#include <algorithm>
#include <charconv>
#include <cmath>

#include "document/preferences.h"
#include "frame/bindings/qel_records.h"
#include "graphics/color/color_settings.h"
#include "graphics/color/monitor.h"
#include "graphics/interpreter/compiler/parser.h"
#include "graphics/resources/shown_resources.h"
#include "objects/type_tests.h"
#include "printing/error_codes.h"
#include "printing/job/marks.h"
#include "printing/pages/page.h"
#include "printing/port/color/device_space.h"
#include "printing/port/color/halftones.h"
#include "printing/port/print_port.h"
#include "printing/port/trapping.h"
#include "support/strings.h"
#include "tovk/pd/pages.h"
#include "tovk/pd/preferences.h"

namespace tovk {
namespace {

using Space = graphics::ColorSpace;

constexpr int32_t cmykComponents = 4;

/* Returns the page dictionary followed by its annotation appearances. */
Vector<KelObj> resourceOwners(PDPage page, std::span<const KelObj> appearances) {
  Vector<KelObj> owners{PDPageGetKelObj(page)};
  owners.insert(owners.end(), appearances.begin(), appearances.end());
  return owners;
}

SpotColorSpaceList spotsOf(const Vector<KelObj>& owners) {
  SpotColorSpaceList all;
  for (const KelObj owner : owners)
    for (const CQELColorSpace& ink : PDPageCollectSpotColorSpaces(owner, kPDWalkForPrinting))
      if (!IsProcessColorantName(colorantAtom(ink->colorants[0]))) all.push_back(ink);
  return all;
}

/* Whether the flattener keeps this spot color separate instead of converting it to process colors. Without
 * a plate list from the client, this needs LanguageLevel 3, at which the PostScript can ask the printer
 * whether it has the colorant. Below that, spot colors are separated only to mix those that overprint: the
 * port then sends the mixture. */
bool getsOwnPlate(const PrintJob& job, const Space& ink, bool simulatesOverprint) {
  if (job.params.spotToProcess) return false;
  if (job.plates.empty()) return job.params.psLevel >= 3 || simulatesOverprint;
  const PrintPlateRec* plate = job.plates.FindPlateForColorSpace(ink);
  return plate && plate->state != kPDPlateToProcess;
}

/* `balance` is the raster/vector balance, from 1 (rasterize most) to 100 (keep the most vectors). */
CQELFlatSettings CQELFlatSettingsFromParams(const FlattenerSettingsRec& preset, double balance) {
  using Settings = graphics::FlatSettings;
  const CQELFlatSettings settings = QELNewFlatSettings();
  require(static_cast<bool>(settings), err::flatteningFailed);
  if (preset.textAsOutlines) settings->options |= Settings::textAsOutlines;
  if (preset.strokesAsOutlines) settings->options |= Settings::strokesAsOutlines;
  if (preset.preserveOverprint) settings->options |= Settings::preserveOverprint;
  settings->resolution = preset.rasterResolution;
  settings->pathResolution = preset.pathResolution;
  settings->maxImageSize = preset.maxImageSize;
  settings->complexRegionMarks = complexityOf(balance);
  settings->clipsPictures = preset.clipComplexRegions;
  return settings;
}

class PrintProgress final : public TAVProgress {
 public:
  explicit PrintProgress(PrintJob& job) : job_(job) {}

  bool Update(float fraction, uintptr_t first, uintptr_t second) override {
    const PrintClientRec& client = job_.client;
    if (!job_.askCancel() && client.progressProc &&
        client.progressProc(-1, -1, fraction, first, second, client.progressData))
      job_.cancelled = 1;
    return !job_.cancelled;
  }

 private:
  PrintJob& job_;
};

class PageFlattener {
 public:
  PageFlattener(PrintJob& job, PageToPrint page, const Flattening& reason, SpotColorSpaceList spots)
      : job_(job), port_(*job.port), page_(std::move(page)), reason_(reason), events_(port_) {
    page_.simulatesOverprint = reason.overprint;
    page_.outputIntent = blendingSpace();
    /* An RGB device has no inks of its own. It would mix a spot color from its alternate space, and not as
     * the images do. */
    if (page_.outputIntent->family != Space::rgb)
      std::copy_if(spots.begin(), spots.end(), std::back_inserter(spots_),
                   [&](const CQELColorSpace& ink) { return getsOwnPlate(job, *ink, reason.overprint); });
  }

  void run() {
    const bool suppressed = PDPrefGetSuppressICCSpaces(cmykComponents);
    auto leave = onExit([&] {
      PDPrefSetSuppressICCSpaces(cmykComponents, suppressed);
      port_.flattening = false;
      port_.flattenerSpace = {};
      port_.mixedInks.clear();
    });
    if (!reason_.transparency && reason_.overprint) PDPrefSetSuppressICCSpaces(cmykComponents, true);
    if (reason_.overprint) job_.flattener.preserveOverprint = false;
    port_.flattening = true;
    port_.flattenerSpace = page_.outputIntent;

    area_ = markedArea(page_);
    if (area_.empty()) return;
    const double surface = area_.width() * area_.height();
    const int columns = tilesAlong(area_.width(), surface), rows = tilesAlong(area_.height(), surface);
    if (columns * rows > 1 || job_.flattener.tilingMode == kPDFlattenInOwnTiles)
      return flattenTiles(QELNewFlatteningPortManager(settings(), page_.outputIntent, area_, columns, rows));
    writeSettingsComment();
    flatten(QELNewFlatPort(settings(), page_.outputIntent, area_));
  }

 private:
  /* Returns the space in which transparency is blended. The first choice is the output intent. The second
   * is RGB, for an RGB device and a page without simulated overprint or plates. The last is the working
   * CMYK space. */
  CQELColorSpace blendingSpace() const {
    if (page_.outputIntent && page_.outputIntent->family <= Space::cmyk) return page_.outputIntent;
    const bool hasInks = reason_.overprint || !job_.plates.empty();
    if (!hasInks && port_.conversionSpace()->family == Space::rgb) return newStandardSpace(Space::rgb);
    return PDAcquireColorSettings()->GetWorkingSpace(workingCMYK);
  }

  /* Returns the number of tiles along a side of a page with an area of `surface` square points. Each tile
   * takes another run of the page, so tiles are larger than wanted where there would be too many. */
  int tilesAlong(double length, double surface) const {
    constexpr double mostTiles = 4096, mostAlong = 1000;
    const FlattenerSettingsRec& preset = job_.flattener;
    if (preset.tilingMode != kPDFlattenInTiles || preset.tileSize == 0) return 1;
    const double tileSize = std::max<double>(preset.tileSize, std::sqrt(surface / mostTiles));
    return static_cast<int>(std::clamp(length / tileSize, 1.0, mostAlong));
  }

  CQELFlatSettings settings() {
    const CQELFlatSettings settings = CQELFlatSettingsFromParams(job_.flattener, job_.params.flattenerLevel);
    if (reason_.allPictures) settings->options |= graphics::FlatSettings::allPictures;
    if (job_.wantsTrappingHints()) settings->events = &events_;
    return settings;
  }

  void writeSettingsComment() {
    const FlattenerSettingsRec& preset = job_.flattener;
    const auto decimal = [](float value) {
      char digits[64];
      return String(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 2).ptr);
    };
    job_.out.print("%%ZMOFlattenerSettings: Flattener used: %s, Level: %d ex: %s in: %s %s %s %s %s\n",
                   reason_.overprint ? "OPP" : "Transparency:", job_.params.flattenerLevel,
                   decimal(preset.rasterResolution), decimal(preset.gradientResolution),
                   preset.textAsOutlines ? "TX" : "tx", preset.strokesAsOutlines ? "ST" : "st",
                   preset.clipComplexRegions ? "CC" : "cc", preset.preserveOverprint ? "PO" : "po");
  }

  void flatten(const CQELFlatteningPort& recording) {
    require(static_cast<bool>(recording), err::flatteningFailed);
    for (const CQELColorSpace& ink : spots_) recording->DefineSpotColorPlate(ink);
    /* The page's own group matters only if its marks replace each other. */
    const bool knockout = reason_.transparency && IPParserGroupIsKnockout(*page_.content->parser);
    if (knockout) recording->StartTransparencyGroup(area_, page_.outputIntent, true, true);
    PrintPageIntoPort(page_, recording);
    if (knockout) recording->EndTransparencyGroup();
    const bool shown = recording->ShowPageB(port_, TAVMake<PrintProgress>(job_).get());
    require(!job_.cancelled, err::userCanceled);
    port_.raisePendingError();
    require(shown, err::flatteningFailed);
    if (recording->HasError()) job_.pageFailure = err::drawingFailed;
  }

  void flattenTiles(const CQELFlatteningPortManager& tiles) {
    require(static_cast<bool>(tiles), err::flatteningFailed);
    int count = 0;
    job_.out.print("%%%%Tile 0 Begin\n");
    do {
      job_.out.print("%%%%Tile %d \n", ++count);
      flatten(tiles->GetFlatteningPortForCurrentTile());
    } while (tiles->NextTile());
    job_.out.print("%%%%Tile %d End\n", count);
  }

  PrintJob& job_;
  PDPSPrintPortImpl& port_;
  PageToPrint page_;
  const Flattening reason_;
  graphics::Rect area_; /* what is printed, in points */
  SpotColorSpaceList spots_;
  CQNBFlattenerEvents events_;
};

/* Whether the whole page must be rasterized: at LanguageLevel 1, if it has a pattern or a masked image.
 * That level has no patterns, and allows too few path segments to clip an image to its mask. */
bool needsPicturesOnly(const PrintJob& job) {
  const auto resources = job.resources.ofPage(PDPageGetNumber(job.page));
  return job.params.psLevel == 1 && std::any_of(resources.begin(), resources.end(), [](const CPDRes* node) {
           return node->kind == ResKind::pattern ||
                  (node->kind == ResKind::image && !isNull(entryOf(node->object, atoms::Mask)));
         });
}

}  // namespace

std::optional<size_t> complexityOf(double balance) {
  const double part = balance * 0.01;
  if (part >= 0.999) return std::nullopt;
  return static_cast<size_t>(part < 0.5    ? part * 500
                             : part < 0.75 ? (part - 0.5) * 1000 + 250
                                           : (part - 0.75) * 2000 + 500);
}

Flattening flatteningOf(PDPage page, std::span<const KelObj> appearances, const PrintParamsRec& params) {
  const Vector<KelObj> owners = resourceOwners(page, appearances);
  auto any = [&](bool (*test)(KelObj, uint32_t)) {
    return std::any_of(owners.begin(), owners.end(),
                       [&](KelObj owner) { return test(owner, kPDWalkForPrinting); });
  };
  Flattening result;
  result.transparency = any(PDPageObjHasTransparency);
  result.overprint = params.simulateOverprint && any(PDPageObjHasOverprint) &&
                     (params.flattenOption != kPDFlattenOverprintOfSpotsOnly || !spotsOf(owners).empty());
  return result;
}

void PrintPageWithFlattener(PrintJob& job) {
  PDPSPrintPortImpl& port = *job.port;
  const PageToPrint page = pageToPrint(job, job.page, job.content);
  const Vector<KelObj> appearances = printedAppearances(page);
  Flattening reason = flatteningOf(job.page, appearances, job.params);
  reason.allPictures = needsPicturesOnly(job);

  port.writePage([&] {
    WritePlateHalftones(port);
    if (reason.isNeeded())
      PageFlattener(job, page, reason, spotsOf(resourceOwners(job.page, appearances))).run();
    else
      PrintPageIntoPort(page, job.port);
    if (job.params.printerMarks)
      PrintMarksDraw(port, printedArea(job.page, job.params), job.page, job.client);
  });
}

}  // namespace tovk
