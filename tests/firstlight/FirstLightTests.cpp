#include "Broadcast.h"

#include <algorithm>
#include <set>

using namespace vela;
using namespace vela::testing;

namespace {

// What can be read from the recording.
struct Seen {
    std::vector<int> numbers;     // of the film's pictures
    std::vector<int> titleWidths; // pixels of the lower third's box
    std::vector<double> flashes, beeps;
};

// The box lies over an even grey; this line passes above its text.
int titleWidth(const PixelBuffer& picture) {
    const uint8_t* line = picture.row(picture.height() * 850 / 1080);
    int first = picture.width(), last = -1;
    for (int x = 0; x < picture.width(); ++x) {
        if (std::abs(line[x * 4 + 1] - 128) < 40) continue;
        first = std::min(first, x);
        last = x;
    }
    return std::max(0, last - first + 1);
}

void readPictures(const AssetRef& recording, Seen& seen) {
    AssetReader reader(recording);
    const auto output = reader.addVideoOutput(*recording->firstTrack(MediaType::Video));
    ASSERT_TRUE(output && reader.startReading());
    bool wasFlash = false;
    while (const auto sample = output->copyNextSampleBuffer()) {
        const auto& picture = *sample->image;
        const double time = sample->presentationTime().seconds();
        ASSERT_NEAR(time, double(seen.numbers.size()) / Film::Rate, 1e-4);
        seen.numbers.push_back(Clips::number(sample->image));
        seen.titleWidths.push_back(titleWidth(picture));
        const bool isFlash = picture.row(picture.height() / Film::Stripes / 2)[picture.width() / 2 * 4 + 1] > 127;
        if (isFlash && !wasFlash) seen.flashes.push_back(time);
        wasFlash = isFlash;
    }
}

void readSound(const AssetRef& recording, Seen& seen) {
    AssetReader reader(recording);
    const auto output = reader.addAudioOutput(*recording->firstTrack(MediaType::Audio));
    ASSERT_TRUE(output && reader.startReading());
    int64_t number = 0, lastLoud = -48000;
    while (const auto sample = output->copyNextSampleBuffer()) {
        for (int i = 0; i < sample->sampleCount; ++i, ++number) {
            if (std::abs(sample->channel(0)[i]) < 0.1f) continue;
            if (number - lastLoud > 4800) seen.beeps.push_back(double(number) / 48000);
            lastLoud = number;
        }
    }
}

// Away, growing within its 0.8 s, there, and away again.
void expectTitle(const std::vector<int>& widths) {
    const int full = *std::max_element(widths.begin(), widths.end());
    EXPECT_GT(full, Program::Size.width() / 6);
    for (size_t slot = 0; slot < widths.size(); ++slot) {
        const int place = int(slot % Film::Pictures), width = widths[slot];
        if (place < Program::TitleFrom || place > Program::TitleTo + 24) {
            ASSERT_EQ(width, 0) << "picture " << slot;
        } else if (place > Program::TitleFrom && place < Program::TitleTo) {
            ASSERT_GE(width, place > Program::TitleFrom + 24 ? full - 2 : widths[slot - 1] - 2) << "picture " << slot;
        }
    }
    const auto from = widths.begin() + Program::TitleFrom;
    EXPECT_GT(std::set<int>(from, from + 24).size(), 8u) << "it must not jump";
}

// Each flash has its beep within one picture.
void expectTogether(const Seen& seen) {
    double least = 1, most = -1;
    for (const double flash : seen.flashes) {
        double nearest = 1;
        for (const double beep : seen.beeps)
            if (std::abs(beep - flash) < std::abs(nearest)) nearest = beep - flash;
        EXPECT_LE(std::abs(nearest), 1.0 / Film::Rate) << "the flash at " << flash << " s";
        least = std::min(least, nearest);
        most = std::max(most, nearest);
    }
    std::cout << "Beeps come " << least * 1000 << " to " << most * 1000 << " ms after their flashes\n";
}

} // namespace

TEST(FirstLight, AFilmUnderATitleIsRecordedInRealTimeWithoutALoss) {
    const Clips clips;
    const AssetRef file = Film::makeFile(clips);
    ASSERT_TRUE(file);
    const int seconds = wantedSeconds();
    const QString path = clips.path("recording.mp4");
    const Broadcast broadcast = recordBroadcast(file, path, seconds);

    const auto recording = Asset::open(path);
    ASSERT_TRUE(recording) << qPrintable(recording.error().localizedDescription());
    Seen seen;
    readPictures(*recording, seen);
    readSound(*recording, seen);
    ASSERT_EQ(int(seen.numbers.size()), seconds * Film::Rate);
    for (size_t slot = 0; slot < seen.numbers.size(); ++slot)
        ASSERT_EQ(seen.numbers[slot], (broadcast.firstNumber + int64_t(slot)) % Film::Pictures) << "picture " << slot;
    expectTitle(seen.titleWidths);
    EXPECT_GE(int(seen.flashes.size()), seconds);
    expectTogether(seen);
}
