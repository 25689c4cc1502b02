/* A content stream as a list of elements: parsing it, changing the list, and writing it. */
#ifndef TOVK_PDE_CONTENT_H
#define TOVK_PDE_CONTENT_H

#include "tovk/pde/elements.h"

/* PDEContentAttrs.flags */
enum {
  kPDESetCacheDevice = 0x1, /* the content is a glyph procedure that begins with the operator d1 */
  kPDESetCharWidth = 0x2,   /* the content is a glyph procedure that begins with the operator d0 */
  kPDEFormMatrix = 0x4      /* `matrix` is set */
};

typedef struct PDEContentAttrs {
  uint32_t flags;
  BXFixed cacheDevice[8]; /* the operands of d0 (the first 2 values) or d1 (the first 6) */
  int32_t formType;       /* not used */
  BXFixedRect bbox;       /* the BBox of a form */
  BXFixedMatrix matrix;   /* the Matrix of a form */
  KelObj XUID;            /* the XUID entry of a form, or the null object; it is not written */
} PDEContentAttrs;

/* Flags of PDEContentToKelObj. */
enum {
  kPDEContentToPage = 0x001,
  kPDEContentToForm = 0x002, /* the stream gets Subtype, BBox and Matrix */
  /* The stream begins with d1 if kPDESetCacheDevice is set, and then sets no colors; else with d0. */
  kPDEContentToCharProc = 0x004,
  /* Parameters that have their initial value are not written. Needed for an uncolored tiling pattern, which
   * must not set colors. */
  kPDEContentOmitInitial = 0x080,
  kPDEContentBareShadings = 0x100 /* sh is not put between BX and EX */
};

/* Values of `kind` in PDEContentGetResources. */
enum { kPDEGetFonts, kPDEGetXObjects, kPDEGetColorSpaces };

/* A flag of PDEContentAddPage. */
enum { kPDEAllAnnots = 0x1 };

/* Returns a content without elements. */
TOVK_API PDEContent PDEContentCreate(void);
/* Parses a content stream, an array of them, or the Contents of a page dictionary. `resources` may be NULL
 * for a page, which then uses its own. Changes no object of the document. Raises at the first syntax error.
 */
TOVK_API PDEContent PDEContentCreateFromKelObj(const KelObj* contents, const KelObj* resources);
/* Parses as PDEContentCreateFromKelObj does, and calls `procedure` for each top-level element. `flags` is not
 * read. */
TOVK_API void PDEEnumElements(const KelObj* contents, const KelObj* resources, uint32_t flags,
                              PDEElementEnumProc procedure, void* clientData);
/* Writes the content as a new stream of `doc`, with a new direct resource dictionary. Resources of other
 * documents are copied, each once. NULL `attrs` stands for the content's own; `filters` may be NULL. A form
 * takes its BBox from `attrs`: a new content has an empty one, which hides all.
 *
 * The stream has no Resources yet. PDEFormCreateFromKelObj, which places the form, takes both results and
 * enters them. For any other use, such as the appearance of an annotation, do it yourself:
 * KelDictPutKeyString(stream, "Resources", resources). */
TOVK_API void PDEContentToKelObj(PDEContent content, uint32_t flags, const PDEContentAttrs* attrs,
                                 uint32_t attrsSize, KelDoc doc, const PDEFilterArray* filters,
                                 KelObj* stream, KelObj* resources);

/* Stores the attributes of a form's or a glyph's content. */
TOVK_API void PDEContentGetAttrs(PDEContent content, PDEContentAttrs* attrs, uint32_t size);
/* Returns the number of elements at the top level. */
TOVK_API int32_t PDEContentGetNumElems(PDEContent content);
/* Returns the element at `index`, borrowed; NULL for an index out of range. */
TOVK_API PDEElement PDEContentGetElem(PDEContent content, int32_t index);
/* Inserts the element and acquires it. `after` is the index of the element that precedes it, kPDEBeforeFirst
 * or kPDEAfterLast. Raises kBXErrBadParameter for an index below those, for a container or group that the
 * content is itself part of, and when containers and groups would be nested too deeply (256 levels).
 *
 * A tagged container brings its MCID along. On another page, or a second time on the same one, that number
 * belongs to another structure element or to none. So call PDSElementRemoveKidMC before you take the
 * container off its page, remove the MCID from a copy's property list, and then call PDSElementInsertMCAsKid.
 */
TOVK_API void PDEContentAddElem(PDEContent content, int32_t after, PDEElement element);
/* Removes the element at `index` and releases it. Does nothing for an index out of range. */
TOVK_API void PDEContentRemoveElem(PDEContent content, int32_t index);

/* Returns the space that `name` (DefaultGray, DefaultRGB or DefaultCMYK) stands for, or NULL. */
TOVK_API PDEColorSpace PDEContentGetDefaultColorSpace(PDEContent content, BXAtom name);
/* Acquires `space` and makes `name` (DefaultGray, DefaultRGB or DefaultCMYK) stand for it; a NULL `space`
 * removes the default. Returns 0, or 1 for any other name. */
TOVK_API int32_t PDEContentSetDefaultColorSpace(PDEContent content, BXAtom name, PDEColorSpace space);

/* Returns how many distinct fonts, PDEXObjects or color spaces the elements use, and stores them (borrowed)
 * in `objects` unless that is NULL. Device color spaces do not count. Does not look into forms. */
TOVK_API int32_t PDEContentGetResources(PDEContent content, int32_t kind, PDEObject* objects);
/* Adds the resources of `source` to `destination`, a dictionary of `doc`. Nothing is renamed: where both have
 * a name, `destination` keeps its own. */
TOVK_API void PDEMergeResourcesDict(const KelObj* destination, KelDoc doc, const KelObj* source);

/* Inserts a page of any document as a form of `doc`, then a form for each annotation that has a normal
 * appearance and is not hidden. `annotTypes` lists the annotation subtypes to include, and ends in
 * BXAtomNull; all are included when it is NULL or `flags` has kPDEAllAnnots.
 *
 * The page is placed upright, as its Rotate entry says, with the lower left corner of its crop box at the
 * origin; then `matrix` applies, unless it is NULL. The page's content is clipped to `box`, in the page's own
 * user space, or to the media box when `box` is NULL. The page's layers become layers of `doc`, in their
 * present states.
 *
 * The page's transparency group (Group) is left out. If it blends in CMYK, give the page that you fill such a
 * group (PDPageSetKelGroup), or colors can differ.
 *
 * Raises for a page or appearance that is damaged: see the preference RepairContent (PDEPrefGet).
 *
 * Each call copies the fonts and images of a page of another document anew, and leaves the page's content
 * uncompressed. When you place many pages, save with kPDSaveMergeFonts and kPDSaveRemoveDuplicates, which
 * keep one of each, and with kPDSaveCompressStreams, which compresses the content. Otherwise the file can be
 * ten times as large. */
TOVK_API void PDEContentAddPage(PDEContent content, int32_t after, KelDoc doc, PDPage page,
                                const BXFixedMatrix* matrix, const BXAtom* annotTypes, uint32_t flags,
                                const BXFixedRect* box);

/* Tells the marked-content references (see PDSMCRefCreate) in this content which page dictionary the content
 * was written to. PDPageSetPDEContent does that by itself. */
TOVK_API void PDEContentSetPage(PDEContent content, KelObj page);
/* Tells the marked-content references in this content which stream the content was written to. Call it for a
 * stream that is not a page's Contents, and PDEContentSetPage for the page that shows the stream. */
TOVK_API void PDEContentSetContainingStream(PDEContent content, KelObj stream);
/* Tells the marked-content references in this content which object, such as an annotation, owns the stream
 * that the content was written to. */
TOVK_API void PDEContentSetStreamOwner(PDEContent content, KelObj owner);

/* ---- Groups: elements that only hold others, and write no operator of their own ---- */

/* Returns a group without content. */
TOVK_API PDEGroup PDEGroupCreate(void);
/* Returns the elements of the group, borrowed; NULL when it has none. */
TOVK_API PDEContent PDEGroupGetContent(PDEGroup group);
/* Acquires `content`, which may be NULL, as the elements of the group. Raises kBXErrBadParameter for a
 * content that the group is itself part of, and when groups would be nested too deeply. */
TOVK_API void PDEGroupSetContent(PDEGroup group, PDEContent content);
/* Returns the beginning of a group as an element of its own, for flat lists such as clips. */
TOVK_API PDEBeginGroup PDEBeginGroupCreate(void);
/* Returns the end of a group as an element of its own. */
TOVK_API PDEEndGroup PDEEndGroupCreate(void);

#endif
