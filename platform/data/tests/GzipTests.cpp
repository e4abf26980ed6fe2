#include "platform/data/Gzip.h"

#include <QProcess>
#include <QRandomGenerator>
#include <gtest/gtest.h>

namespace vela {

static QByteArray noise(qsizetype size) {
    QByteArray data(size, '\0');
    QRandomGenerator random(7);
    for (char& byte : data) byte = char(random.generate());
    return data;
}

TEST(Gzip, IsReadByOthersWhateverTheSize) {
    // What does not shrink crosses the seams of the output, what shrinks a lot those of the input.
    for (const QByteArray& data : {QByteArray("x"), noise(16384), noise(100'001), QByteArray(50'000'000, 'a')}) {
        const auto zipped = gzippedData(data);
        ASSERT_TRUE(zipped);
        QProcess gzip;
        gzip.start("gzip", {"-dc"});
        gzip.write(*zipped);
        gzip.closeWriteChannel();
        ASSERT_TRUE(gzip.waitForFinished());
        EXPECT_EQ(gzip.exitCode(), 0);
        EXPECT_TRUE(gzip.readAllStandardOutput() == data) << data.size() << " bytes";
    }
    EXPECT_TRUE(gzippedData({})->isEmpty());
}

} // namespace vela
