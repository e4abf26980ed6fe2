#include "platform/testing/Testing.h"
#include "platform/threads/HostClock.h"
#include "platform/vendors/decklink/CaptureGrid.h"
#include "platform/vendors/decklink/gstreamer/GStreamerDeckLink.h"
#include "platform/vendors/decklink/gstreamer/GStreamerOutput.h"

#include <random>

namespace vela::testing {
namespace {

class DeckLinkPlugin : public ::testing::Test {
protected:
    DeckLinkPlugin() {
        gst_init(nullptr, nullptr);
        QList<DeckLinkCard> cards;
        const GstPtr<GstStructure> properties(gst_structure_from_string(
            "properties,device-number=(uint)1,persistent-id=(gint64)2147483649,max-channels=(uint)16,"
            "model-name=Duo,display-name=Second",
            nullptr));
        for (const char* kind : {"Video/Source", "Audio/Source", "Video/Sink", "Audio/Sink"})
            GStreamerDeckLink::addEntry(cards, kind + QString("/Hardware"), properties.get(),
                                        capsFromText("video/x-raw").get());
        EXPECT_EQ(cards.size(), 1);
        card = cards[0];
    }
    // The plug-in's own element; it refuses properties and values that it does not know.
    static GstPtr<GstElement> real(const QString& element) {
        GError* error = nullptr;
        GstElement* made = gst_parse_launch_full(qPrintable(element), nullptr, GST_PARSE_FLAG_FATAL_ERRORS, &error);
        if (error) ADD_FAILURE() << qPrintable(element) << ": " << error->message;
        g_clear_error(&error);
        return GstPtr<GstElement>(made ? GST_ELEMENT(gst_object_ref_sink(made)) : nullptr);
    }
    FormatRef pal() const { return card.captureVideoFormatDescriptions.last(); }

    DeckLinkCard card;
};

TEST_F(DeckLinkPlugin, KnowsEveryPropertyAndValueThatWeSet) {
    QStringList asked;
    GStreamerDeckLink driver([&](const QString& element) {
        asked.append(element);
        return QString("nothing-is-to-run");
    });
    const auto offers = [](const GstPtr<GstElement>& element, const QString& caps) {
        const GstPtr<GstCaps> own(gst_pad_query_caps(GST_PAD(element->pads->data), nullptr));
        return gst_caps_can_intersect(own.get(), capsFromText(caps).get());
    };
    ASSERT_EQ(size_t(card.captureVideoFormatDescriptions.size()), DeckLinkMode::all().size());
    for (int turn = 0; turn < card.captureVideoFormatDescriptions.size(); ++turn) {
        const auto inTurn = [turn](const auto& list) { return list[turn % list.size()]; };
        const FormatRef video = card.captureVideoFormatDescriptions[turn];
        const FormatRef audio = inTurn(card.captureAudioFormatDescriptions);
        const DeckLinkMode& mode = *DeckLinkMode::of(*video);
        SCOPED_TRACE(mode.name);
        card.persistantID = turn % 2 ? 2147483649 : 0;
        const DeckLinkPlaybackSettings playback{video, audio, inTurn(card.playbackKeyingModes)};
        asked.clear();
        EXPECT_FALSE(driver.openInput(
            card, {inTurn(card.captureVideoConnections), inTurn(card.captureAudioConnections), video, audio}, {}));
        EXPECT_FALSE(driver.openOutput(card, playback));
        ASSERT_EQ(asked.size(), 4);
        const GstPtr<GstElement> made[] = {real(asked[0]), real(asked[1]), real(asked[2]), real(asked[3])};
        ASSERT_TRUE(made[0] && made[1] && made[2] && made[3]);

        const QString aspect =
            QString(",pixel-aspect-ratio=%1/%2").arg(mode.pixelAspect.width()).arg(mode.pixelAspect.height());
        EXPECT_TRUE(offers(made[0], capsText(mode) + ",format=UYVY" + aspect));
        EXPECT_FALSE(offers(made[0], "video/x-raw,framerate=48/1") || offers(made[0], "video/x-raw,width=2048"));
        EXPECT_TRUE(offers(made[1], capsText(audio->audio)));
        const auto pictures = GStreamerOutput::videoCapsFor(made[2].get(), playback);
        ASSERT_TRUE(pictures);
        EXPECT_TRUE(gst_pad_query_accept_caps(GST_PAD(made[2]->pads->data), pictures.get()));
        EXPECT_TRUE(
            gst_pad_query_accept_caps(GST_PAD(made[3]->pads->data), capsFromText(capsText(audio->audio)).get()));
    }
}

TEST_F(DeckLinkPlugin, ACardThatIsNotThereIsAnError) {
    const auto driver = std::make_shared<GStreamerDeckLink>();
    for (const auto& device : driver->devices()) GTEST_SKIP() << "This machine has a card: " << device.get();
    const FormatRef audio = card.captureAudioFormatDescriptions[0];
    EXPECT_THAT(
        driver->openInput(card, {"SDI", "Embedded", pal(), audio}, {}).error().localizedDescription().toStdString(),
        ::testing::HasSubstr("can't be opened"));
    EXPECT_THAT(driver->openOutput(card, {pal(), audio}).error().localizedDescription().toStdString(),
                ::testing::HasSubstr("can't be opened"));
}

TEST_F(DeckLinkPlugin, CapturesPicturesAndSoundByTheHostClock) {
    GStreamerDeckLink driver([](const QString& element) {
        return QString(element.contains("video") ? "videotestsrc is-live=true pattern=white num-buffers=5"
                                                 : "audiotestsrc is-live=true num-buffers=5");
    });
    const FormatRef eight = card.captureAudioFormatDescriptions[3];
    std::mutex mutex;
    QList<SampleBufferRef> pictures, sounds;
    const double before = hostSeconds();
    auto input = driver.openInput(card, {"SDI", "Embedded", pal(), eight}, [&](const auto& sample) {
        std::lock_guard lock(mutex);
        (sample->image ? pictures : sounds).append(sample);
    });
    ASSERT_TRUE(input) << qPrintable(input.error().localizedDescription());
    ASSERT_TRUE(spinUntil([&] { return bool((*input)->failure()); }, 60000));
    EXPECT_EQ((*input)->failure().localizedDescription(), "The card has stopped.");
    input->reset();

    ASSERT_EQ(pictures.size(), 5);
    ASSERT_EQ(sounds.size(), 5);
    const PixelBuffer& last = *pictures.last()->image; // which outlives its pipeline
    EXPECT_EQ(last.size(), QSize(720, 576));
    EXPECT_EQ(last.attachments.fieldCount, 2);
    EXPECT_EQ(last.row(575)[1439], 235);
    EXPECT_GE(pictures[0]->presentationTime().seconds(), before);
    EXPECT_LE(pictures[0]->presentationTime().seconds(), hostSeconds());
    EXPECT_EQ(sounds[0]->format->audio, eight->audio);
}

TEST_F(DeckLinkPlugin, PlaysEachByteAndNotBeforeItsTime) {
    const QTemporaryDir folder;
    GStreamerDeckLink driver([&](const QString& element) {
        return "filesink sync=true location=" + folder.filePath(element.section(' ', 0, 0));
    });
    const FormatRef stereo = card.playbackAudioFormatDescriptions[0];
    const double before = hostSeconds();
    auto output = driver.openOutput(card, {pal(), stereo});
    ASSERT_TRUE(output) << qPrintable(output.error().localizedDescription());
    const int first = int((*output)->now() * 25) + 5;
    QByteArray pictures, sound;
    for (int frame = first; frame < first + 3; ++frame) {
        const auto picture = PixelBuffer::create({720, 576}, PixelFormat::UYVY); // its rows are padded
        for (int y = 0; y < 576; ++y) {
            memset(picture->row(y), frame + y, 1440);
            pictures.append(1440, char(frame + y));
        }
        const QByteArray piece(1920 * 4, char(frame));
        sound += piece;
        (*output)->schedule(SampleBuffer::video(picture, {{1, 25}, {frame, 25}}));
        (*output)->schedule(SampleBuffer::audio(stereo->audio, 1920, piece, {frame, 25}));
    }
    EXPECT_FALSE((*output)->failure());
    output->reset();
    EXPECT_GE(hostSeconds() - before, (first + 2) / 25.0);
    for (const auto& [name, wanted] :
         {std::pair("decklinkvideosink", pictures), std::pair("decklinkaudiosink", sound)}) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        EXPECT_TRUE(file.readAll() == wanted) << name << ' ' << file.size();
    }
}

// An hour of a card that is 100 ppm off, so that its beat passes every phase; a third input is out of step.
TEST(CaptureGrid, InputsInStepStampAlikeAndLeaveNoGaps) {
    const MediaTime duration(1001, 30000);
    CaptureGrid grid;
    std::mt19937 random(1);
    std::uniform_real_distribution jitter(-0.002, 0.002);
    MediaTime last;
    for (int frame = 0; frame < 108000; ++frame) {
        const double time = (3000.5 + frame * 1.0001) * duration.seconds();
        const MediaTime key = grid.place(time + jitter(random), duration);
        grid.place(time + 0.016, duration);
        ASSERT_EQ(grid.place(time + 0.001 + jitter(random), duration), key) << frame;
        ASSERT_TRUE(frame == 0 || key == last + duration) << frame;
        last = key;
    }
}

} // namespace
} // namespace vela::testing
