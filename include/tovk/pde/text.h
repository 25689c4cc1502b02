/* Text elements. A text is a list of runs (items), each a string of codes with its own font, graphics state,
 * text state and matrix.
 *
 * Functions that take `flags` and `index` address a run (kPDETextRun) or a character counted over the whole
 * text (kPDETextChar). Anything else, and an index out of range, raises kBXErrBadParameter. */
#ifndef TOVK_PDE_TEXT_H
#define TOVK_PDE_TEXT_H

#include "tovk/pde/graphics_state.h"

enum {
  kPDETextRun = 0x1,
  kPDETextChar = 0x2,
  kPDETextPageSpace = 0x4, /* advances are in the space of the content, not in text space */
  kPDETextGetBounds = 0x8  /* boxes hold the whole font box of every glyph, not only its advance */
};

/* PDETextState.wasSetFlags */
enum {
  kPDECharSpacingWasSet = 0x01,
  kPDEWordSpacingWasSet = 0x02,
  kPDERenderModeWasSet = 0x04,
  kPDEFontSizeWasSet = 0x08,
  kPDEHScaleWasSet = 0x10,
  kPDETextRiseWasSet = 0x20
};

/* When a record is set, the render mode is taken modulo 4, a size of 0 as 1, and a scale of 0 as 100. */
typedef struct PDETextState {
  uint32_t wasSetFlags;
  BXFixed charSpacing;
  BXFixed wordSpacing;
  int32_t renderMode;
  BXFixed fontSize;
  BXFixed hScale; /* in percent */
  BXFixed textRise;
} PDETextState;

/* Returns a text without runs. */
TOVK_API PDEText PDETextCreate(void);
/* Inserts a run in front of the addressed run or character; an index past the end appends. `codes` are
 * `length` bytes in the font's encoding, not UTF-8. `state`, `textState` and `matrix` may be NULL for the
 * defaults: black, a font size of 1, and the identity. So {12, 0, 0, 12, x, y}, in BXFixed, puts 12-point
 * text at (x, y). */
TOVK_API void PDETextAdd(PDEText text, uint32_t flags, int32_t index, const void* codes, int32_t length,
                         PDEFont font, const PDEGraphicState* state, uint32_t stateSize,
                         const PDETextState* textState, uint32_t textStateSize, const BXFixedMatrix* matrix);
/* Removes up to `count` runs, or exactly `count` characters. The rest of their run closes the gap. */
TOVK_API void PDETextRemove(PDEText text, uint32_t flags, int32_t index, int32_t count);
/* Replaces the codes of a run, or overwrites its bytes from a character on. `codes` are in the form in which
 * they are stored and PDETextGetText returns them. For a font with kPDEFontCreateTwoByteCodes that form is
 * glyph IDs: only PDETextAdd and PDETextItemCreate translate text into them. */
TOVK_API void PDETextReplaceChars(PDEText text, uint32_t flags, int32_t index, const void* codes,
                                  int32_t length);
/* Splits a run so that `character` begins a new run. No glyph moves on the page. */
TOVK_API void PDETextSplitRunAt(PDEText text, int32_t character);

/* Returns the number of runs. */
TOVK_API int32_t PDETextGetNumRuns(PDEText text);
/* Returns the number of characters in all runs. A code of several bytes is one character. */
TOVK_API int32_t PDETextGetNumChars(PDEText text);
/* Returns the number of characters in one run. */
TOVK_API int32_t PDETextRunGetNumChars(PDEText text, int32_t run);
/* Returns the index, in the whole text, of the first character of a run. */
TOVK_API int32_t PDETextRunGetCharOffset(PDEText text, int32_t run);
/* Returns the run that holds a character. */
TOVK_API int32_t PDETextGetRunForChar(PDEText text, int32_t character);
/* Returns the length in bytes of the codes of a run or character. */
TOVK_API int32_t PDETextGetNumBytes(PDEText text, uint32_t flags, int32_t index);
/* Returns the length in bytes of the codes of a run or character, and copies them unless `buffer` is NULL. */
TOVK_API int32_t PDETextGetText(PDEText text, uint32_t flags, int32_t index, void* buffer);

/* Returns the font of a run, which is not acquired. */
TOVK_API PDEFont PDETextGetFont(PDEText text, uint32_t flags, int32_t index);
/* Sets the font of a run. Its codes stay as they are. */
TOVK_API void PDETextRunSetFont(PDEText text, int32_t run, PDEFont font);
/* Stores the graphics state of a run. Raises kBXErrBadParameter when it has none, as in a clip or after
 * PDETextAdd with a NULL `state`. */
TOVK_API void PDETextGetGState(PDEText text, uint32_t flags, int32_t index, PDEGraphicState* state,
                               uint32_t size);
/* Sets the graphics state of a run. */
TOVK_API void PDETextRunSetGState(PDEText text, int32_t run, const PDEGraphicState* state, uint32_t size);
/* Stores the text state of a run as a content stream has it: with the font size, horizontal scale and rise
 * apart from the matrix. */
TOVK_API void PDETextGetState(PDEText text, uint32_t flags, int32_t index, PDETextState* state,
                              uint32_t size);
/* Sets the text state of a run in the form of PDETextGetState; NULL sets the default. */
TOVK_API void PDETextRunSetState(PDEText text, int32_t run, const PDETextState* state, uint32_t size);
/* Stores the matrix of a run or character, without the font size, horizontal scale and rise. */
TOVK_API void PDETextGetMatrix(PDEText text, uint32_t flags, int32_t index, BXFixedMatrix* matrix);
/* Sets the matrix of a run in the form of PDETextGetMatrix. */
TOVK_API void PDETextRunSetMatrix(PDEText text, int32_t run, const BXFixedMatrix* matrix);
/* Stores the text state for a font size of 1: size, scale and rise are then part of the matrix. */
TOVK_API void PDETextGetTextState(PDEText text, uint32_t flags, int32_t index, PDETextState* state,
                                  uint32_t size);
/* Sets the text state of a run in the form of PDETextGetTextState. */
TOVK_API void PDETextRunSetTextState(PDEText text, int32_t run, const PDETextState* state, uint32_t size);
/* Stores the matrix of a run or character, including the font size, horizontal scale and rise. */
TOVK_API void PDETextGetTextMatrix(PDEText text, uint32_t flags, int32_t index, BXFixedMatrix* matrix);
/* Sets the matrix of a run in the form of PDETextGetTextMatrix. */
TOVK_API void PDETextRunSetTextMatrix(PDEText text, int32_t run, const BXFixedMatrix* matrix);
/* Stores the identity: line widths of text are in the space of the content. */
TOVK_API void PDETextGetStrokeMatrix(PDEText text, uint32_t flags, int32_t index, BXFixedMatrix* matrix);
/* Does nothing: line widths of text are always in the space of the content. */
TOVK_API void PDETextRunSetStrokeMatrix(PDEText text, int32_t run, const BXFixedMatrix* matrix);

/* Stores how far a run or character moves the text position: in text space, or with kPDETextPageSpace in the
 * space of the content. */
TOVK_API void PDETextGetAdvance(PDEText text, uint32_t flags, int32_t index, BXFixedPoint* advance);
/* Like PDETextGetAdvance, but divides an advance in text space by the font size and the horizontal scale. */
TOVK_API void PDETextGetAdvanceWidth(PDEText text, uint32_t flags, int32_t index, BXFixedPoint* advance);
/* Stores the upright box around a run or character. It is as long as the advance, which includes character
 * and word spacing, so the middle of the box can lie beside the glyph. It is as high as the font's box, which
 * some fonts state wrongly. */
TOVK_API void PDETextGetBBox(PDEText text, uint32_t flags, int32_t index, BXFixedRect* box);
/* Stores the four corners of a run or character. Unlike the box, they turn with the text. */
TOVK_API void PDETextGetQuad(PDEText text, uint32_t flags, int32_t index, BXFixedQuad* quad);
/* Returns whether a point lies in the box of PDETextGetBBox or on its edge. */
TOVK_API BXBool PDETextIsAtPoint(PDEText text, uint32_t flags, int32_t index, BXFixedPoint point);
/* Returns whether a rectangle meets the box of PDETextGetBBox, edges included. */
TOVK_API BXBool PDETextIsAtRect(PDEText text, uint32_t flags, int32_t index, BXFixedRect rect);

/* ---- Runs as objects ---- */

/* Returns a run of a text; NULL for a negative index. */
TOVK_API PDETextItem PDETextGetItem(PDEText text, int32_t run);
/* Acquires `item` and inserts it at `run`, or at the nearest end. */
TOVK_API void PDETextAddItem(PDEText text, int32_t run, PDETextItem item);
/* Removes and releases up to `count` runs from `run` on. */
TOVK_API void PDETextRemoveItems(PDEText text, int32_t run, int32_t count);

/* Returns a new run. The codes and the matrix are required; the states may be NULL. */
TOVK_API PDETextItem PDETextItemCreate(const void* codes, int32_t length, PDEFont font,
                                       const PDEGraphicState* state, uint32_t stateSize,
                                       const PDETextState* textState, uint32_t textStateSize,
                                       const BXFixedMatrix* matrix);
/* As PDETextGetFont. */
TOVK_API PDEFont PDETextItemGetFont(PDETextItem item);
/* As PDETextRunSetFont. */
TOVK_API void PDETextItemSetFont(PDETextItem item, PDEFont font);
/* As PDETextGetGState. */
TOVK_API void PDETextItemGetGState(PDETextItem item, PDEGraphicState* state, uint32_t size);
/* As PDETextRunSetGState. */
TOVK_API void PDETextItemSetGState(PDETextItem item, const PDEGraphicState* state, uint32_t size);
/* As PDETextGetState. */
TOVK_API void PDETextItemGetTextState(PDETextItem item, PDETextState* state, uint32_t size);
/* As PDETextRunSetState. */
TOVK_API void PDETextItemSetTextState(PDETextItem item, const PDETextState* state, uint32_t size);
/* As PDETextGetMatrix; `character` counts within the run. */
TOVK_API void PDETextItemGetTextMatrix(PDETextItem item, int32_t character, BXFixedMatrix* matrix);
/* As PDETextRunSetMatrix. */
TOVK_API void PDETextItemSetTextMatrix(PDETextItem item, const BXFixedMatrix* matrix);
/* Returns the length of the run's codes in bytes. */
TOVK_API int32_t PDETextItemGetTextLen(PDETextItem item);
/* Returns the length of the run's codes in bytes. Unless `buffer` is NULL, also fills its `size` bytes: with
 * as many of the codes as fit, then with zeros. */
TOVK_API int32_t PDETextItemCopyText(PDETextItem item, void* buffer, uint32_t size);
/* Replaces all codes, which are as for PDETextReplaceChars; NULL empties the run. */
TOVK_API void PDETextItemReplaceText(PDETextItem item, const void* codes, int32_t length);
/* Overwrites the bytes from a character on, and extends the run where needed. */
TOVK_API void PDETextItemReplaceChars(PDETextItem item, int32_t character, const void* codes, int32_t length);
/* Removes `count` characters. */
TOVK_API void PDETextItemRemoveChars(PDETextItem item, int32_t character, int32_t count);

#endif
