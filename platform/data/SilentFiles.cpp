#include "platform/data/SilentFiles.h"

#include "platform/data/FileLooks.h"
#include "platform/threads/MainThread.h"

#include <QThread>
#include <filesystem>
#include <private/qfsfileengine_p.h>

namespace vela {

namespace {

// A file that can't be looked at. The class below it refuses everything.
class SilentFile : public QAbstractFileEngine {
public:
    explicit SilentFile(const QString& path) : path_(path) {}

    bool open(QIODevice::OpenMode, std::optional<QFile::Permissions>) override {
        setError(QFile::OpenError, QStringLiteral("The disk of the file doesn't answer."));
        return false;
    }
    bool isRelativePath() const override { return false; }
    QString fileName(FileName kind) const override {
        const qsizetype end = path_.lastIndexOf(u'/');
        switch (kind) {
        case DefaultName:
        case AbsoluteName:
            return path_;
        case BaseName:
            return path_.mid(end + 1);
        case PathName:
        case AbsolutePathName:
            return path_.first(std::max<qsizetype>(end, 1));
        default: // takes a look
            return {};
        }
    }

private:
    const QString path_;
};

// A folder without the silent volumes that are mounted in it: whoever lists it looks at each entry.
class FolderOfVolumes : public QFSFileEngine {
public:
    FolderOfVolumes(const QString& path, const QStringList& silent) : QFSFileEngine(path) {
        std::error_code error;
        std::filesystem::directory_iterator entry(QFile::encodeName(path).toStdString(), error);
        for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
            const QString name = QFile::decodeName(entry->path().filename().c_str());
            if (!silent.contains(name)) names_.append(name);
        }
    }

#if QT_VERSION < QT_VERSION_CHECK(6, 8, 0)
    Iterator* beginEntryList(QDir::Filters filters, const QStringList& patterns) override {
        return new Names(names_, filters, patterns);
    }
#else
    IteratorUniquePtr beginEntryList(const QString& path, QDirListing::IteratorFlags filters,
                                     const QStringList& patterns) override {
        return std::make_unique<Names>(names_, path, filters, patterns);
    }
#endif

private:
    class Names : public Iterator {
    public:
        template <typename... Given>
        explicit Names(const QStringList& names, const Given&... given) : Iterator(given...), names_(names) {}
        QString currentFileName() const override { return names_.value(next_ - 1); }
        // Each Qt calls either the first or the other two.
        bool advance() { return ++next_ <= names_.size(); }
        bool hasNext() const { return next_ < names_.size(); }
        QString next() { return ++next_, currentFilePath(); }

    private:
        const QStringList names_;
        qsizetype next_ = 0;
    };

    QStringList names_;
};

class SilentFiles : public QAbstractFileEngineHandler {
    using Engine = decltype(std::declval<QAbstractFileEngineHandler>().create({})); // some pointer

public:
    Engine create(const QString& path) const override {
        static thread_local bool isAsking = false; // what the answer itself looks at is near
        if (isAsking || !path.startsWith(u'/') || !isInHaste()) return nullptr;
        isAsking = true;
        const bool isSilent = isSilentFile(path);
        const QStringList volumes = isSilent ? QStringList() : silentVolumesIn(path);
        isAsking = false;
        if (isSilent) return Engine(new SilentFile(path));
        return volumes.isEmpty() ? nullptr : Engine(new FolderOfVolumes(path, volumes));
    }

private:
    // One folder that hangs would keep a file panel from showing those beside it, and from closing.
    static bool isInHaste() { return isMainThread() || QThread::currentThread()->inherits("QFileInfoGatherer"); }
};

} // namespace

std::shared_ptr<void> keepQtFromSilentFiles() {
    return std::make_shared<SilentFiles>();
}

} // namespace vela
