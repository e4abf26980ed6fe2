#include "app/core/audio/core/HYAudioErrorReporter.h"

#include <gtest/gtest.h>

using namespace vela;

TEST(ErrorReporter, SaysWhatHappened) {
    const auto reporter = make<HYAudioErrorReporter>();
    reporter->stopReporting();
    const uint64_t writer = reporter->registerWriterWithDescription("Pull");
    EXPECT_EQ(writer, 1u);
    struct {
        HYAudioErrorReporterError error;
        const char* text;
    } cases[] = {
        {{-50, AudioOperation::StoreFrames, 512, writer, 93, 1},
         "Pull:93 Error -50 while storing to ring buffer with number of frames: 512."},
        {{0, AudioOperation::AcquireLevels, {}, writer, 7, 2}, "Pull:7 Warning about acquiring audio levels."},
        {{0, AudioOperation::NoInput, {}, 9, 1, 3},
         "Unknown:1 Info about filling audio buffer with silence because no input was available (yet)."},
    };
    for (const auto& [error, text] : cases) {
        reporter->registerError(error);
        const auto message = reporter->pop();
        ASSERT_TRUE(message);
        EXPECT_TRUE(message->text.endsWith(QStringLiteral(" | ") + text)) << qPrintable(message->text);
    }
    EXPECT_FALSE(reporter->pop());
}

TEST(ErrorReporter, CountsWhatFoundNoRoom) {
    const auto reporter = make<HYAudioErrorReporter>(8);
    reporter->stopReporting();
    const uint64_t writer = reporter->registerWriterWithDescription("Test");
    for (int i = 0; i < 10; ++i) reporter->report(writer, AudioOperation::Test, 0, i);
    EXPECT_EQ(reporter->rejectedErrorCount(), 3u);
    for (int i = 0; i < 7; ++i) EXPECT_TRUE(reporter->pop()->text.endsWith(QStringLiteral(": %1.").arg(i)));
    EXPECT_FALSE(reporter->pop());
    EXPECT_EQ(make<HYAudioErrorReporter>(5000)->capacity(), 1024u);
}

TEST(ErrorReporter, LogsARunOfTheSameOnce) {
    const auto reporter = make<HYAudioErrorReporter>();
    reporter->stopReporting();
    const uint64_t writer = reporter->registerWriterWithDescription("Repeats");
    for (int i = 0; i < 3; ++i) reporter->report(writer, AudioOperation::Render, -1, i);
    reporter->report(writer, AudioOperation::StoreFrames, -1);
    testing::internal::CaptureStderr();
    reporter->printErrors();
    const QString log = QString::fromStdString(testing::internal::GetCapturedStderr());
    EXPECT_EQ(log.count("Repeats"), 3) << qPrintable(log);
    EXPECT_TRUE(log.contains("This error occurred 2 times within the last")) << qPrintable(log);
}
