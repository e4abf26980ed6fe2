#include "../../app/kinds/streaming/platforms/tests/PlatformTest.h"
#include "app/core/document/tests/StoredShows.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/social/SocialReading.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/VirtualDesktop.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDirIterator>
#include <QThread>

namespace vela::testing {
namespace {

using Counts = std::pair<int, int>;

// The program gets the accounts and the table of hosts that this process has made, and a show that streams to them.
struct Program : PlatformTest {
    const VirtualDesktop desktop; // Quickchannel's channel is chosen by its pane
    const QTemporaryDir folder;
    const QString package = folder.filePath("Six.hyshow");
    QProcess program;
    QByteArray answers; // all that remote control has said
    QString outputsPath;

    ~Program() override {
        program.kill();
        program.waitForFinished();
        if (HasFailure())
            qInfo("%s\n%s", contentsOf(folder.filePath("log")).right(3000).constData(),
                  answers.right(6000).constData());
    }
    static QByteArray contentsOf(const QString& path) {
        QFile file(path);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }
    QVariant ask(const QString& path, const QByteArray& method = "GET") {
        const auto answer = sendRequestAndWait({.url = QUrl("http://127.0.0.1:8989/api/v1/" + path), .method = method});
        if (!answer) return {};
        answers += answer->body;
        return memberAt(readJson(answer->body).valueOr({}), {"data"});
    }
    static bool becomes(const std::function<bool()>& condition) {
        for (const QDeadlineTimer deadline(60000); !deadline.hasExpired(); QThread::msleep(100))
            if (condition()) return true;
        return false;
    }
    bool allAre(const char* attribute, const QVariantList& values) {
        return becomes([&] {
            const QVariantList outputs = ask(outputsPath).toList();
            return !outputs.isEmpty() && std::ranges::all_of(outputs, [&](const QVariant& each) {
                return values.contains(memberAt(each, {"attributes", attribute}));
            });
        });
    }
    void tellAll(const QString& action) {
        for (const QVariant& each : ask(outputsPath).toList())
            ask(outputsPath + '/' + textAt(each, {"id"}) + '/' + action, "POST");
    }
    bool allSend(const RtmpServer& nginx) {
        const QDir recordings = QFileInfo(nginx.certificate()).dir();
        return allAre("live-state", {"live"}) && becomes([&] {
                   const auto files = recordings.entryInfoList({"*.flv"});
                   return files.size() == table().size() &&
                          std::ranges::all_of(files, [](const QFileInfo& file) { return file.size() > 8000; });
               });
    }

    void setOutOfOrder(bool isOut) {
        for (const Row& row : table()) server(row.provider).setOutOfOrder(isOut);
    }

    // A show with the last of what each platform offers.
    void save() {
        for (const Row& row : table()) addOutputWithChoice(row.provider);
        ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(package), HYDocument::SaveTo));
        NMDataStore::shared().waitUntilSaved();
    }
    void launch() {
        // The program's settings are those of this process, which may be writing them just now.
        UserDefaults& defaults = UserDefaults::standard();
        defaults.removeAll();
        defaults.setValue("HYHTTPServerEnabled", true);
        ASSERT_TRUE(defaults.synchronize());
        auto environment = QProcessEnvironment::systemEnvironment();
        for (const char* name : {"HOME", "XDG_RUNTIME_DIR"}) environment.insert(name, folder.path());
        program.setProcessEnvironment(environment);
        program.setProcessChannelMode(QProcess::MergedChannels);
        program.setStandardOutputFile(folder.filePath("log"));
        program.start(QCoreApplication::applicationDirPath() + "/velacast", {package});
        ASSERT_TRUE(becomes([&] { return !ask("documents").toList().isEmpty(); }));
        outputsPath = "documents/" + memberAt(ask("documents").toList()[0], {"id"}).toString() + "/output-destinations";
    }
};

TEST_F(Program, StreamsToEachPlatformAndKeepsItsSecrets) {
    ASSERT_FALSE(qEnvironmentVariableIsEmpty("VELA_OWN_NETWORK")) << "Run it through ctest.";
    RtmpServer nginx;
    ingestAt(nginx);
    ASSERT_NO_FATAL_FAILURE(save());
    ASSERT_NO_FATAL_FAILURE(launch());
    ASSERT_TRUE(allAre("is-ready", {true}));
    tellAll("setLive");
    ASSERT_TRUE(allSend(nginx));

    nginx.kill();
    ASSERT_TRUE(allAre("live-state", {"startup", "shutdown"}));
    QDir recordings = QFileInfo(nginx.certificate()).dir();
    for (const QString& name : recordings.entryList({"*.flv"})) recordings.remove(name);
    nginx.start();
    ASSERT_TRUE(allSend(nginx));
    tellAll("setOff");
    ASSERT_TRUE(allAre("live-state", {"off", "preview"}));
    for (const Row& row : table()) {
        if (row.createdAndEnded) {
            EXPECT_EQ(row.createdAndEnded(), Counts(1, 1)) << qPrintable(row.keyOwner);
        }
        expectPictureAndSound(nginx, row.keyOwner);
    }

    // Quitting on air ends the broadcasts, too.
    tellAll("setLive");
    ASSERT_TRUE(becomes([&] { return faceBook.liveVideos().size() == 2 && peri.broadcasts().size() == 2; }));
    program.terminate();
    ASSERT_TRUE(program.waitForFinished(60000));
    EXPECT_EQ(faceBook.liveVideos().last().ends, 1);
    EXPECT_EQ(peri.broadcasts().last().stops, 1);

    // The log, the show, and all else that it has written.
    EXPECT_FALSE(answers.contains("s3cr3t"));
    const QString home = QFileInfo(qEnvironmentVariable("XDG_CONFIG_HOME")).path();
    for (QDirIterator files(home, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories); files.hasNext();)
        if (const QString path = files.next();
            !path.endsWith("WebServices.json") && !path.startsWith(recordings.path())) {
            EXPECT_FALSE(contentsOf(path).contains("s3cr3t")) << qPrintable(path);
        }
}

TEST_F(Program, StreamsToWhatWasChosenOrNowhere) {
    ASSERT_FALSE(qEnvironmentVariableIsEmpty("VELA_OWN_NETWORK")) << "Run it through ctest.";
    RtmpServer nginx;
    ingestAt(nginx);
    ASSERT_NO_FATAL_FAILURE(save());
    const QDir recordings = QFileInfo(nginx.certificate()).dir();
    setOutOfOrder(true);
    ASSERT_NO_FATAL_FAILURE(launch());
    tellAll("setLive");
    QThread::sleep(5);
    EXPECT_EQ(recordings.entryList({"*.flv"}), QStringList());

    setOutOfOrder(false);
    ASSERT_TRUE(allAre("is-ready", {true}));
    tellAll("setLive");
    ASSERT_TRUE(allSend(nginx));
    QStringList chosen;
    for (const Row& row : table()) chosen.append(LocalPlatform::keyOf(row.keyOwner) + ".flv");
    chosen.sort();
    EXPECT_EQ(recordings.entryList({"*.flv"}), chosen);
}

} // namespace
} // namespace vela::testing
