// A show that leaves the machine, and other programs that read what it wrote.
#pragma once

#include "ReferenceShow.h"
#include "app/core/document/tests/DocumentTest.h"
#include "libs/mediawriters/testservers/Servers.h"

namespace vela::testing {

// What the program wrote to both its outputs. Arguments are parted by blanks.
inline QByteArray outputOf(const QString& command) {
    QStringList arguments = command.split(' ', Qt::SkipEmptyParts);
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    const QString program = arguments.takeFirst();
    process.start(program, arguments);
    const bool isDone = process.waitForFinished(600'000) && process.exitCode() == 0;
    const QByteArray output = process.readAll();
    EXPECT_TRUE(isDone) << qPrintable(command) << output.right(500).constData();
    return output;
}

// Each picture of the file, shrunk to one row of grey values.
inline QList<QByteArray> greyRows(const QString& path, int width) {
    const QByteArray all = outputOf(
        QStringLiteral(
            "ffmpeg -v fatal -i %1 -vf scale=%2:1:flags=area -fps_mode passthrough -pix_fmt gray -f rawvideo -")
            .arg(path)
            .arg(width));
    QList<QByteArray> rows;
    for (qsizetype at = 0; at + width <= all.size(); at += width) rows.append(all.mid(at, width));
    return rows;
}

struct Broadcast : DocumentTest {
    const Clips clips;
    Ref<HYDocument> show;

    void TearDown() override {
        DocumentTest::TearDown();
        EXPECT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(60)));
        endTurn();
    }
    void newShow(QSize size, const MediaTime& frameDuration) {
        show = blank();
        show->showController->showSettings->width = size.width();
        show->showController->showSettings->height = size.height();
        show->showController->showSettings->frameRate = frameDuration;
        endTurn();
    }
    Ref<HYWriterOutputDestination> addStream(const RtmpServer& server, const QString& key) {
        const auto stream = show->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYStreamWriterOutputDestination"));
        stream->settings->updateWithApiRepresentation(
            {{"rtmpurl", QStringLiteral("rtmp://127.0.0.1:%1/live").arg(server.port())}, {"streamingkey", key}});
        stream->settings->startOnShowStart = true;
        stream->settings->stopOnShowEnd = true;
        return std::static_pointer_cast<HYWriterOutputDestination>(stream);
    }
    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 120'000); }
    // Until the output has written so many more frames.
    static bool runs(const HYWriterOutputDestination& output, uint64_t frames) {
        if (!eventually([&] { return output.outputDispatcher() != nullptr; })) return false;
        const auto dispatcher = output.outputDispatcher();
        return eventually(
            [&, last = dispatcher->frameCounter() + frames] { return dispatcher->frameCounter() >= last; });
    }
    void startShow() {
        endTurn();
        show->startShow();
    }
    void stopShow() {
        show->stopShow();
        ASSERT_TRUE(eventually([] { return HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(0)); }));
    }
};

} // namespace vela::testing
