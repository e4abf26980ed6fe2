#include "app/core/show/LastRecording.h"

#include "app/core/show/RecordingNotification.h"
#include "app/core/show/Show.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"

#include <QTemporaryDir>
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

TEST(LastRecording, OfAnEarlierLaunchIsFollowedWhereItIsMoved) {
    const QTemporaryDir folder;
    const QString path = folder.filePath("Take.mov");
    ASSERT_TRUE(writeFileAtomically(path, "a film"));
    UserDefaults::standard().setValue(RecentRecordingsKey, QStringList{path});
    const auto observer = make<Object>();
    QList<QUrl> told;
    const Token token = followLastRecording(nullptr, observer.get(),
                                            [&](const Recording& recording) { told.append(recording.last()); });
    ASSERT_TRUE(testing::spinUntil([&] { return !told.isEmpty(); }, 30000));
    UserDefaults::standard().remove(RecentRecordingsKey);

    const QUrl before = QUrl::fromLocalFile(path), now = QUrl::fromLocalFile("/archive/Take.mov");
    NotificationCenter::shared().post(HYRecordingDidMoveNotification, nullptr,
                                      {{HYRecordingFormerURLKey, before}, {HYRecordingNewURLKey, now}});
    EXPECT_EQ(told, (QList<QUrl>{before, now}));
}

// Of several matches at once each show has its own, and its uploader sends it to that club.
TEST(LastRecording, OfAShowThatIsReadAnewStaysItsOwn) {
    const auto open = [](const QString& path) {
        const auto show = make<Show>();
        show->fileURL = QUrl::fromLocalFile(path);
        return show;
    };
    const auto observer = make<Object>();
    QUrl last;
    const auto follow = [&](const Ref<Show>& show) {
        return followLastRecording(show, observer.get(), [&](const Recording& recording) { last = recording.last(); });
    };
    const auto record = [](const Ref<Show>& show, const char* path, double stopped) {
        const QUrl file = QUrl::fromLocalFile(path);
        NotificationCenter::shared().post(HYFileWriterOutputDestinationDidStopNotification, nullptr,
                                          {{HYFileWriterOutputDestinationDidStopNotificationURLKey, file},
                                           {RecordingShowKey, toVariant(show)},
                                           {RecordingStopTimeKey, stopped}});
    };
    Ref<Show> first = open("/First.hyshow");
    const Ref<Show> second = open("/Second.hyshow");
    Token token = follow(first);
    record(first, "/First half.mov", 100);
    record(second, "/Other match.mov", 200);
    for (const bool isOldOneThere : {true, false}) { // it goes while the new one is read, or a little later
        const Ref<Show> before = isOldOneThere ? first : nullptr;
        first = open("/First.hyshow");
        last = QUrl();
        token = follow(first);
        EXPECT_TRUE(testing::spinUntil([&] { return !last.isEmpty(); }, 30000));
        EXPECT_EQ(last, QUrl::fromLocalFile("/First half.mov"));
    }
    record(first, "/Second half.mov", 300);
    EXPECT_EQ(last, QUrl::fromLocalFile("/Second half.mov"));
}

} // namespace vela
