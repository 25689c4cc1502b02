/* Bookmarks: the items of a document's outline.
 *
 *     PDBookmark chapter = PDBookmarkAddNewChild(PDDocGetBookmarkRoot(doc), "Chapter 1");
 *     PDBookmarkSetAction(chapter, PDActionNewFromDest(doc, dest, doc));
 *
 * A PDBookmark is the item's dictionary: it belongs to the document and is never released. The null object
 * stands for no item. Changes keep every Count right, send the Bookmark notifications and ask for no
 * permission. Titles are PDF text: text strings in PDFDocEncoding, or in UTF-16 with a byte-order mark.
 *
 * The getters return the links as the file has them, and a damaged file can link in a circle. A walk of your
 * own must remember the items that it has seen. */
#ifndef TOVK_PD_BOOKMARKS_H
#define TOVK_PD_BOOKMARKS_H

#include "tovk/pd/actions.h"
#include "tovk/pd/color_value.h"

/* The parent of the top-level items. It is made when there is none, which does not mark the document as
 * modified. */
TOVK_API PDBookmark PDDocGetBookmarkRoot(PDDoc doc);

/* Whether it is not the null object. */
TOVK_API BXBool PDBookmarkIsValid(PDBookmark bookmark);
/* Whether both are the same object. */
TOVK_API BXBool PDBookmarkEqual(PDBookmark bookmark, PDBookmark other);
/* The item's dictionary. */
TOVK_API KelObj PDBookmarkGetKelObj(PDBookmark bookmark);
/* The object as a bookmark. Raises kBXErrBadBookmark for the null object. */
TOVK_API PDBookmark PDBookmarkFromKelObj(KelObj obj);

/* ---- The tree ---- */

/* The item above it, which is the root for a top-level item. The null object for the root and for the null
 * object. */
TOVK_API PDBookmark PDBookmarkGetParent(PDBookmark bookmark);
/* The first item below it. The null object when there is none, and for the null object. */
TOVK_API PDBookmark PDBookmarkGetFirstChild(PDBookmark bookmark);
/* The last item directly below it. The null object when there is none, and for the null object. */
TOVK_API PDBookmark PDBookmarkGetLastChild(PDBookmark bookmark);
/* The next sibling. The null object for the last one, and for the null object. */
TOVK_API PDBookmark PDBookmarkGetNext(PDBookmark bookmark);
/* The previous sibling. The null object for the first one, and for the null object. */
TOVK_API PDBookmark PDBookmarkGetPrev(PDBookmark bookmark);
/* Whether it has a first child. */
TOVK_API BXBool PDBookmarkHasChildren(PDBookmark bookmark);
/* The number of items that are visible below it; 0 when it is closed. */
TOVK_API int32_t PDBookmarkGetCount(PDBookmark bookmark);
/* Its depth; 0 for top-level items and for the root. */
TOVK_API int32_t PDBookmarkGetIndent(PDBookmark bookmark);
/* The first item with this title (PDF text) among `bookmark` and `depth` levels below it, or the null object.
 * A depth of -1 has no limit. */
TOVK_API PDBookmark PDBookmarkGetByTitle(PDBookmark bookmark, const char* title, int32_t length,
                                         int32_t depth);

/* Makes an item, links it as the last child of `parent` and returns it. The title is PDF text that ends in a
 * zero byte or, when it begins with a UTF-16 byte-order mark, in two. Raises kBXErrBadBookmark when `parent`
 * is not an item or the root. */
TOVK_API PDBookmark PDBookmarkAddNewChild(PDBookmark parent, const char* title);
/* As PDBookmarkAddNewChild, but the new item follows `bookmark`. Raises kBXErrBadOutline for the root. */
TOVK_API PDBookmark PDBookmarkAddNewSibling(PDBookmark bookmark, const char* title);
/* Links `item`, with all below it, as the last child of `parent`. An item that is in a tree is unlinked
 * first. Raises kBXErrBadOutline when it would stand below itself, and kBXErrBadBookmark unless both are
 * indirect dictionaries of one document. */
TOVK_API void PDBookmarkAddChild(PDBookmark parent, PDBookmark item);
/* As PDBookmarkAddChild, but `item` becomes the sibling after `bookmark`, which cannot be the root. */
TOVK_API void PDBookmarkAddNext(PDBookmark bookmark, PDBookmark item);
/* As PDBookmarkAddChild, but `item` becomes the sibling before `bookmark`, which cannot be the root. */
TOVK_API void PDBookmarkAddPrev(PDBookmark bookmark, PDBookmark item);
/* Adds a whole outline as one item: `root`, the outline dictionary of another document that was already
 * copied into this one, gets the title and becomes the last child of `parent`. Raises kBXErrBadOutline when
 * that outline is empty. */
TOVK_API void PDBookmarkAddSubtree(PDBookmark parent, PDBookmark root, const char* title);
/* Takes the item out of its tree, with all below it. It can be linked again. If a full save may come in
 * between, protect it with KelObjAcquire: such a save drops what nothing refers to. */
TOVK_API void PDBookmarkUnlink(PDBookmark bookmark);
/* Unlinks and destroys the item and all below it. */
TOVK_API void PDBookmarkDestroy(PDBookmark bookmark);

/* ---- An item ---- */

enum { kPDBookmarkItalic = 0x1, kPDBookmarkBold = 0x2 };

/* Copies as much of the title as fits, and a terminator: one zero byte, or two for UTF-16 (big-endian).
 * Returns the number of bytes of the title that were copied or, with a NULL buffer, the whole length. Neither
 * counts the terminator, so allocate 2 bytes more. Without a title, returns 0 and does not touch the buffer.
 */
TOVK_API int32_t PDBookmarkGetTitle(PDBookmark bookmark, char* buffer, int32_t size);
/* Sets the title to `length` bytes of PDF text. */
TOVK_API void PDBookmarkSetTitle(PDBookmark bookmark, const char* title, int32_t length);
/* Whether its children are shown. An item without children is open. */
TOVK_API BXBool PDBookmarkIsOpen(PDBookmark bookmark);
/* Shows or hides its children. This does not mark the document as modified. */
TOVK_API void PDBookmarkSetOpen(PDBookmark bookmark, BXBool open);
/* The color as RGB. Without one, returns 0 and black. */
TOVK_API BXBool PDBookmarkGetColor(PDBookmark bookmark, PDColorValue color);
/* Sets the color of the title. Raises the errors of PDAnnotSetColor. Black removes the entry. */
TOVK_API void PDBookmarkSetColor(PDBookmark bookmark, const PDColorValueRec* color);
/* The style of the title: kPDBookmarkItalic, kPDBookmarkBold, both or 0. */
TOVK_API int32_t PDBookmarkGetFlags(PDBookmark bookmark);
/* Sets the style of the title. */
TOVK_API void PDBookmarkSetFlags(PDBookmark bookmark, int32_t flags);
/* Its destination, or else its action; the null object when it has neither. */
TOVK_API PDAction PDBookmarkGetAction(PDBookmark bookmark);
/* Takes an action, a destination or the null object, and replaces the item's former one. Raises
 * kBXErrBadAction for anything else, and for a direct object that is already part of another one: copy that
 * with KelObjCopy. */
TOVK_API void PDBookmarkSetAction(PDBookmark bookmark, PDAction action);
/* Removes the action and the destination. */
TOVK_API void PDBookmarkRemoveAction(PDBookmark bookmark);

#endif
