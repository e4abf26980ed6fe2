#include "app/core/show/LastRecording.h"

#include <gtest/gtest.h>

namespace vela {

TEST(LastRecording, IsTheProgramsOfThoseThatWereStoppedTogether) {
    struct Recording {
        double stopped;
        bool isProgram, isNow;
    };
    const std::vector<Recording> evenings[] = {
        {{10.0, true, true}, {10.1, false, false}, {10.2, false, false}}, // in the order in which files are closed
        {{10.1, false, true}, {10.0, true, true}, {10.2, false, false}},
        {{10.0, true, true}, {600, false, true}},  // a camera alone, later
        {{600, false, true}, {10.0, true, false}}, // a slow disk
        {{10.0, false, true}, {10.1, false, true}},
    };
    for (const auto& evening : evenings) {
        LastRecording last;
        for (const auto& [stopped, isProgram, isNow] : evening)
            EXPECT_EQ(last.isNow({{"stopTime", stopped}, {"isProgram", isProgram}}), isNow) << stopped;
    }
}

} // namespace vela
