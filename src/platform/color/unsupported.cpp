/*
 * Makes calls to methods that the engine lacks fail in an orderly way. A constant table pairs the
 * name of each such method with the name of its procedure, and UMVRegisterUnsupported walks the
 * table once and registers every entry with the same procedure, fail. That procedure has no side
 * effects and keeps no state, so the only lasting result is what TAVRegisterProcAddress records.
 */
#include "platform/color/unsupported.h"

#include "platform/color/engine.h"

namespace tovk {
namespace {

/* The procedure names of these methods end in "Proc2" or in "Proc". */
#define PROC2(method) TAVMethod{#method, "UMV_" #method "Proc2"}
// The # operator turns the argument into a string and adjacent literals are joined, so
// PROC(ApplicationCount) yields the pair "ApplicationCount" and "UMV_ApplicationCountProc", while
// PROC2(Terminate) yields "Terminate" and "UMV_TerminateProc2". Writing the name once keeps the
// two strings in step. An operand of # is not macro-expanded, so a macro that shares a method's
// name cannot alter the strings.
#define PROC(method) TAVMethod{#method, "UMV_" #method "Proc"}
// The macro chosen for an entry is part of its data: moving a name from PROC to PROC2 changes the
// procedure name under which it is registered. A method that the engine comes to implement has to
// leave this table, or the failing procedure is registered for it as well. The array takes its
// size from the list, so adding or removing an entry needs no other change.
constexpr TAVMethod unsupportedMethods[] = {PROC2(DefaultCallbacks),
                                            PROC2(Initialize),
                                            PROC2(Terminate),
                                            PROC2(PurgeCaches),
                                            PROC2(BuildDatabase),
                                            PROC2(OutputToInputCode),
                                            PROC2(QueryProfile),
                                            PROC2(MakeRAMProfile),
                                            PROC2(ProfileInputCapable),
                                            PROC2(ProfileIntent),
                                            PROC2(SetProfileIntent),
                                            PROC2(ProfilesEqual),
                                            PROC2(ProfileFileName),
                                            PROC2(ProfileCopyright),
                                            PROC2(ProfileHeader),
                                            PROC2(ProfileTagInfo),
                                            PROC2(ProfileCopyData),
                                            PROC2(SetProfileTag),
                                            PROC2(MakeGamutTest),
                                            PROC2(LoadTransform),
                                            PROC2(UnloadTransform),
                                            PROC2(TransformColorSpaces),
                                            PROC2(TransformComponents),
                                            PROC2(ConcatTransforms),
                                            PROC2(MergeTransforms),
                                            PROC2(OptimizeTransform),
                                            PROC2(MakeCompressXYZ),
                                            PROC2(MakeExtractChannel),
                                            PROC2(MakeSubsetChannels),
                                            PROC2(MakeSpotMixerXYZ),
                                            PROC2(MakeAlphaMixerXYZ),
                                            PROC2(MakeCheckerMixerXYZ),
                                            PROC2(MakeNOPTransform),
                                            PROC2(MakeTableTransform),
                                            PROC2(ExtractCalRGB),
                                            PROC2(MakeSimpleRGB),
                                            PROC2(ExtractSimpleRGB),
                                            PROC2(ExtractCalGray),
                                            PROC2(MakeCalBlack),
                                            PROC2(ExtractCalBlack),
                                            PROC2(ExtractCalLab),
                                            PROC2(MakeCalCMYK),
                                            PROC2(MakeCallbackCMYK),
                                            PROC2(MakeCalCSA),
                                            PROC2(ExtractCRD),
                                            PROC2(SaveSettings),
                                            PROC2(PresetDirectory),
                                            PROC2(GetUMVGlobals),
                                            PROC2(MakeNullWhiteXYZ),
                                            PROC2(MakeTintMixerXYZ),
                                            PROC2(ProfilesEquivalent),
                                            PROC2(SetProfileHeader),
                                            PROC2(FindDirectory),
                                            PROC2(QueryTransform),
                                            PROC2(ProfileID),
                                            PROC2(ProfileFromID),
                                            PROC2(RestrictV2Profile),
                                            PROC2(ProfileColorants),
                                            PROC(RegisterApplication),
                                            PROC(UnRegisterApplication),
                                            PROC(GetCentralConfigState),
                                            PROC(SetColorWorkflow),
                                            PROC(GetColorWorkflow),
                                            PROC(ApplicationCount)};
#undef PROC
#undef PROC2

/* Reads no argument, so it can stand for a method with any parameters. */
uint32_t fail() { return umvGeneralError; }

}  // namespace

// A caller that reaches one of these methods gets umvGeneralError and nothing else: fail writes to
// no output parameter, so the caller has to test the result before it reads any output. The cast
// gives fail the one procedure type that the registry takes.
void UMVRegisterUnsupported() {
  // The binding follows the order in which the macros fill TAVMethod: method name first, procedure
  // name second. Both are strings, so swapping them would not necessarily stop the build.
  for (const auto& [method, procedure] : unsupportedMethods)
    TAVRegisterProcAddress(UMVInterface2::interfaceName, method, procedure,
                           reinterpret_cast<BXProcedure>(fail));
}

}  // namespace tovk
