/* Drawing a page of a file whose bytes come only when they are asked for. */
#include <functional>

#include "drawn_page.h"
#include "support/files/error_codes.h"

namespace tovk {
namespace {

// Draws a page of a PDF held in memory, whose bytes reach the library only after it has asked for
// them. The file procedures queue the ranges that mreadRequest is given, and deliverRequestedBytes
// pushes them, called either by yield while a read waits or by a test between two drawings. The
// procedures are lambdas without captures, so what they share with the tests is static, and SetUp
// has to reset it before it opens the file.
class ArrivingFile : public testing::Test {
 protected:
  static inline std::string bytes;
  static inline uint32_t mode;
  static inline BXErrorCode requestError;
  static inline Vector<BXFileRange>* requests;
  static inline BXFile file;
  static inline std::function<void()> handleEvents; /* of a viewer, while a read waits */

  void SetUp() override {
    // The spaces make the content stream longer than 600000 bytes. The image's million samples are
    // an object of their own, so the path can show before the image does.
    const std::string padding(300000, ' ');
    bytes = makePDF(
        {{1, "<</Type/Catalog/Pages 2 0 R>>"},
         {2, "<</Type/Pages/Count 1/Kids[3 0 R]>>"},
         {3,
          "<</Type/Page/Parent 2 0 R/MediaBox[0 0 20 20]/Contents 4 0 R"
          "/Resources<</XObject<</I 5 0 R>>>>>>"},
         {4, streamOf("", padding + fillLeft + "10 0 0 20 10 0 cm /I Do" + padding)},
         {5, streamOf("/Subtype/Image/Width 1000/Height 1000/ColorSpace/DeviceGray/BitsPerComponent 8",
                      std::string(1000000, 'd'))}});
    mode = 0;
    requestError = 0;
    requests = &pending_;
    // The address of the string serves as the path name, and open hands it on as the file handle,
    // so nothing is read from a disk.
    ASSERT_EQ(BXFileSysOpenFile(&fileSys_, reinterpret_cast<BXPathName>(&bytes), kBXFileRead, &file), 0u);
    doc_ = PDDocOpenFromBXFile(file, nullptr, false);
    page_.Acquire(doc_, 0);
  }
  void TearDown() override {
    // The page goes before its document, and the document before the file it reads from.
    page_.Release();
    PDDocClose(doc_);
    BXFileClose(file);
  }

  /* The grays of the left half, a path, and of the right half, an image. */
  std::vector<int> drawHalves(uint32_t flags = 0) {
    Picture picture{20};
    PDPixelBuffer buffer = picture.buffer();
    const BXFixedMatrix matrix = picture.matrix();
    PDPageDrawContentsToWindowEx(page_, &buffer, nullptr, false, &matrix, flags, nullptr, nullptr, nullptr);
    return {picture.at(5, 10), picture.at(15, 10)};
  }
  int drawLeftHalf() { return drawHalves()[0]; }
  static void deliverRequestedBytes() {
    // The list is emptied before the first push, so a request made during a push lands in the new
    // list and does not disturb this loop.
    for (const BXFileRange& range : std::exchange(*requests, {}))
      BXFilePushData(file, bytes.data() + range.offset, range.offset, range.length);
  }

 private:
  static BXFileSysRec makeFileSys() {
    BXFileSysRec procs = {.size = sizeof procs};
    procs.open = [](BXPathName path, uint16_t, BXMDFile* handle) -> BXErrorCode {
      *handle = reinterpret_cast<BXMDFile>(path);
      return 0;
    };
    procs.close = [](BXMDFile) -> BXErrorCode { return 0; };
    procs.setPos = [](BXMDFile, int32_t) -> BXErrorCode { return 0; };
    procs.getEOF = [](BXMDFile, int32_t* end) -> BXErrorCode {
      *end = static_cast<int32_t>(bytes.size());
      return 0;
    };
    procs.copyPathName = [](BXPathName path) { return path; };
    procs.disposePathName = [](BXPathName) {};
    procs.getFileFlags = [](BXMDFile) -> uint32_t { return kBXFileTakesRequests | kBXFilePushed; };
    procs.getStatus = [](BXMDFile) -> uint32_t { return 0; };
    // Changes the bits in the mask and returns the mode as it was, so a caller can put it back:
    // mode 1 with value 2 and mask 2 becomes 3 and returns 1.
    procs.setMode = [](BXMDFile, uint32_t value, uint32_t mask) {
      return std::exchange(mode, (mode & ~mask) | (value & mask));
    };
    // A failing request queues nothing, so no later delivery can make up for it.
    procs.mreadRequest = [](BXMDFile, BXFile, const BXFileRange* ranges, int32_t count) {
      if (!requestError) requests->insert(requests->end(), ranges, ranges + count);
      return requestError;
    };
    procs.yield = [](BXMDFile) {
      deliverRequestedBytes();
      // The handler is taken out while it runs. A drawing inside it may wait and yield too, and
      // would otherwise enter the handler again without end.
      const std::function<void()> handle = std::exchange(handleEvents, nullptr);
      if (handle) handle();
      handleEvents = handle;
    };
    return procs;
  }

  BXFileSysRec fileSys_ = makeFileSys();
  Vector<BXFileRange> pending_;
  PDDoc doc_ = nullptr;
  AcquiredPDPage page_;
};

TEST_F(ArrivingFile, DrawingWaitsForItsBytes) {
  // The file starts out not waiting, yet a drawing without flags must get its bytes and then leave
  // this mode as it found it.
  mode = kBXFileNoWait;
  EXPECT_EQ(drawLeftHalf(), 0);
  EXPECT_EQ(mode, kBXFileNoWait);
}

TEST_F(ArrivingFile, DrawingWithoutWaitingShowsMoreAsTheBytesArrive) {
  std::vector<std::vector<int>> stages;
  // A stage is recorded only when the grays change. The limit on rounds ends the test if the third
  // stage does not come.
  for (int round = 0; round < 1000 && stages.size() < 3; ++round) {
    const std::vector<int> halves = drawHalves(kPDDrawWithoutWaiting);
    if (stages.empty() || stages.back() != halves) stages.push_back(halves);
    deliverRequestedBytes();
  }
  EXPECT_EQ(stages, (std::vector<std::vector<int>>{{200, 200}, {0, 200}, {0, 'd'}}));
}

TEST_F(ArrivingFile, ThePageCanBeDrawnAgainWhileItWaits) {
  const std::vector<int> complete = {0, 'd'};
  int drawings = 0;
  handleEvents = [&] {
    std::vector<int> halves;
    const BXErrorCode error = attempt([&] { halves = drawHalves(); });
    // If the inner drawing raises an error, halves stays empty and counts as no drawing.
    drawings += halves == complete;
    EXPECT_TRUE(halves == complete || error == err::fileBlocked) << error;
  };
  EXPECT_EQ(drawHalves(), complete);
  // The handler refers to local variables of this test, and the static member would outlive them.
  handleEvents = nullptr;
  EXPECT_GT(drawings, 0);
  EXPECT_EQ(drawHalves(), complete);
}

TEST_F(ArrivingFile, APageThatCouldNotBeReadIsNotDamaged) {
  requestError = err::fileIO;
  EXPECT_RAISE(err::fileIO, drawLeftHalf());
  // The same open document is drawn again, so the failed read must not have been remembered as
  // damage to the page.
  requestError = 0;
  EXPECT_EQ(drawLeftHalf(), 0);
}

}  // namespace
}  // namespace tovk
