/* Where everything in a linearized file goes.
 *
 * The first part of such a file holds what a reader needs to show the first page, the main part all other
 * pages and what belongs to the document. Both are made of collections (LinCollection, not
 * KelObjCollection): the objects of one page, of the outlines, of the form and so on. classifier.h files
 * each object in a collection, placement.cpp decides which objects share object streams and gives out the
 * numbers, hint_tables.cpp tells readers where it all is, and linearized_saver.cpp writes the file. */
#pragma once

#include <array>
#include <memory>

#include "document/document.h"
#include "save/change_watch.h"
#include "save/linearized/huge_vector.h"
#include "save/progress_monitor.h"

namespace tovk {

/* The role in which the classification first met an object. */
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
  LinCollection* collection = nullptr; /* null: not met yet */
  uint32_t place = 0;                  /* index in collection->objects */
  uint32_t page = 0;                   /* index of the page being classified when the object was first met */
  LinCategory category = LinCategory::page;
  bool inPagePass = false;        /* first met among the document-level objects or on a page */
  bool firstPageEligible = false; /* may be stored with the objects of the page that met it */
  bool shared = false;
  bool followed = false;          /* everything that the object refers to has been met */
  const void* lastList = nullptr; /* the list of shared references to which the object was added last */
};

using ObjInfoMap = huge_vector<ObjInfoRec>; /* by object number in the document */

/* Identifies something that is written as one indirect object. Values below records.size() are object
 * numbers in the document. Higher values stand for new object streams: records.size() + the index in
 * `objectStreams` (see LinOrdering). */
using LinUnit = uint32_t;

/* A shared object reference: records that a page, or a feature such as the form, uses an object of another
 * collection. */
struct LinSORefRec {
  static constexpr uint8_t unknownPosition = 8;

  LinUnit unit;
  uint8_t position; /* first use in the page's content, in eighths of the content's length */
};

struct LinCollection {
  explicit LinCollection(bool compressible) : compressible(compressible) {}

  bool compressible;
  Vector<uint32_t> objects; /* in order of classification; 0 for one that was moved since */

  /* ---- The placement ---- */
  Vector<LinUnit> plain;
  Vector<LinUnit> streams;
  Vector<uint32_t> compressed; /* the object numbers of the members of `streams` */
  Vector<LinUnit> order;       /* `plain` and `streams` together, in file order */

  /* ---- The written file ---- */
  uint32_t first = 0; /* the first object number; 0 for an empty collection */
  uint64_t start = 0; /* byte offset from the start of the file part (LinPart) that holds the collection */
  uint64_t length = 0;
};

struct LinPageCollection : LinCollection {
  using LinCollection::LinCollection;

  uint32_t page = 0; /* the object number of the page dictionary */
  Vector<LinSORefRec> references;
};

struct LinObjectStreamRec {
  const LinCollection* collection;
  Vector<uint32_t> members;
};

struct LinPart {
  Vector<LinCollection*> collections;
  uint32_t first = 0;      /* the first object number of the part's uncompressed objects */
  uint32_t compressed = 0; /* the first object number of the part's compressed objects */
  uint32_t xrefStream = 0; /* the object number of the part's cross-reference stream; 0 for none */
};

/* Owns the collections of one save. */
struct LinOrdering : NotCopied {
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

  LinPageCollection& firstPage() { return *pages[0]; }
  LinCollection& at(Index index) { return *categories[static_cast<size_t>(index)]; }
  Vector<LinSORefRec>* referencesOf(LinCategory category); /* null for a category without shared references */

  Mode mode;
  bool outlinesFirst = false;       /* the document opens with its outlines shown */
  std::optional<ChangeWatch> watch; /* begins when the layout is complete */
  ObjInfoMap records;
  LinCollection document;
  Vector<std::unique_ptr<LinPageCollection>> pages; /* at least one */
  Vector<std::unique_ptr<LinCollection>> categories;
  /* One collection per embedded file. The file's stream is the first object of the collection. */
  Vector<std::unique_ptr<LinCollection>> embeddedFiles;
  Vector<LinSORefRec> formReferences, structureReferences, renditionReferences, mediaClipReferences;

  /* ---- The placement ---- */
  LinPart firstPart, mainPart;
  Vector<LinObjectStreamRec> objectStreams;
  huge_vector<uint32_t> numbers; /* each unit's object number in the new file; 0: not written */
  uint32_t dictionary = 0;       /* the number of the linearization dictionary */
  uint32_t hintStream = 0;       /* the number of the hint stream */
  uint32_t size = 0;             /* one more than the highest object number in the new file */
};

/* Computes the layout of a linearized file; `encrypt` is the encryption dictionary of that file. Also
 * changes the document: pages get the attributes that they inherit, and a long first page is split into
 * several content streams. Returns null for a document with missing pages, which is then saved without
 * linearization. */
std::unique_ptr<LinOrdering> PDDocComputeLinearization(PDDocRec& doc, uint32_t compression, KelObj encrypt,
                                                       BXProgressMonitorC& monitor);

/* Fills in the fields under "The placement": object streams, file order and object numbers. */
void KelLinNumberObjects(KelDoc doc, LinOrdering& ordering);

}  // namespace tovk
