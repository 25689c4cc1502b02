/*
 * Turns a model into text, so that two models can be compared as strings and the first line that
 * differs shown.
 */
#include "model.h"

#include <sstream>

std::string describe(const Model& model) {
  std::ostringstream out;
  for (const Page& page : model.pages) {
    // firstDifference in session.cpp knows a page by the word that begins this line; items and
    // notes are indented and so are not taken for one.
    out << "page " << page.id << " turned " << page.rotation << '\n';
    for (const Item& item : page.items)
      out << "  " << static_cast<char>(item.kind) << item.value << " mask " << item.mask << " opacity "
          << item.opacity << " layer '" << item.layer << "' tag '" << item.tag << "'\n";
    for (const Note& note : page.notes) out << "  note '" << note.name << "': " << note.text << '\n';
  }
  for (const Bookmark& mark : model.bookmarks)
    out << "bookmark '" << mark.title << "' to " << mark.page << '\n';
  for (const auto& [name, isOn] : model.layers) out << "layer '" << name << (isOn ? "' on\n" : "' off\n");
  for (const auto& [key, value] : model.info) out << key << ": " << value << '\n';
  return out.str();
}
