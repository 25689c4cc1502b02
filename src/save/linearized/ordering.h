/* Where everything in a linearized file goes.
 *
 * The first part of such a file holds what a reader needs to show the first page, the main part all other
 * pages and what belongs to the document. Both are made of collections: the objects of one page, of the
 * outlines, of the form and so on. classifier.h files each object in a collection, placement.cpp decides
 * which of them share object streams and gives out the numbers, hint_tables.cpp tells readers where it all
 * is, and linearized_saver.cpp writes the file. */
#pragma once

#include <array>
#include <memory>

#include "document/document.h"
#include "save/linearized/chunked_vector.h"
#include "save/progress_monitor.h"

namespace tovk {

/* As what the classification met an object first. */
enum class LinCategory : uint8_t {
  page,
  firstPageContent,
  pageTree,
  thumbnail,
  threadInfo,
  thread,
  outline,
  form,
  structure,
  dest,
  pageLabel,
  appearance,
  rendition,
  mediaClip,
  embeddedFile,
  document,
  info
};

struct LinCollection;

struct ObjInfoRec {
  LinCollection* collection = nullptr; /* null: nobody has met the object */
  uint32_t place = 0;                  /* in the collection's list */
  uint32_t page = 0;                   /* the page that was looked at then */
  LinCategory category = LinCategory::page;
  bool inPagePass = false;
  bool firstPageEligible = false;
  bool shared = false;
  bool followed = false;          /* everything that it refers to has been met */
  const void* lastList = nullptr; /* of references, that named it last */
};

/* A unit is written as one object: an object of the document, by its number, or an object stream that the
 * save makes, whose unit is a number behind the document's. */
using LinUnit = uint32_t;

/* A page, or a feature of the document, uses an object that lies elsewhere. */
struct LinSORefRec {
  LinUnit unit;
  uint8_t position; /* how far into the page, in eighths; 8: not known */
};

struct LinCollection {
  explicit LinCollection(bool compressible) : compressible(compressible) {}

  bool compressible;
  Vector<uint32_t> objects; /* as the classification came; 0 for what went elsewhere since */

  /* ---- The placement ---- */
  Vector<LinUnit> plain;
  Vector<LinUnit> streams;
  Vector<uint32_t> compressed; /* what lies in the streams */
  Vector<LinUnit> order;       /* as it is written */

  /* ---- The written file ---- */
  uint32_t first = 0; /* number; 0 for a collection that has nothing */
  uint64_t start = 0; /* in its part */
  uint64_t length = 0;
};

struct LinPageCollection : LinCollection {
  using LinCollection::LinCollection;

  uint32_t page = 0; /* the object */
  Vector<LinSORefRec> references;
};

struct LinObjectStreamRec {
  const LinCollection* collection;
  Vector<uint32_t> members;
};

struct LinPart {
  Vector<LinCollection*> collections;
  uint32_t first = 0;      /* its numbers: what is written for itself, */
  uint32_t compressed = 0; /* and from here on what lies in object streams */
  uint32_t xrefStream = 0; /* its number; 0 for none */
};

/* Owns the collections of one save. */
struct LinOrdering {
  enum Mode { plain, structureCompressed, allCompressed };
  enum Index {
    forms,
    dests,
    info,
    mediaClips,
    outlines,
    pageLabels,
    renditions,
    sharedObjects,
    structure,
    threads,
    thumbnails,
    sharedThumbnails,
    other,
    collectionCount
  };

  LinOrdering(uint32_t pageCount, Mode mode);
  LinOrdering(const LinOrdering&) = delete;
  LinOrdering& operator=(const LinOrdering&) = delete;

  LinPageCollection& firstPage() { return *pages[0]; }
  LinCollection& at(Index index) { return *categories[static_cast<size_t>(index)]; }
  Vector<LinSORefRec>* referencesOf(LinCategory category); /* null: that feature has no such list */

  Mode mode;
  bool outlinesFirst = false;        /* the document opens with its outlines in view */
  ChunkedVector<ObjInfoRec> records; /* by the number in the document */
  LinCollection document;
  Vector<std::unique_ptr<LinPageCollection>> pages; /* at least one */
  Vector<std::unique_ptr<LinCollection>> categories;
  Vector<std::unique_ptr<LinCollection>> embeddedFiles; /* each begins with the file itself */
  Vector<LinSORefRec> formReferences, structureReferences, renditionReferences, mediaClipReferences;

  /* ---- The placement ---- */
  LinPart firstPart, mainPart;
  Vector<LinObjectStreamRec> objectStreams;
  ChunkedVector<uint32_t> numbers; /* by unit; 0: not in the file */
  uint32_t dictionary = 0;         /* the numbers of the linearization dictionary */
  uint32_t hintStream = 0;         /* and of the hint stream */
  uint32_t size = 0;               /* one more than the highest */
};

/* Decides what goes where. `encrypt` is the encryption dictionary of the new file. This puts the document in
 * order for it: pages get the attributes that they inherit, and a long first page is cut into pieces. Null
 * for a document that lacks pages, which is saved like any other. */
std::unique_ptr<LinOrdering> PDDocComputeLinearization(PDDocRec& doc, uint32_t compression, KelObj encrypt,
                                                       BXProgressMonitorC& monitor);

/* Fills the placement. */
void KelLinNumberObjects(KelDoc doc, LinOrdering& ordering);

}  // namespace tovk
