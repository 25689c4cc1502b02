/* The data of an image as it is stored, for an output device that can decode it itself. */
#include "graphics/images/producer.h"
#include "objects/streams/stream.h"
#include "objects/type_tests.h"
#include "optional_content/values.h"

namespace tovk {
namespace {

/* The id for CTAVError::core that means "the stream could not be opened". */
constexpr int32_t streamUnavailable = 3;

CTAVError errorOf(BXErrorCode code) {
  return code ? CTAVError("The image data cannot be read.", "PDF", static_cast<int32_t>(code)) : CTAVError();
}

class CompressedDataStream final : public TAVSimpleStream {
 public:
  explicit CompressedDataStream(KelObj image) {
    ignoreErrors([&] { stream_ = KelStreamGetDataStm(image, KelStmModeDecrypted); });
  }

  CTAVError Read(size_t& read, void* buffer, size_t size) override {
    if (!stream_) return CTAVError::core(streamUnavailable);
    return errorOf(attempt([&] { read = stream_->Read(buffer, size); }));
  }

 private:
  IOStm stream_;
};

TAVRef<VYSDict> boundsOf(const ImageGeometry& geometry) {
  const auto bounds = TAVMake<VYSDict>();
  bounds->Put("xMin", NewVYSNumber(0));
  bounds->Put("yMin", NewVYSNumber(0));
  bounds->Put("xMax", NewVYSNumber(geometry.width));
  bounds->Put("yMax", NewVYSNumber(geometry.height));
  return bounds;
}

/* Converts a PDF value or array to a VYSArray, the array type of the platform layers. A null element
 * becomes an empty dictionary, so that later DecodeParms entries stay aligned with their filters. */
TAVRef<VYSArray> listOf(KelObj value) {
  const auto list = TAVMake<VYSArray>();
  auto append = [&](KelObj element) {
    const CVYSObject converted = KelObjToVYS(element);
    list->items.push_back(converted ? converted : CVYSObject(TAVMake<VYSDict>()));
  };
  for (const KelObj element : elementsOf(value)) append(element);
  if (!isArray(value) && !isNull(value)) append(value);
  return list;
}

}  // namespace

CTAVError KelImageProducer::GetExistingCompressionParams(TAVRef<VYSDict>& params) {
  params = {};
  return errorOf(attempt([&] {
    const bool external = !isNull(entryOf(layout.object, atoms::F));
    const auto filters = listOf(entryOf(layout.object, external ? atoms::FFilter : atoms::Filter));
    const auto parameters =
        listOf(entryOf(layout.object, external ? atoms::FDecodeParms : atoms::DecodeParms));
    while (parameters->items.size() < filters->items.size()) parameters->items.push_back(TAVMake<VYSDict>());
    const auto made = TAVMake<VYSDict>();
    made->Put("Bounds", boundsOf(layout.geometry));
    made->Put("Filter", filters);
    made->Put("DecodeParms", parameters);
    params = made;
  }));
}

CTAVError KelImageProducer::GetExistingCompressionStream(TAVRef<TAVSimpleStream>& stream) {
  stream = {};
  return errorOf(attempt([&] { stream = TAVMake<CompressedDataStream>(layout.object); }));
}

}  // namespace tovk
