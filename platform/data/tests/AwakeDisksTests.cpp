#include "platform/data/AwakeDisks.h"

#include "platform/data/FileDescriptor.h"
#include "platform/data/Files.h"

#include <QFile>
#include <QStorageInfo>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {
namespace {

// By this thread, not from memory.
qint64 bytesReadFromDisks() {
    const QByteArray counts = readFile("/proc/thread-self/io").valueOr({}), name = "\nread_bytes: ";
    const qsizetype at = counts.indexOf(name) + name.size();
    return counts.mid(at, counts.indexOf('\n', at) - at).toLongLong();
}

TEST(AwakeDisks, HaveSomethingToReadThatIsNotInMemory) {
    const QTemporaryDir folder;
    if (QStorageInfo(folder.path()).fileSystemType() == "tmpfs") GTEST_SKIP() << "temporary files lie on no disk";
    const QString film = folder.filePath("film");
    ASSERT_TRUE(writeFileAtomically(film, QByteArray(1 << 20, 'f')));
    synchronizeItem(QFile::encodeName(film).constData());
    for (int time = 0; time < 3; ++time) {
        ASSERT_EQ(readFile(film)->size(), 1 << 20); // so it is all in memory
        const qint64 before = bytesReadFromDisks();
        keepDisksAwake({folder.path(), folder.filePath("missing"), film});
        EXPECT_GT(bytesReadFromDisks(), before);
    }
}

} // namespace
} // namespace vela
