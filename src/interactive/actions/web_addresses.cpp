/* The addresses of the URI actions on a document's pages. */
#include "document/document.h"
#include "interactive/actions/action.h"

namespace tovk {
namespace {

constexpr size_t npos = std::string_view::npos;

/* The length of the scheme with its colon, as in "http:"; 0 for a relative address. */
size_t schemeLength(std::string_view address) {
  const size_t end = address.find_first_of(":/?#");
  return end != npos && end > 0 && address[end] == ':' ? end + 1 : 0;
}

/* The prefix of `base` that goes before a relative address (RFC 3986, section 5.2). */
String keptOfBase(std::string_view base, std::string_view relative) {
  const size_t scheme = schemeLength(base);
  if (relative.starts_with("//")) return String(base.substr(0, scheme));
  // The fragment goes before the query is looked for, since a question mark may also occur inside
  // a fragment. An empty or fragment-only address keeps the query of the base.
  base = base.substr(0, base.find('#'));
  if (relative.empty() || relative.starts_with('#')) return String(base);
  base = base.substr(0, base.find('?'));
  if (relative.starts_with('?')) return String(base);
  const bool hasHost = base.substr(scheme).starts_with("//");
  const size_t path = hasHost ? base.find('/', scheme + 2) : scheme;
  if (relative.starts_with('/')) return String(base.substr(0, path));
  if (path == npos) return String(base) + '/';
  const size_t lastSlash = base.rfind('/');
  return String(base.substr(0, lastSlash == npos ? scheme : lastSlash + 1));
}

String absoluteAddress(PDDoc doc, PDAction action) {
  const String address(stringBytes(KelDictGet(action, atoms::URI)));
  if (schemeLength(address) > 0) return address;
  return keptOfBase(stringBytes(entryOf(entryOf(doc->catalog, atoms::URI), atoms::Base)), address) + address;
}

enum class SharedActions { reportOnce, reportForEachAnnot };

// Returns false as soon as a report returns zero, and true after the last page.
template <class Report>
bool enumerateAddresses(PDDoc doc, SharedActions shared, Report report) {
  // Holds the actions already walked. If it lives for the whole document, an action shared by
  // several annotations is reported once; emptied for each annotation, it still keeps a cyclic
  // chain from running on.
  Visited visited;
  for (int32_t page = 0; page < PDDocGetNumPages(doc); ++page) {
    /* Listed first, since the client may remove the annotation that it is told of. */
    Vector<PDAnnot> annots;
    for (PDAnnot annot : elementsOf(entryOf(PDDocGetPageObjByNum(doc, page), atoms::Annots)))
      annots.push_back(annot);
    for (PDAnnot annot : annots) {
      if (shared == SharedActions::reportForEachAnnot) visited = {};
      const ActionVisitor visit = [&](PDAction action) {
        // Returning true moves on to the next action, so other kinds of action in a chain do not
        // end the enumeration.
        if (nameOf(action, atoms::S) != atoms::URI || !isString(KelDictGet(action, atoms::URI))) return true;
        const String address = absoluteAddress(doc, action);
        // The text belongs to a local string, so the client has to copy it if it needs the address
        // after the callback.
        return report(page, annot, address.c_str(), checkedCast<int32_t>(address.size())) != 0;
      };
      for (KelObj first : actionsOfAnnot(annot)) {
        if (!walkActionObjects(first, visited, visit)) return false;
      }
    }
  }
  return true;
}

}  // namespace
}  // namespace tovk

using namespace tovk;

BXBool PDDocEnumURL(PDDoc doc, PDURLProc procedure, void* clientData) {
  return edge([&]() -> BXBool {
    require(procedure);
    return enumerateAddresses(doc, SharedActions::reportOnce,
                              [&](int32_t, PDAnnot, const char* address, int32_t length) {
                                // The simple callback gets neither the page nor the annotation.
                                return procedure(address, length, clientData);
                              });
  });
}

BXBool PDDocEnumURLRich(PDDoc doc, PDURLRichProc procedure, void* clientData) {
  return edge([&]() -> BXBool {
    require(procedure);
    return enumerateAddresses(doc, SharedActions::reportForEachAnnot,
                              [&](auto... arguments) { return procedure(arguments..., clientData); });
  });
}
