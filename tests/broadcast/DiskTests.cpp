#include "Broadcast.h"
#include "platform/data/SilentFiles.h"
#include "platform/testing/SilentVolume.h"
#include "platform/threads/HostClock.h"

namespace vela::testing {
namespace {

// A disk by its rules, which bindfs plays.
struct Disk {
    const char* name;
    QStringList options;
    bool liesInAnother = false;
    QString folder = {}; // on it
};
void PrintTo(const Disk& disk, std::ostream* stream) {
    *stream << disk.name;
}

struct DiskOnAir : Broadcast, ::testing::WithParamInterface<Disk> {
    // The longest time that the main thread needed for anything.
    static double longestTurnWithin(double seconds) {
        double longest = 0;
        for (const double end = hostSeconds() + seconds; hostSeconds() < end;) {
            const double begin = hostSeconds();
            endTurn();
            longest = std::max(longest, hostSeconds() - begin);
        }
        return longest;
    }
};

// The show lies there, is saved again and again, and recorded there. On air its server goes for a while.
TEST_P(DiskOnAir, TakesShowsAndRecordingsAndHoldsUpNobody) {
    const SilentVolume around,
        disk(GetParam().options, GetParam().liesInAnother ? QFileInfo(around.path("here")).path() : QDir::tempPath());
    if (!disk.isMounted()) GTEST_SKIP() << "No volume can be mounted here.";
    const auto noWaiting = keepQtFromSilentFiles();
    const QString place = GetParam().folder.isEmpty() ? QString() : GetParam().folder + '/';
    const QString package = disk.path(place + "News.hyshow"), recordings = disk.path(place + "Recordings");
    ASSERT_TRUE(QDir().mkpath(recordings));

    newShow({320, 180}, {1, 25});
    putOnAir(*show, "singlevideo", addPicture(show, "Red", {320, 180}, Qt::red));
    const auto recording = addRecording(*show, recordings, "take");
    ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(package), HYDocument::SaveAs));
    for (int save = 1; save <= 20; ++save) {
        show->showController->showMetadata->title = QStringLiteral("Save %1").arg(save);
        ASSERT_TRUE(saves(show)) << save;
    }

    startShow();
    ASSERT_TRUE(runs(*recording, 25));
    disk.stop();
    EXPECT_LT(longestTurnWithin(4), 0.7);
    disk.goOn();
    EXPECT_TRUE(runs(*recording, 25));
    stopShow();
    const QFileInfoList files = QDir(recordings).entryInfoList({"take*"}, QDir::Files);
    ASSERT_FALSE(files.isEmpty());
    EXPECT_GT(greyRows(files[0].filePath(), 16).size(), 25);

    EXPECT_TRUE(saves(show));
    show->close();
    EXPECT_EQ(open(package)->showController->showMetadata->title(), "Save 20");
}

INSTANTIATE_TEST_SUITE_P(
    AsPeopleHaveThem, DiskOnAir,
    ::testing::Values(Disk{"NFS that maps all users to one", {"--force-user=nobody", "--force-group=nogroup"}},
                      Disk{"CIFS or exFAT without \"uid=\"",
                           {"--force-user=nobody", "--perms=0777", "--chmod-deny", "--chown-deny"}},
                      Disk{"a share of GNOME's", {"-o", "subtype=gvfsd-fuse", "--chmod-deny"}, false, "smb-share:nas"},
                      Disk{"a share in a folder of another disk", {}, true}));

} // namespace
} // namespace vela::testing
