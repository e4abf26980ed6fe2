// velaCast itself is a camera in PipeWire, which a GStreamer program reads. Runs at the project's root.
#include "platform/testing/SoundServer.h"
#include "platform/testing/UnpackedServers.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QProcess>
#include <gtest/gtest.h>

using namespace vela::testing;

TEST(ProgramCamera, IsReadThroughPipeWire) {
    const SoundServer server(SoundServer::PipeWire);
    const QStringList places{"PIPEWIRE_RUNTIME_DIR=" + QFileInfo(server.address().mid(5)).path(),
                             "PIPEWIRE_MODULE_DIR=" + unpackedFile("usr/lib/*/pipewire-0.3"),
                             "SPA_PLUGIN_DIR=" + unpackedFile("usr/lib/*/spa-0.2"),
                             "PIPEWIRE_CONFIG_DIR=" + unpackedFile("usr/share/pipewire")};
    qputenv("VELA_PROGRAM_ENVIRONMENT", places.join(' ').toUtf8());
    const QString reader =
        QStringLiteral(
            "env %1 timeout 60 gst-launch-1.0 -q --gst-plugin-load=%2 pipewiresrc target-object=velaCast-$CAMERA ! "
            "video/x-raw,format=YUY2 ! videoconvert ! y4menc ! fdsink sync=false | "
            "ffmpeg -v error -f yuv4mpegpipe -i - \"$@\"")
            .arg(places.join(' '), unpackedFile("usr/lib/*/gstreamer-1.0/libgstpipewire.so"));
    QProcess trial;
    trial.setProcessChannelMode(QProcess::ForwardedChannels);
    trial.start("tests/remote/with-velacast",
                {QCoreApplication::applicationDirPath() + "/velacast",
                 QFileInfo("tests/outside/program-camera").absoluteFilePath(), "sh", "-c", reader, "sh"});
    EXPECT_TRUE(trial.waitForFinished(600'000) && trial.exitCode() == 0);
}
