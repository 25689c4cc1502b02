/* A session: two open documents, a clipboard, and a model of what each document must hold.
 *
 * Every edit is made in a document through the library, and in its model as plain data. Each save is then
 * read back and compared. A step depends only on the seed, its number and the state that it finds, so steps
 * can be left out to find those that matter. */
#ifndef SESSIONS_SESSION_H
#define SESSIONS_SESSION_H

#include <deque>
#include <functional>
#include <random>
#include <set>

#include "client.h"
#include "items.h"
#include "model.h"

class Random {
 public:
  void restart(uint32_t seed) { numbers_.seed(seed); }
  int below(size_t count) { return static_cast<int>(numbers_() % count); }
  bool oneIn(size_t count) { return below(count) == 0; }

 private:
  std::mt19937 numbers_;
};

/* A page's content that a client keeps while it goes on working. */
struct HeldContent {
  int pageId;
  std::unique_ptr<HeldPage> page;
  PDEContent content;
};

struct Document {
  PDDoc doc = nullptr;
  Model model, saved; /* what must be in the open document, and in its file */
  std::string path;   /* empty for a document that was never saved */
  std::string update; /* a file with the changes since `path` was written; empty when there is none */
  std::string password, savedPassword;
  std::deque<HeldContent> held;
};

/* An element that was cut or copied. */
struct Clip {
  Held<PDEElement> element;
  Item item;
};

class Session {
 public:
  /* Files get names that begin with `prefix`. */
  explicit Session(std::string prefix);
  ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  /* Plays the steps from 0 to `count`, or only those in `chosen` unless that is empty. Throws a
   * std::runtime_error that tells the first difference. */
  void play(uint32_t seed, int count, const std::set<int>& chosen);

  Random random;
  Document documents[2];
  std::vector<Clip> clipboard;
  std::map<std::string, bool> layers; /* all that were ever made, and whether they are ON */

  Document& other(Document& document) { return documents[&document == documents]; }
  int newNumber() { return nextNumber_++; }
  std::string newFile() { return prefix_ + "-" + std::to_string(nextFile_++) + ".pdf"; }

  /* Throws unless the open document, or a copy of the file at `path` with its update file, holds what `model`
   * says. */
  void checkOpen(Document& document, const char* when);
  void checkFile(const std::string& path, const std::string& update, const std::string& password,
                 const Model& model, const char* when);

 private:
  const std::string prefix_;
  int nextNumber_ = 1, nextFile_ = 0;
};

/* Returns false if the state does not allow the step. */
struct Step {
  const char* name;
  int weight;
  bool (*take)(Session& session, Document& document);
};
extern const std::vector<Step> contentSteps, documentSteps, savingSteps;

Model read(PDDoc doc);
PDDoc open(const std::string& path, const std::string& update, const std::string& password);
void letGo(Document& document);

#endif
