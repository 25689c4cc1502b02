/* The functions of libcups. That library depends on some thirty other shared objects, so it is loaded at
 * first use: a program that never prints runs without it. Once in use, libcups makes the whole process
 * ignore SIGPIPE. */
#pragma once

#include <cups/cups.h>
#include <cups/ppd.h>
#include <cups/raster.h>

#include <cmath>

namespace tovk::printer {

/* clang-format off */
#define TOVK_CUPS_FUNCTIONS(F) \
  F(cupsAddOption) F(cupsCancelDestJob) F(cupsCheckDestSupported) F(cupsConnectDest) F(cupsCopyDestInfo) \
  F(cupsCreateDestJob) F(cupsFindDestDefault) F(cupsFindDestSupported) F(cupsFreeDestInfo) \
  F(cupsFreeDests) F(cupsFreeOptions) F(cupsGetDestMediaBySize) F(cupsGetDestMediaCount) \
  F(cupsGetDestWithURI) F(cupsGetNamedDest) F(cupsGetOption) F(cupsRasterClose) F(cupsRasterInitPWGHeader) \
  F(cupsRasterOpenIO) F(cupsRasterWriteHeader2) F(cupsRasterWritePixels) F(cupsSetPasswordCB2) \
  F(cupsStartDestDocument) F(cupsWriteRequestData) F(httpClose) F(ippContainsString) F(ippGetCount) \
  F(ippGetResolution) F(cupsDoRequest) F(ippAddString) F(ippDelete) F(ippFindAttribute) F(ippGetString) \
  F(ippNewRequest) F(pwgMediaForLegacy) F(pwgMediaForPPD) F(pwgMediaForPWG) F(pwgMediaForSize) \
  F(cupsGetPPD2) F(httpReconnect2) F(httpSetTimeout) F(httpUpdate) F(httpWait) F(httpWrite2) \
  F(ippGetStatusCode) F(ippNew) F(ippRead) F(ppdClose) F(ppdMarkDefaults) F(ppdOpenFile) F(ppdPageSize)
/* clang-format on */

/* libcups discourages its functions for PPD files, but offers no others. */
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
struct Cups {
#define TOVK_CUPS_MEMBER(name) decltype(&::name) name;
  TOVK_CUPS_FUNCTIONS(TOVK_CUPS_MEMBER)
#undef TOVK_CUPS_MEMBER
};
#pragma GCC diagnostic pop

/* Loads libcups on the first call. Raises err::noPrintingSystem when it is not available. */
const Cups& cups();

/* libcups measures paper in hundredths of a millimeter. */
inline constexpr double cupsUnitsPerPoint = 2540.0 / 72;
inline int cupsUnits(double points) { return static_cast<int>(std::lround(points * cupsUnitsPerPoint)); }

}  // namespace tovk::printer
