/*
 * Assembles the PostScript text of a procset from folders compiled into the program. The number
 * selects a name, the name selects the folder, and procsetText wraps the result in resource
 * comments, so the order of the name table must match the Procset values.
 */
#include "resources/procsets.h"

#include "resources/spot_functions.h"

namespace tovk {
namespace {

struct Folder {
  std::string_view name, text;
};

constexpr Folder folders[] = {
#include "procsets.inc"
};

/* Procset names, indexed by number - 1. Each is also the name of the procset's folder, if it has one. */
constexpr std::string_view names[] = {
    "l3check",      "l2check",      "pdfvars",      "pdfutil",      "l2compat",    "pdf",        "pdftext",
    "pdfimage.prc", "pdfimg1b.prc", "pdfimg1c.prc", "pdfimg1i.prc", "pdfimg2.prc", "pdfasc.prc", "sep_ops",
    "makeocf.prc",  "pdflev1",      "pdflev15044",  "pdflev2",      "pdflev3",     "spots",      "pdf5044"};

std::string_view textOfFolder(std::string_view name) {
  for (const Folder& folder : folders)
    if (folder.name == name) return folder.text;
  return {};
}

// Defines each function as a resource, for example /Line, then {exch pop abs neg}, then the line
// that binds and registers it.
std::string spotFunctionDefinitions() {
  std::string text;
  for (const SpotFunctionText& spot : predefinedSpotFunctions())
    text.append("/")
        .append(spot.name)
        .append("\n")
        .append(spot.program)
        .append("\nbind /Function defineRes pop\n");
  return text;
}

}  // namespace

std::string procsetText(Procset id) {
  // Number 0 wraps around to the largest size_t, so the test below rejects it along with 22 and
  // above.
  const size_t index = static_cast<size_t>(id) - 1;
  if (index >= std::size(names)) return {};
  std::string text = "%%BeginResource: procset ";
  text.append(names[index]).append(" 6.0 1\n");
  if (id == Procset::level2 || id == Procset::level3) text.append(textOfFolder("level2_and_3"));
  if (id == Procset::spotFunctions) text.append(spotFunctionDefinitions());
  // A name without a folder adds nothing here, which leaves just the two comment lines.
  return text.append(textOfFolder(names[index])).append("%%EndResource\n");
}

std::string_view trappingProcedures() { return textOfFolder("trapping"); }

}  // namespace tovk
