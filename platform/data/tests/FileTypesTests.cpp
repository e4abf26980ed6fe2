#include "platform/data/FileTypes.h"
#include "platform/data/Files.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {
namespace {

TEST(FileTypes, GoByExtensionAndThenByContent) {
    const QTemporaryDir folder;
    for (const char* name : {"plain", "show.hyshow", "odd.mov"}) QDir(folder.path()).mkdir(name);
    const QByteArray png("\x89PNG\r\n\x1a\n\0\0\0\rIHDR", 16);
    struct {
        const char* name;
        QByteArray content;
        const char* type;
    } cases[] = {
        {"a.JPG", "", "public.jpeg"},
        {"list.m3u8", "", "public.m3u-playlist"},
        {"picture", png, "public.png"},
        {"b.unknown", png, "public.png"},
        {"c.hyshow", "not a folder", "public.plain-text"},
        {"d", QByteArray("\0\1\2\3", 4), "public.data"},
        {"layer.hylayer", "", "com.nemba.vela.layer"},
    };
    for (auto& [name, content, type] : cases) {
        ASSERT_TRUE(writeFileAtomically(folder.filePath(name), content));
        EXPECT_EQ(typeIdentifierOfFile(folder.filePath(name)), type) << name;
    }
    EXPECT_EQ(typeIdentifierOfFile(folder.filePath("plain")), "public.folder");
    EXPECT_EQ(typeIdentifierOfFile(folder.filePath("show.hyshow")), "com.nemba.vela.show");
    EXPECT_EQ(typeIdentifierOfFile(folder.filePath("odd.mov")), "public.folder");
    EXPECT_EQ(typeIdentifierOfFile(folder.filePath("none.mov")), QString());
}

TEST(FileTypes, ConformThroughTheirParents) {
    const std::pair<const char*, const char*> related[] = {
        {"com.nemba.vela.layer", "com.apple.quartz-composer-composition"},
        {"public.mpeg-2-video", "public.audiovisual-content"},
        {"public.m3u-playlist", "public.playlist"},
        {"com.example.unknown", "com.example.unknown"}};
    for (auto& [type, ancestor] : related) EXPECT_TRUE(typeConformsTo(type, ancestor)) << type;
    const std::pair<const char*, const char*> strangers[] = {{"public.m3u-playlist", "public.audiovisual-content"},
                                                             {"com.apple.quartz-composer-composition", "public.movie"},
                                                             {"public.image", "public.png"},
                                                             {"", ""},
                                                             {"com.example.unknown", "public.data"}};
    for (auto& [type, ancestor] : strangers) EXPECT_FALSE(typeConformsTo(type, ancestor)) << type;
    EXPECT_TRUE(extensionsOfType("public.audiovisual-content").contains("mp3"));
    EXPECT_FALSE(extensionsOfType("public.audiovisual-content").contains("m3u"));
    EXPECT_EQ(extensionsOfType("com.nemba.vela.show"), QStringList{"hyshow"});
}

} // namespace
} // namespace vela
