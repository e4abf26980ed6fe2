#include "platform/ui/FileIcons.h"

#include <QFileIconProvider>
#include <QFileInfo>
#include <QMimeDatabase>

namespace vela {

namespace {

class IconsByName : public QFileIconProvider {
public:
    using QFileIconProvider::icon;
    QIcon icon(const QFileInfo& file) const override { return file.isDir() ? icon(Folder) : iconForKind(kindOf(file)); }
    QString type(const QFileInfo& file) const override {
        return file.isFile() ? kindOf(file).comment() : QFileIconProvider::type(file);
    }

private:
    static QMimeType kindOf(const QFileInfo& file) {
        return QMimeDatabase().mimeTypeForFile(file.fileName(), QMimeDatabase::MatchExtension);
    }
};

} // namespace

QMimeType kindOfFile(const QString& path) {
    const QFileInfo file(path);
    return file.exists() ? QMimeDatabase().mimeTypeForFile(file) : QMimeType();
}

QIcon iconForKind(const QMimeType& kind) {
    if (!kind.isValid()) return {};
    const bool isFolder = kind.inherits("inode/directory");
    const QIcon general = iconsByName().icon(isFolder ? QFileIconProvider::Folder : QFileIconProvider::File);
    return QIcon::fromTheme(kind.iconName(), QIcon::fromTheme(kind.genericIconName(), general));
}

QAbstractFileIconProvider& iconsByName() {
    static auto& provider = *new IconsByName; // each one reads the icons anew, and they are never freed
    return provider;
}

} // namespace vela
