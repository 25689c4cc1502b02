/* Annotations: the notes, links and other marks on a page.
 *
 *     BXFixedRect rect = {72 << 16, 720 << 16, 96 << 16, 696 << 16};
 *     PDAnnot note = PDPageAddNewAnnot(page, kPDAfterLast, BXAtomFromString("Text"), &rect);
 *     PDTextAnnotSetContents(note, "Check this", 10);
 *
 * A PDAnnot is the annotation's dictionary: it belongs to the document and is never released. Functions that
 * take one raise kBXErrBadAnnotation when it is no dictionary, unless they say otherwise. Setters send
 * AnnotWillChange and AnnotDidChange, and ask for no permission. A pop-up has its parent's title, contents,
 * date and color. */
#ifndef TOVK_PD_ANNOTATIONS_H
#define TOVK_PD_ANNOTATIONS_H

#include "tovk/pd/actions.h"
#include "tovk/pd/color_value.h"

/* ---- The annotations of a page ---- */

/* Places in a list, beside "after the element with this index". */
enum { kPDBeforeFirst = -1, kPDAfterLast = -2 };

/* The length of the page's Annots array, or 0. Elements that are no annotations count too. */
TOVK_API int32_t PDPageGetNumAnnots(PDPage page);
/* The element of Annots at `index`, from 0; the null object for an index out of range. A damaged file can
 * hold anything there, so test it with PDAnnotIsValid. Raises when the page has no Annots array. */
TOVK_API PDAnnot PDPageGetAnnot(PDPage page, int32_t index);
/* The annotation's index in Annots; -1 when it is not on the page. Takes any object. */
TOVK_API int32_t PDPageGetAnnotIndex(PDPage page, PDAnnot annot);
/* The annotation's rank, from 1, among those whose handler gives them kPDAnnotTakesSequenceNumber. -1 when it
 * has none. Never raises. */
TOVK_API int32_t PDPageGetAnnotSequence(PDPage page, PDAnnot annot);
/* Makes an annotation in the page's document; `rect` is in default user space. It is on no page until
 * PDPageAddAnnot. */
TOVK_API PDAnnot PDPageCreateAnnot(PDPage page, BXAtom subtype, const BXFixedRect* rect);
/* Inserts it after the index `addAfter`, or at kPDBeforeFirst or kPDAfterLast. It must belong to the page's
 * document. It replaces an annotation of the page that has the same NM, and takes over its replies. */
TOVK_API void PDPageAddAnnot(PDPage page, int32_t addAfter, PDAnnot annot);
/* PDPageCreateAnnot, then PDPageAddAnnot. Returns the new annotation. */
TOVK_API PDAnnot PDPageAddNewAnnot(PDPage page, int32_t addAfter, BXAtom subtype, const BXFixedRect* rect);
/* Takes the element at `index` off the page, without destroying it or its pop-up. It and its replies lose
 * their IRT. A tagged annotation stays in the logical structure; PDSElementRemoveKidOBJ takes it out. To add
 * it again after a full save, protect it with KelObjAcquire: such a save drops what nothing refers to. Raises
 * kBXErrBadParameter for an index out of range. */
TOVK_API void PDPageRemoveAnnot(PDPage page, int32_t index);

/* ---- Any annotation ---- */

enum {
  kPDAnnotInvisible = 0x1,
  kPDAnnotHidden = 0x2,
  kPDAnnotPrint = 0x4,
  kPDAnnotNoZoom = 0x8,
  kPDAnnotNoRotate = 0x10,
  kPDAnnotNoView = 0x20,
  kPDAnnotReadOnly = 0x40,
  kPDAnnotLocked = 0x80,
  kPDAnnotToggleNoView = 0x100
};

/* Whether the object is a dictionary with a Rect. Takes any object. */
TOVK_API BXBool PDAnnotIsValid(PDAnnot annot);
/* The dictionary; the null object when the annotation is not valid. */
TOVK_API KelObj PDAnnotGetKelObj(PDAnnot annot);
/* The object as an annotation. Raises kBXErrBadAnnotation when it is not a valid one. */
TOVK_API PDAnnot PDAnnotFromKelObj(KelObj obj);
/* Whether both are the same object. */
TOVK_API BXBool PDAnnotEqual(PDAnnot annot, PDAnnot other);
/* The Subtype entry, such as Text or Link. BXAtomNull when it is missing or not a name. */
TOVK_API BXAtom PDAnnotGetSubtype(PDAnnot annot);

/* Call this before you change the entry `key` of the dictionary yourself. Never raises. */
TOVK_API void PDAnnotNotifyWillChange(PDAnnot annot, BXAtom key);
/* Call this after such a change, with the error that it raised or 0. After a change of AP it makes the next
 * drawing use the new appearance. Never raises. */
TOVK_API void PDAnnotNotifyDidChange(PDAnnot annot, BXAtom key, BXErrorCode error);

/* The rectangle in default user space, normalized. All zeros when Rect is missing; raises when it is not four
 * numbers. */
TOVK_API void PDAnnotGetRect(PDAnnot annot, BXFixedRect* rect);
/* Sets the rectangle, in default user space. The appearance is scaled to fit it. */
TOVK_API void PDAnnotSetRect(PDAnnot annot, const BXFixedRect* rect);
/* kPDAnnotHidden and the other flags above; 0 when there is no F entry. */
TOVK_API uint32_t PDAnnotGetFlags(PDAnnot annot);
/* Replaces all the flags. Without kPDAnnotPrint an annotation is not printed. */
TOVK_API void PDAnnotSetFlags(PDAnnot annot, uint32_t flags);
/* The color as RGB. Without one, returns 0 and the default: light yellow for notes, else black. */
TOVK_API BXBool PDAnnotGetColor(PDAnnot annot, PDColorValue color);
/* Sets the color; that of a pop-up itself, not of its parent. Raises kBXErrColorNotRGB for another space, and
 * kBXErrBadParameter for a component outside 0 to 1. The default color removes the entry. */
TOVK_API void PDAnnotSetColor(PDAnnot annot, const PDColorValueRec* color);
/* The title, usually the author's name. Copies at most `size` - 1 bytes of PDF text and a zero, and returns
 * the number of bytes copied. With a NULL buffer, returns the whole length. */
TOVK_API int32_t PDAnnotGetTitle(PDAnnot annot, char* buffer, int32_t size);
/* Sets the title to `length` bytes of PDF text. NULL or an empty title removes it. */
TOVK_API void PDAnnotSetTitle(PDAnnot annot, const char* title, int32_t length);
/* The date of the last change, in the time zone that it names. Returns 0, and leaves `date` as it is, when
 * there is none or the text is not a PDF date. */
TOVK_API BXBool PDAnnotGetDate(PDAnnot annot, BXTimeRec* date);
/* Sets the date of the last change. NULL removes it. Raises kBXErrBadParameter for a date that does not
 * exist. */
TOVK_API void PDAnnotSetDate(PDAnnot annot, const BXTimeRec* date);

/* ---- Notes ---- */

/* The text of an annotation of any subtype, copied as by PDAnnotGetTitle. The rest of the buffer is filled
 * with zeros. */
TOVK_API int32_t PDTextAnnotGetContents(PDAnnot annot, char* buffer, int32_t size);
/* Sets the text to `length` bytes of PDF text, and the date to now. */
TOVK_API void PDTextAnnotSetContents(PDAnnot annot, const char* contents, int32_t length);
/* Whether a viewer shows the note open at first. */
TOVK_API BXBool PDTextAnnotIsOpen(PDAnnot annot);
/* Opens or closes the note. This does not mark the document as modified. */
TOVK_API void PDTextAnnotSetOpen(PDAnnot annot, BXBool open);

/* ---- Links ---- */

enum { kPDAnnotMaxDashes = 10 };

typedef struct PDLinkAnnotBorder {
  int32_t hCornerRadius, vCornerRadius; /* read as 0, and not written */
  int32_t width;                        /* in points; 0: no border */
  int32_t dashCount;                    /* 0: solid */
  BXFixed dashes[kPDAnnotMaxDashes];    /* the lengths of dashes and gaps in turn, in points */
} PDLinkAnnotBorder;

/* Reads BS, or else Border; the default is a solid line of width 1. */
TOVK_API void PDLinkAnnotGetBorder(PDAnnot annot, PDLinkAnnotBorder* border);
/* Writes both Border and BS. */
TOVK_API void PDLinkAnnotSetBorder(PDAnnot annot, const PDLinkAnnotBorder* border);
/* The link's destination, or else its action; the null object when it has neither. */
TOVK_API PDAction PDLinkAnnotGetAction(PDAnnot annot);
/* Takes an action, a destination or the null object, and replaces the link's former one. Raises
 * kBXErrBadAction for anything else, and for a direct object that is already part of another one: copy that
 * with KelObjCopy. */
TOVK_API void PDLinkAnnotSetAction(PDAnnot annot, PDAction action);
/* Removes the action and the destination. */
TOVK_API void PDLinkAnnotRemoveAction(PDAnnot annot);

#endif
