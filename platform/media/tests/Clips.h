#pragma once

#include "platform/frames/PixelBuffer.h"

#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <QtEndian>
#include <QtMath>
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

    // A copy of the film that is to be shown turned. The command's own option for that differs from version to version.
    QString makeTurned(const QString& name, const QString& film, int degrees) const {
        const QString file = make(name, "-i " + film + " -c copy");
        QFile movie(file);
        EXPECT_TRUE(movie.open(QFile::ReadWrite));
        const qint64 matrix = movie.readAll().indexOf("tkhd") + 44;
        const double angle = qDegreesToRadians(double(degrees));
        for (const auto& [place, value] :
             {std::pair(0, std::cos(angle)), {4, -std::sin(angle)}, {12, std::sin(angle)}, {16, std::cos(angle)}}) {
            const qint32 bytes = qToBigEndian(qint32(std::lround(value * 65536)));
            EXPECT_TRUE(movie.seek(matrix + place) && movie.write(reinterpret_cast<const char*>(&bytes), 4) == 4);
        }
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
