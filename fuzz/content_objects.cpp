/* Content streams: taken apart, asked for their boxes, copied into another document, and written. What was
 * written must parse again. The read-only walk goes over them too. */
#include "../tests/document/pdf.h"
#include "content/elements/content.h"
#include "decode.h"
#include "tovk/pd/enumeration.h"

using namespace tovk;

namespace {

/* The data is the content of the page, and also that of its form and of its Type 3 glyph. */
std::map<int, std::string> objectsFor(const std::string& data) {
  // The keys are object numbers: the target below fetches 3 as the page and 4 as the form. Object
  // 4 is also drawn on by the soft mask, so content that names X or the mask can lead back to
  // itself.
  return {
      {1, "<</Type/Catalog/Pages 2 0 R>>"},
      {2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"},
      {3,
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</XObject<</X 4 0 R/I 5 0 R>>"
       "/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>/T<</Subtype/Type3/CharProcs<</a 4 0 R>>>>"
       "/V<</Subtype/Type0/Encoding/Identity-V>>>>/Pattern<</P<</PatternType 1/PaintType 2>>>>"
       "/ColorSpace<</N[/DeviceN[/A/B]/DeviceGray null]/U[/Pattern/DeviceRGB]>>/Properties<</L<</A 1>>>>"
       "/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 1 0]>>>>"
       "/ExtGState<</A<</ca 0.5/LW 2>>/B<</OP true/TR/Identity>>/M<</SMask<</G 4 0 R>>>>>>>>>>"},
      {4, streamOf("/Subtype/Form/BBox[0 0 9 9]", data)},
      {5, streamOf("/Subtype/Image/Width 1/Height 1/ImageMask true", "a")}};
}

// The document given is where the content is written, and need not be the one it came from.
void exercise(const ContentRef& content, KelDoc doc) {
  PDEContentGetBBox(content.get());
  PDEContentGetResources(content.get(), kPDEGetColorSpaces, nullptr);
  KelObj stream, resources;
  PDEContentToKelObj(content.get(), 0, nullptr, 0, doc, nullptr, &stream, &resources);
  // The new content is released at once; only whether it could be read matters.
  const BXErrorCode error =
      attempt([&] { ContentRef::adopt(PDEContentCreateFromKelObj(&stream, &resources)); });
  // Content that grew too complex is excused. Any other error means the library cannot read its
  // own output, and ends the run.
  if (error && error != err::tooComplex) std::abort();
}

// Pulls one element at a time instead of building the whole content first; a null element ends the
// loop. Each element is released before the next is fetched.
void readOneByOne(KelObj page) {
  const PDEReader reader = PDEReaderCreateFromKelObj(page, kelNullObj);
  const auto close = onExit([&] { PDEReaderClose(reader); });
  while (const ElementRef element = ElementRef::adopt(PDEReaderGetNextElem(reader)))
    if (element->type == kPDEPath) PDEElementIsAtPoint(element.get(), fixedOne, fixedOne);
}

BXBool readText(PDText text, void*) {
  PDTextStateRecord state;
  PDTextGetState(text, &state, sizeof state);
  return PDTextEnum(
      text, [](PDFont, const char*, int32_t, BXFixed, void*) -> BXBool { return true; }, nullptr);
}

BXBool readPath(PDPath path, void*) {
  PDGraphicStateRecord state;
  // No callbacks are set, so the path is walked without anyone listening.
  const PathEnumMonitor segments = {};
  PDGraphicGetState(path, &state, sizeof state);
  PDPathEnum(path, &segments, nullptr);
  return true;
}

BXBool readInlineImage(PDInlineImage image, void*) {
  PDImageAttrRecord attrs;
  uint8_t bytes[1024];
  PDInlineImageGetAttrs(image, &attrs, sizeof attrs);
  PDInlineImageGetData(image, bytes, sizeof bytes);
  // Only an indexed image has a look-up table. It overwrites the image data in the same buffer,
  // which is no longer needed.
  if (attrs.isIndexed) PDInlineImageColorSpaceGetIndexLookup(image, bytes, sizeof bytes);
  return true;
}

void enumerate(PDDoc doc) {
  // The monitor starts with its own size, followed by the callbacks for text, paths and inline
  // images.
  const ContentEnumMonitor monitor = {sizeof monitor, readText, readPath, readInlineImage};
  PDPageEnumContents(AcquiredPDPage(doc, 0), &monitor, nullptr);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  startLibrary();
  BXExceptionFrameGuard guard;
  // The length decides, so that no byte of the content is spent on it: 8 bytes run without repair,
  // 9 with it.
  const uint16_t repair = size % 4 != 0;
  PDEPrefSet(BXAtomFromString("RepairContent"), &repair);
  const PDDoc target = PDDocCreate();
  ignoreErrors([&] {
    TestDoc source(objectsFor(std::string(data, data + size)));
    const KelDoc kel = PDDocGetKelDoc(source);
    const KelObj page = KelDocGetObjByID(kel, 3), form = KelDocGetObjByID(kel, 4);
    const KelObj resources = KelDictGet(page, atoms::Resources);
    ignoreErrors([&] { readOneByOne(page); });
    ignoreErrors([&] { enumerate(source); });
    // Made while the source is open but used only after it is closed: the page content has to
    // outlive its document.
    const ContentRef ofPage = ContentRef::adopt(PDEContentCreateFromKelObj(&page, nullptr));
    // The form borrows the page's resources and is written back into its own document, so this
    // must come before the close.
    exercise(ContentRef::adopt(PDEContentCreateFromKelObj(&form, &resources)), kel);
    source.close();
    exercise(ofPage, PDDocGetKelDoc(target));
  });
  // Outside the ignored block, so target is closed after an error too, and only when ofPage has
  // been released.
  PDDocClose(target);
  return 0;
}
