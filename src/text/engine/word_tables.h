/* What is done with the words of a page once all are found. */
#pragma once

#include "text/words/word_list.h"

namespace tovk {

/* Keeps one of the words that were drawn several times in one place and one layer (duplicates.cpp). */
void mergeDuplicateWords(WordList& list);

/* Both make the table sorted by place (xy_order.cpp): by blocks of lines, or for the legacy engine's pages
 * without a Type 0 font line by line across the whole page. */
void sortByBlocks(WordList& list);
void sortByLines(WordList& list);

/* Joins neighbors in that table that are pieces of one word (fragments.cpp). */
void joinFragments(WordList& list);

}  // namespace tovk
