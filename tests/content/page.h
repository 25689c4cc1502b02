/* A document of one page for the tests of page content, and ways to look at what is written. */
#pragma once

#include <gtest/gtest.h>

#include "content/elements/form.h"
#include "content/elements/images/image.h"
#include "content/elements/marked_content.h"
#include "content/elements/path.h"
#include "content/elements/text/text.h"
#include "document/pdf.h"
#include "objects/streams/stream.h"
#include "raises.h"
#include "tovk/pde.h"

namespace tovk {

// Supplies a one-page document with resources of many kinds, and the steps for sending its content
// through the library and back. ContentPage puts the given page and form content into a fixed
// table of objects. parse turns a stream and its resources into elements, and write turns elements
// into a new stream and resources, which Written keeps together for text comparison and lookup by
// name. Coordinates are given as 16.16 fixed point, rounded half away from zero, so fix(1.0 / 3)
// is 21845.
constexpr BXFixed fix(double value) { return static_cast<BXFixed>(value * 65536 + (value < 0 ? -0.5 : 0.5)); }

template <class T>
PDERef<T> own(T* created) {
  // Takes over the reference that a creating call returned, so the caller has nothing to release
  // by hand.
  return PDERef<T>::adopt(created);
}

inline std::string streamObject(const std::string& entries, const std::string& data) {
  // Length counts the data alone, not the newline in front of endstream: the data "ab" gives
  // Length 2. The entries need no space behind them, since the slash of /Length begins a new
  // token.
  return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>stream\n" + data + "\nendstream";
}

inline std::string dataOf(KelObj stream) {
  std::string data;
  const IOStm source = KelStreamGetDataStm(stream, KelStmModeDecoded);
  // The byte stays an int until it is tested, so that 0xFF is kept apart from the negative value
  // that ends the loop.
  for (int byte; (byte = source->GetByte()) >= 0;) data += static_cast<char>(byte);
  return data;
}

/* With every run of white space as one space. */
inline std::string oneLine(const std::string& text) {
  std::istringstream words(text);
  std::string line;
  for (std::string word; words >> word;) line += (line.empty() ? "" : " ") + word;
  return line;
}

// The names in the stream have meaning only with the resources of the same write. Tests that look
// only at resources leave the stream empty and fill in just the second member.
struct Written {
  KelObj stream, resources;
  std::string text() const { return oneLine(dataOf(stream)); }
  KelObj resource(BXAtom category, const char* name) const {
    return KelDictGetKeyString(KelDictGet(resources, category), name);
  }
};

// By default, values equal to the initial graphics state are left out. Pass 0 to have them
// written, as when a test compares exact bytes.
inline Written write(const ContentRef& content, KelDoc doc, uint32_t flags = kPDEContentOmitInitial) {
  Written written;
  PDEContentToKelObj(content.get(), flags, nullptr, 0, doc, nullptr, &written.stream, &written.resources);
  return written;
}

inline ContentRef parse(KelObj contents, KelObj resources) {
  return own(PDEContentCreateFromKelObj(&contents, &resources));
}

/* The page inherits resources of every kind. Its form Fm has the content `form`, and no resources of its own.
 */
class ContentPage {
 public:
  // These are object numbers in the table that the constructor builds, so renumbering an object
  // there means changing it here too.
  enum Object { pageObject = 3, font = 5, form = 6, image = 7, type3 = 8, layer = 11, cidFont = 12 };

  explicit ContentPage(const std::string& content, const std::string& form = "")
      : doc({{1, "<</Type/Catalog/Pages 2 0 R>>"},
             {2,
              "<</Type/Pages/Kids[3 0 R]/Count 1/Resources<<"
              "/Font<</Bare<</Subtype/TrueType/BaseFont/X>>/Few<</Subtype/TrueType/FirstChar 97/LastChar 97"
              "/Widths[500]/FontDescriptor<</MissingWidth 900>>>>"
              "/Flat<</Subtype/TrueType/FirstChar 97/LastChar 97/Widths[500]"
              "/FontDescriptor<</FontBBox[0 0 1 1]>>>>"
              "/F 5 0 R/T3 8 0 R/V 12 0 R>>/XObject<</Fm 6 0 R/Im 7 0 R/Mask 14 0 R>>/Properties<</L "
              "11 0 R>>"
              "/ColorSpace<</Spot[/Separation/Gold/DeviceRGB 10 0 R]/G[/Separation/Gray/DeviceRGB 10 0 "
              "R]/Inks[/DeviceN[/A/B]/DeviceRGB 10 0 R]"
              "/Stencil[/Pattern/DeviceRGB]/Loop 15 0 R>>/Pattern<</P 13 0 R>>"
              "/Shading<</Sh<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 100 0]/Function 10 0 R>>>>"
              "/ExtGState<</Half<</ca 0.5>>/Multiply<</BM/Multiply>>/Thick<</LW 5/D[[2 1]0]/CA 0.5>>"
              "/Undashed<</D[[0 0]0]>>/NoDashArray<</D[5 0]>>"
              "/Wrong<</ca/x>>/Masked<</SMask<</S/Alpha/G 6 0 R>>>>/Sized<</Font[5 0 R 7]>>/Both 5 0 "
              "R>>>>>>"},
             {3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R>>"},
             {4, streamObject("", content)},
             {5, "<</Type/Font/Subtype/Type1/BaseFont/Courier/Name/Old>>"},
             {6, streamObject("/Subtype/Form/BBox[0 0 10 10]/Matrix[2 0 0 2 0 0]", form)},
             {7, streamObject(
                     "/Subtype/Image/Width 2/Height 1/BitsPerComponent 16/ColorSpace/DeviceGray/SMask 14 0 R",
                     "AaBb")},
             {8,
              "<</Type/Font/Subtype/Type3/FontMatrix[0.01 0 0 0.01 0 0]/FontBBox[0 0 50 50]/FirstChar "
              "97/LastChar 97"
              "/Widths[50]/CharProcs<</a 9 0 R>>>>"},
             {9, streamObject("", "50 0 d0 /Spot cs /Half gs 0 0 50 50 re f")},
             {10, "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0.5 0]>>"},
             {11, "<</Type/OCG/Name(layer)>>"},
             {12,
              "<</Type/Font/Subtype/Type0/BaseFont/@Tall/Encoding/Identity-V/DescendantFonts[<</Subtype/"
              "CIDFontType2"
              "/FontDescriptor<</Flags 4>>>>]>>"},
             {13, streamObject("/PatternType 1/PaintType 2/Resources<<>>", "")},
             {14, streamObject("/Subtype/Image/Width 8/Height 1/ImageMask true", "U")},
             {15, "[/Pattern 15 0 R]"}}),
        page(doc, 0) {}

  KelDoc kel() const { return PDDocGetKelDoc(doc); }
  KelObj object(int32_t number) const { return KelDocGetObjByID(kel(), number); }
  // Hands over the page dictionary instead of its content stream, with a null object for the
  // resources, so they have to be found through the page and its parent.
  ContentRef parse() const { return tovk::parse(object(pageObject), kelNullObj); }
  void close() {
    // The page is given up before its document is closed.
    page.Release();
    doc.close();
  }

  // Declared before page, because the constructor acquires the page from it.
  TestDoc doc;
  AcquiredPDPage page;
};

template <class T>
T* elementAt(const ContentRef& content, int32_t index) {
  // The cast is not checked against the element's type, so T must fit what stands at this index.
  // The content keeps its ownership, and the pointer must not be used after the content is gone.
  return &checked(static_cast<T*>(PDEContentGetElem(content.get(), index)));
}

inline std::vector<double> sides(const BXFixedRect& box) {
  // Hundredths are enough for comparing boxes and hide the error of fixed point: 10.004 becomes
  // 10.
  const auto near = [](BXFixed value) { return std::round(BXFixedToDouble(value) * 100) / 100; };
  return {near(box.left), near(box.bottom), near(box.right), near(box.top)};
}

}  // namespace tovk
