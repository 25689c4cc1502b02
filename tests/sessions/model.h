/* What must be in a document after a session's edits, as plain data. */
#ifndef SESSIONS_MODEL_H
#define SESSIONS_MODEL_H

#include <map>
#include <string>
#include <vector>

enum class Kind : char { path = 'P', text = 'T', image = 'I', form = 'F' };

/* One top-level element of a page. */
struct Item {
  Kind kind = Kind::path;
  int value = 0;     /* what it shows: the width of a path, a text, samples ... */
  int mask = 0;      /* the samples of an image's soft mask; 0 for none */
  int opacity = 100; /* percent */
  std::string layer; /* the name of the optional content group that it lies in */
  std::string tag;   /* the title of the structure element that owns it */
};

struct Note {
  std::string name; /* a form field's; empty for a text annotation */
  std::string text;
};

struct Page {
  int id = 0; /* an entry of the page dictionary */
  int rotation = 0;
  std::vector<Item> items;
  std::vector<Note> notes;
};

struct Bookmark {
  std::string title;
  int page = 0; /* the id of its destination; 0 when that is gone */
};

struct Model {
  std::vector<Page> pages;
  std::vector<Bookmark> bookmarks;
  std::map<std::string, bool> layers; /* whether each is ON */
  std::map<std::string, std::string> info;
};

/* One line for each thing in the model. */
std::string describe(const Model& model);

#endif
