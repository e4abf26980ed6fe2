#include "platform/ui/FileIcons.h"

#include "platform/data/FileTypes.h"

#include <QFileIconProvider>
#include <QFileInfo>
#include <QHash>
#include <QMimeDatabase>

namespace vela {

namespace {

class IconsByName : public QFileIconProvider {
public:
    using QFileIconProvider::icon;
    QIcon icon(const QFileInfo& file) const override { return file.isDir() ? icon(Folder) : kindOf(file).icon; }
    QString type(const QFileInfo& file) const override {
        return file.isFile() ? kindOf(file).description : QFileIconProvider::type(file);
    }

private:
    struct Kind {
        QIcon icon;
        QString description;
    };
    // A panel asks for all files of a folder, and again whenever something changes there.
    const Kind& kindOf(const QFileInfo& file) const {
        const QString extension = file.suffix();
        auto known = kinds_.constFind(extension);
        if (known == kinds_.cend()) {
            const QMimeType kind = QMimeDatabase().mimeTypeForFile("file." + extension, QMimeDatabase::MatchExtension);
            known = kinds_.insert(extension, {iconForKind(kind), kind.comment()});
        }
        return *known;
    }
    mutable QHash<QString, Kind> kinds_; // by extension
};

} // namespace

QMimeType kindOfFile(const QString& path) {
    const QFileInfo file(path);
    if (!file.exists()) return {};
    const QMimeDatabase kinds;
    if (file.isDir()) return kinds.mimeTypeForName("inode/directory");
    const auto byName = kinds.mimeTypesForFileName(path); // mostly a single one, and no disk has to wake up for it
    return byName.size() == 1 ? byName.first() : kinds.mimeTypeForFileNameAndData(path, beginningOfFile(path));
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
