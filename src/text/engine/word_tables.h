/* Passes over a page's word list that run after all words are found. */
#pragma once

#include "text/words/word_list.h"

namespace tovk {

/* Where a word was drawn several times at one position and in one layer, keeps only one copy
 * (duplicates.cpp). */
void mergeDuplicateWords(WordList& list);

/* Both build the XY table, the words sorted by position (xy_order.cpp). sortByBlocks sorts blocks of
 * lines. sortByLines sorts lines across the whole page; word finders of versions 1 and 2 use it for pages
 * without a Type 0 font. */
void sortByBlocks(WordList& list);
void sortByLines(WordList& list);

/* Joins neighbors in the XY table that are fragments of one word (fragments.cpp). `finder` has found them. */
void joinFragments(WordList& list, PDWordFinder finder);

}  // namespace tovk
