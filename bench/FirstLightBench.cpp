// Whether the pictures of a program that is recorded come in time. For a machine that has nothing else to do.

#include "platform/testing/MachineStalls.h"
#include "tests/firstlight/Broadcast.h"

using namespace vela;
using namespace vela::testing;

TEST(FirstLight, NoPictureTakesLongerThanItsTime) {
    const Clips clips;
    const auto file = Film::makeFile(clips);
    ASSERT_TRUE(file);
    const MachineStalls stalls;
    const auto drawings = recordBroadcast(file, clips.path("recording.mp4"), wantedSeconds()).drawings;

    double mean = 0, longest = 0; // ms from when a picture was due until it was drawn
    int late = 0, tooSlow = 0;
    for (const auto& [due, begun, done] : drawings) {
        const double time = double(done - due) / 1e6;
        mean += time / double(drawings.size());
        longest = std::max(longest, time);
        late += done - due > Program::Period;
        tooSlow += done - begun > Program::Period + stalls.timeWithin(begun, done);
    }
    std::cout << "Pictures were there after " << mean << " ms, at worst " << longest << " ms; late: " << late
              << ", not for the machine's sake: " << tooSlow << '\n';
    EXPECT_EQ(tooSlow, 0);
}
