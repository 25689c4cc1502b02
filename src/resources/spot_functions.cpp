/*
 * Supplies the halftone spot functions as a constant table of names and program texts, from which
 * the spots procset is generated.
 */
#include "resources/spot_functions.h"

namespace tovk {
namespace {

// Each program finds x and y on the stack, y on top, both from -1 to 1, and leaves one value.
// SimpleDot at (0.5, 0) computes 1 - (0.25 + 0) = 0.75, and InvertedSimpleDot gives -0.75. A
// change must keep to operators that Type 4 functions allow.
constexpr SpotFunctionText spotFunctions[] = {
    {"CosineDot", "{180 mul cos exch 180 mul cos add 2 div}"},
    {"Cross", "{abs exch abs 2 copy gt {exch} if pop neg}"},
    {"Diamond",
     "{abs exch abs 2 copy add 0.75 le {dup mul exch dup mul add 1 exch sub} {2 copy add 1.23 le "
     "{0.85 mul add 1 exch sub} {1 sub dup mul exch 1 sub dup mul add 1 sub} ifelse} ifelse}"},
    {"Double", "{360 mul sin 2 div exch 2 div 360 mul sin 2 div add}"},
    {"DoubleDot", "{360 mul sin 2 div exch 360 mul sin 2 div add}"},
    {"Ellipse",
     "{abs exch abs 2 copy 3 mul exch 4 mul add 3 sub dup 0 lt "
     "{pop dup mul exch 0.75 div dup mul add 4 div 1 exch sub} {dup 1 gt "
     "{pop 1 exch sub dup mul exch 1 exch sub 0.75 div dup mul add 4 div 1 sub} "
     "{0.5 exch sub exch pop exch pop} ifelse} ifelse}"},
    {"EllipseA", "{dup mul 0.9 mul exch dup mul add 1 exch sub}"},
    {"EllipseB", "{dup 5 mul 8 div mul exch dup mul exch add sqrt 1 exch sub}"},
    {"EllipseC", "{dup mul exch dup mul 0.9 mul add 1 exch sub}"},
    {"InvertedDouble", "{360 mul sin 2 div exch 2 div 360 mul sin 2 div add neg}"},
    {"InvertedDoubleDot", "{360 mul sin 2 div exch 360 mul sin 2 div add neg}"},
    {"InvertedEllipseA", "{dup mul 0.9 mul exch dup mul add 1 sub}"},
    {"InvertedEllipseC", "{dup mul exch dup mul 0.9 mul add 1 sub}"},
    {"InvertedSimpleDot", "{dup mul exch dup mul add 1 sub}"},
    {"Line", "{exch pop abs neg}"},
    {"LineX", "{pop}"},
    {"LineY", "{exch pop}"},
    {"Rhomboid", "{abs exch abs 0.9 mul add 2 div}"},
    {"Round",
     "{abs exch abs 2 copy add 1 le {dup mul exch dup mul add 1 exch sub} "
     "{1 sub dup mul exch 1 sub dup mul add 1 sub} ifelse}"},
    {"SimpleDot", "{dup mul exch dup mul add 1 exch sub}"},
    {"Square", "{abs exch abs 2 copy lt {exch} if pop neg}"},
};

}  // namespace

// The span refers to the static table, so callers may keep it and its strings for as long as the
// program runs.
std::span<const SpotFunctionText> predefinedSpotFunctions() { return spotFunctions; }

}  // namespace tovk
