#include "graphics/resources/damage.h"

namespace tovk {

void reportDamage(BXErrorCode code) { BXRaise(code); }
void noteDamage(BXErrorCode) {}

}  // namespace tovk
