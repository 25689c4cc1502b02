/* The text by which an ICC profile is shown to users. */
#pragma once

namespace tovk::color {

/* Sets the description of the profile behind a cmsHPROFILE. */
void writeDescription(void* handle, const char* description);

}  // namespace tovk::color
