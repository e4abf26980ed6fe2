// Questions, file panels and sheets are answered on a later turn, by tests as by people.
#pragma once

#include "platform/testing/Testing.h"
#include "platform/ui/LaterAnswers.h"

namespace vela::testing {

// Lets the answers come to all that was asked, and to what is asked in turn.
inline void hearAnswers() {
    spinUntil([] { return openAnswers() == 0; });
}

} // namespace vela::testing
