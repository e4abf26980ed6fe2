#pragma once

#include "Program.h"

namespace vela::testing {

// How a program went that was recorded in real time.
struct Broadcast {
    int64_t firstNumber = 0; // of the film's picture in the first slot
    std::vector<Program::Drawing> drawings;
};

// Plays the film under a title for that long, and records it. What real-time threads must not do fails the test.
Broadcast recordBroadcast(const AssetRef& file, const QString& path, int seconds);

// Ten, or more with VELA_FIRST_LIGHT_SECONDS.
int wantedSeconds();

} // namespace vela::testing
