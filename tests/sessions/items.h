/* Items of a model as elements of a page. */
#ifndef SESSIONS_ITEMS_H
#define SESSIONS_ITEMS_H

#include "client.h"
#include "model.h"

/* Makes a new element. Its layer must exist in `doc`; its tag is not set. */
Held<PDEElement> makeElement(PDDoc doc, const Item& item);
/* Reads a top-level element of `page`, a page dictionary. */
Item readElement(PDEElement element, KelObj page);

/* These change an object that the element uses, and so all elements that use it. */
void changeValue(PDEElement element, Kind kind, int value);
void changeMask(PDEElement element, int mask);
void changeOpacity(PDEElement element, int opacity);
/* Gives the element an ExtGState of its own. */
void setOpacity(PDDoc doc, PDEElement element, int opacity);

std::string nameOf(PDOCG group);
/* Returns the group of that name, or NULL. */
PDOCG findLayer(PDDoc doc, const std::string& name);

#endif
