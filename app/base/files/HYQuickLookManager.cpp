#include "app/base/files/HYQuickLookManager.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Files.h"
#include "platform/graphics/PictureFile.h"
#include "platform/ui/Images.h"

#include <QBuffer>
#include <QFile>
#include <QImageReader>
#include <QPixmap>
#include <filesystem>

namespace vela {

// No larger than the lists need it, which takes a fraction of the time. It is shown before anybody opens the show.
static QImage readPicture(const QString& path) {
    constexpr QSize largest(640, 360);
    constexpr qint64 largestFile = 64 << 20;
    QByteArray bytes = readFile(path, largestFile).valueOr({});
    if (namesOtherFiles(bytes)) return {};
    QBuffer file(&bytes);
    QImageReader reader(&file);
    if (const QSize size = reader.size(); size.width() > largest.width() || size.height() > largest.height())
        reader.setScaledSize(size.scaled(largest, Qt::KeepAspectRatio));
    return reader.read();
}

QImage HYQuickLookManager::readQuickLookFilesFrom(const QString& path, QuickLookImageType type) {
    const QByteArray kind = type == QuickLookImageType::Thumbnail ? "Thumbnail" : "Preview";
    const QString folder = path + QStringLiteral("/QuickLook");
    std::error_code error;
    std::filesystem::directory_iterator entry(QFile::encodeName(folder).toStdString(), error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        const std::string name = entry->path().filename().string();
        if (name.find(kind.constData()) != std::string::npos)
            return readPicture(QFile::decodeName(entry->path().string().c_str()));
    }
    if (error) {
        HYDiagnostics::shared().reportErrorWithMessage(
            QStringLiteral("Quick look reading failed with error - %1.")
                .arg(posixError(error.value(), folder).localizedDescription()));
    }
    return {};
}

QImage HYQuickLookViewModel::readImage(const QString& path) const {
    for (QuickLookImageType type : imagePriorities) {
        QImage image = HYQuickLookManager::readQuickLookFilesFrom(path, type);
        if (!image.isNull()) return image;
    }
    return {};
}

QIcon HYQuickLookViewModel::iconOf(const QImage& image) const {
    if (!image.isNull()) return QIcon(QPixmap::fromImage(image));
    return fallbackImageName.isEmpty() ? QIcon() : imageNamed(fallbackImageName);
}

QIcon HYQuickLookViewModel::fetchQuickLookDocumentRepresentationImage(
    const QString& path, const std::function<void(const QIcon&)>& late) const {
    std::function<void(const QImage&)> tellLate;
    if (late) tellLate = [model = *this, late](const QImage& image) { late(model.iconOf(image)); };
    const auto read = [model = *this, path] { return model.readImage(path); };
    return iconOf(lookAtFile(path, briefPatience, read, tellLate).value_or(QImage()));
}

} // namespace vela
