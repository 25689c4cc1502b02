/* Plays sessions of an editor, and compares each saved file with a model of what must be there:
 *
 *     sessions SEED LENGTH PREFIX [COUNT [STEP...]]
 *
 * COUNT sessions (1 by default) with the seeds from SEED on make LENGTH steps each. Their files have names
 * that begin with PREFIX. To narrow down a failure, list the numbers of the steps to take; the others are
 * left out. VERBOSE=1 tells each step. */
#include <cstdio>
#include <cstdlib>

#include "session.h"

int main(int count, char** arguments) {
  if (count < 4) {
    std::fputs("usage: sessions SEED LENGTH PREFIX [COUNT [STEP...]]\n", stderr);
    return 2;
  }
  const int first = std::atoi(arguments[1]), length = std::atoi(arguments[2]);
  const int sessions = count > 4 ? std::atoi(arguments[4]) : 1;
  std::set<int> chosen;
  for (int i = 5; i < count; ++i) chosen.insert(std::atoi(arguments[i]));
  for (int seed = first; seed < first + sessions; ++seed) {
    TOVKInitRec start = {};
    start.size = sizeof start;
    if (TOVKInit(&start)) return 1;
    try {
      Session(arguments[3]).play(static_cast<uint32_t>(seed), length, chosen);
    } catch (const std::exception& error) {
      std::fprintf(stderr, "seed %d: %s\n", seed, error.what());
      return 1;
    }
    TOVKTerm();
  }
}
