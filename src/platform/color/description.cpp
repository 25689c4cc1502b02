/*
 * Writes a US English description tag into a profile through Little CMS, or does nothing if the
 * text cannot be allocated.
 */
#include "platform/color/description.h"

#include <lcms2.h>

namespace tovk::color {

void writeDescription(void* handle, const char* description) {
  cmsMLU* text = cmsMLUalloc(nullptr, 1);
  if (!text) return;
  cmsMLUsetASCII(text, "en", "US", description);
  cmsWriteTag(handle, cmsSigProfileDescriptionTag, text);
  cmsMLUfree(text);
}

}  // namespace tovk::color
