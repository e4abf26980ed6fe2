#include "app/core/show/LastRecording.h"

#include "app/core/show/RecordingNotification.h"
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

} // namespace vela
