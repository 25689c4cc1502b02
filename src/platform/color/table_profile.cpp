/*
 * Builds a profile around lookup tables that lcms fills by calling a sampler for each grid node.
 * The samplers translate between 16-bit samples and the doubles of the caller's callback, which
 * reaches them as the `user` pointer. All sampling happens before `makeTableProfile` returns, so
 * the callbacks need not outlive the call.
 */
#include "platform/color/table_profile.h"

#include <lcms2.h>

#include <algorithm>

#include "platform/color/description.h"

namespace tovk::color {
namespace {

cmsInt32Number sampleToLab(const cmsUInt16Number in[], cmsUInt16Number out[], void* user) {
  double parts[4];
  for (int i = 0; i < 4; ++i) parts[i] = in[i] / 65535.0;
  const Lab lab = (*static_cast<const ToLab*>(user))(parts);
  // The 16-bit encoding of Lab holds only these ranges.
  const cmsCIELab color{std::clamp(lab.L, 0.0, 100.0), std::clamp(lab.a, -128.0, 127.0),
                        std::clamp(lab.b, -128.0, 127.0)};
  cmsFloat2LabEncoded(out, &color);
  return 1;
}

cmsInt32Number sampleFromLab(const cmsUInt16Number in[], cmsUInt16Number out[], void* user) {
  cmsCIELab color;
  cmsLabEncoded2Float(&color, in);
  // Starts at zero, so a callback that returns without writing leaves the node without ink. The
  // press profile skips nodes this way.
  double parts[4] = {};
  (*static_cast<const FromLab*>(user))({color.L, color.a, color.b}, parts);
  // Adding 0.5 rounds to nearest: 0.5 becomes 32768, and 1.0 gives 65535.5, which is cut to 65535
  // and does not overflow.
  for (int i = 0; i < 4; ++i)
    out[i] = static_cast<cmsUInt16Number>(std::clamp(parts[i], 0.0, 1.0) * 65535 + 0.5);
  return 1;
}

bool writeTable(cmsHPROFILE profile, cmsTagSignature tag, int grid, int inputs, int outputs,
                cmsSAMPLER16 sample, const void* procedure) {
  cmsPipeline* pipeline = cmsPipelineAlloc(nullptr, inputs, outputs);
  cmsStage* table = cmsStageAllocCLut16bit(nullptr, grid, inputs, outputs, nullptr);
  bool done = pipeline && table && cmsStageSampleCLut16bit(table, sample, const_cast<void*>(procedure), 0);
  /* The ICC format requires curves before and after a table. */
  done = done &&
         cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocToneCurves(nullptr, inputs, nullptr)) &&
         cmsPipelineInsertStage(pipeline, cmsAT_END, table) &&
         cmsPipelineInsertStage(pipeline, cmsAT_END, cmsStageAllocToneCurves(nullptr, outputs, nullptr)) &&
         cmsWriteTag(profile, tag, pipeline);
  // The profile keeps its own copy of the pipeline, and stages that were inserted are freed with
  // it.
  if (pipeline) cmsPipelineFree(pipeline);
  return done;
}

}  // namespace

ProfileRef makeTableProfile(Space space, const char* description, const ToLab& toLab,
                            const FromLab& fromLab) {
  cmsHPROFILE handle = cmsCreateProfilePlaceholder(nullptr);
  if (!handle) return {};
  // Wrapped at once, so that the handle is closed if a table fails below.
  const ProfileRef profile = TAVMake<Profile>(handle, space);
  cmsSetProfileVersion(handle, 4.3);
  cmsSetDeviceClass(handle, fromLab ? cmsSigOutputClass : cmsSigInputClass);
  cmsSetColorSpace(handle, space == Space::cmyk ? cmsSigCmykData : cmsSigRgbData);
  cmsSetPCS(handle, cmsSigLabData);
  writeDescription(handle, description);
  cmsWriteTag(handle, cmsSigMediaWhitePointTag, cmsD50_XYZ());
  const int n = channels(space);
  // The grid is coarser for four inks because nodes multiply with each input: 9^4 is 6561 nodes,
  // 33^3 is 35937.
  const bool done = writeTable(handle, cmsSigAToB0Tag, n == 4 ? 9 : 33, n, 3, sampleToLab, &toLab) &&
                    (!fromLab || writeTable(handle, cmsSigBToA0Tag, 17, 3, n, sampleFromLab, &fromLab));
  return done ? profile : ProfileRef{};
}

}  // namespace tovk::color
