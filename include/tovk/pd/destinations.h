/* Destinations: a page and a view of it. */
#ifndef TOVK_PD_DESTINATIONS_H
#define TOVK_PD_DESTINATIONS_H

#include "tovk/pd/types.h"

#define kPDUnspecified ((BXFixed)INT32_MIN) /* a coordinate or zoom that stays as it is */

/* A page and how to show it. Fit types are XYZ, Fit, FitH, FitV, FitR, FitB, FitBH and FitBV. */
TOVK_API PDViewDest PDViewDestCreate(PDDoc doc, PDPage page, BXAtom fitType, const BXFixedRect* rect,
                                     BXFixed zoom);
TOVK_API void PDViewDestDestroy(PDViewDest dest);
TOVK_API BXBool PDViewDestIsValid(PDViewDest dest);
TOVK_API PDViewDest PDViewDestFromKelObj(KelObj obj);
TOVK_API KelObj PDViewDestGetKelObj(PDViewDest dest);
TOVK_API void PDViewDestGetAttr(PDViewDest dest, int32_t* page, BXAtom* fitType, BXFixedRect* rect,
                                BXFixed* zoom);
/* What a named destination stands for; anything else is answered as it is. */
TOVK_API KelObj PDViewDestResolve(KelObj dest, PDDoc doc);
TOVK_API KelObj PDNameTreeLookup(KelObj tree, const char* key, int32_t length);

#endif
