#pragma once

#include "platform/frames/PixelBuffer.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {

// Files made by the `ffmpeg` command, for the life of the object.
class Clips {
public:
    QString path(const QString& name) const { return folder_.filePath(name); }
    // The file's path; `arguments` are those between the command and the file, parted by blanks.
    QString make(const QString& name, const QString& arguments) const {
        const QString file = path(name);
        if (QFile::exists(file)) return file;
        QProcess process;
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.start(QStringLiteral("ffmpeg"), QStringList{"-nostdin", "-y", "-loglevel", "error"} +
                                                    arguments.split(' ', Qt::SkipEmptyParts) + QStringList{file});
        if (!process.waitForFinished(120000) || process.exitCode() != 0)
            ADD_FAILURE() << "ffmpeg: " << process.readAll().constData();
        return file;
    }

    // Input options for pictures that show their number in black and white columns.
    static QString numbered(const QString& rate, int count) {
        return QStringLiteral("-f lavfi -i color=s=16x2:r=%1,trim=end_frame=%2,format=yuv420p,"
                              "geq=lum='if(mod(floor(N/pow(2,X)),2),235,16)':cb=128:cr=128,"
                              "scale=320:180:flags=neighbor,setsar=1")
            .arg(rate)
            .arg(count);
    }
    // The number, read from a picture of any size.
    static int number(const PixelBufferRef& picture) {
        const PixelBufferRef image = PixelBuffer::bgra(picture);
        int number = 0;
        for (int bit = 0; image && bit < 16; ++bit) {
            const int x = (2 * bit + 1) * image->width() / 32;
            if (image->row(image->height() / 2)[x * 4 + 1] > 127) number |= 1 << bit;
        }
        return image ? number : -1;
    }

private:
    QTemporaryDir folder_;
};

} // namespace vela
