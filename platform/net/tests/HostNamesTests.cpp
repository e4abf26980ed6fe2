#include "platform/net/HostNames.h"
#include "platform/threads/HostClock.h"

#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {
namespace {

// As with a list against advertising: each request of a web page asks several times.
TEST(HostNames, AreFoundQuicklyInALongFileAndFollowIt) {
    const QTemporaryDir folder;
    const auto write = [&](const QByteArray& text) {
        QFile file(folder.filePath("hosts"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
    };
    QByteArray lines = "# 1.1.1.1 no\n127.0.1.1\tStudio.lan studio # 1.1.1.2 neither\n::1 studio\n\n";
    for (int i = 0; i < 100'000; ++i) lines += "0.0.0.0 advertising" + QByteArray::number(i) + ".example.com\n";
    write(lines);
    HostNames names(folder.filePath("hosts"));
    const double start = hostSeconds();
    for (int i = 0; i < 5'000; ++i) EXPECT_TRUE(names.addressesOf("www.example.com").isEmpty());
    EXPECT_LT(hostSeconds() - start, 10);
    EXPECT_EQ(names.addressesOf("studio").size(), 2);
    EXPECT_EQ(names.addressesOf("studio.lan"), QList<QByteArray>{"127.0.1.1"});
    EXPECT_EQ(names.addressesOf("advertising99999.example.com"), QList<QByteArray>{"0.0.0.0"});
    for (const char* other : {"no", "neither", "127.0.1.1", ""}) EXPECT_TRUE(names.addressesOf(other).isEmpty());

    write("192.0.2.1 studio");
    EXPECT_EQ(names.addressesOf("studio"), QList<QByteArray>{"192.0.2.1"});
    QFile::remove(folder.filePath("hosts"));
    EXPECT_TRUE(names.addressesOf("studio").isEmpty());
}

} // namespace
} // namespace vela
