/* Image data that the printer can decode itself, and that is therefore passed through still compressed. */
#pragma once

#include <optional>

#include "platform/graphics/image.h"
#include "printing/job/print_job.h"
#include "printing/port/data_writers.h"

namespace tovk {

struct StoredData {
  PSFilterChain chain;
  IOStm data;          /* encoded for the filters in `chain.own` */
  String externalPath; /* file for the printer to open; used if `data` is null */
};

/* Returns the image's stored data, or nullopt unless it comes from a stream whose filters the
 * LanguageLevel supports. */
std::optional<StoredData> storedDataOf(PrintJob& job, const graphics::Image& image);

/* Returns the filters for recompressing an image's decoded samples. JBIG2 images are recompressed with
 * CCITTFax. */
PSFilterChain chainForSamples(const PrintJob& job, const graphics::Image& image);

}  // namespace tovk
