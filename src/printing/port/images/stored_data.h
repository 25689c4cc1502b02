/* Image data that the printer can decode itself, so that they travel as the document stores them. */
#pragma once

#include <optional>

#include "platform/graphics/image.h"
#include "printing/job/controller.h"
#include "printing/port/data_writers.h"

namespace tovk {

struct StoredData {
  PSFilterChain chain;
  IOStm data;          /* encoded for the chain's own filters */
  String externalPath; /* instead: of the file that the printer is to open */
};

/* Empty unless the image is that of a stream which is compressed in a way that the printer's level knows. */
std::optional<StoredData> storedDataOf(PrintJob& job, const graphics::Image& image);

/* How the samples of an image are compressed again when they go as they are: JBIG2 data become fax data. */
PSFilterChain chainForSamples(const PrintJob& job, const graphics::Image& image);

}  // namespace tovk
