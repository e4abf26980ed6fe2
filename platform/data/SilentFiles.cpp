#include "platform/data/SilentFiles.h"

#include "platform/data/FileLooks.h"
#include "platform/threads/MainThread.h"

#include <QDateTime>
#include <QThread>
#include <array>
#include <filesystem>
#include <future>
#include <private/qfsfileengine_p.h>
#include <thread>

namespace vela {

namespace {

constexpr Seconds slowestAnswer(1); // of a volume that works, such as a share at the other end of a long line

// Waits for the answer of a slow volume. Nobody may touch a silent one: that would hold up those that lie beside it.
bool isSilentForLong(const QString& path) {
    while (isSilentFile(path)) {
        if (silenceOfFile(path) > slowestAnswer) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
}

// What `look` answers, on another thread if the file is far. Nothing once its volume is silent. A slow one, or a disk
// that has to wake up, is waited for: its files must never be taken for names that are free.
template <typename Look, typename Answer = std::invoke_result_t<Look>>
std::optional<Answer> lookUnlessSilent(const QString& path, Look look) {
    if (!isFarFile(path)) return look();
    if (isSilentForLong(path)) return std::nullopt;
    const auto answer = std::make_shared<std::promise<Answer>>();
    auto awaited = answer->get_future();
    Queue(QStringLiteral("farFile")).async([answer, look = std::move(look)] { answer->set_value(look()); });
    while (awaited.wait_for(briefPatience) == std::future_status::timeout)
        if (isSilentForLong(path)) return std::nullopt;
    return awaited.get();
}

// A file on a volume that may fall silent at any moment, or a folder in which there may be such files. Another thread
// looks at what is far. While its volume is silent it is missing.
class FarFile : public QFSFileEngine {
#if QT_VERSION < QT_VERSION_CHECK(6, 8, 0)
    using Time = FileTime;
#else
    using Time = QFile::FileTime;
#endif

public:
    // The thread that reads a folder hands this on to the main one.
    explicit FarFile(const QString& path) : QFSFileEngine(path), path_(path) {
        if (!isMainThread()) readFacts();
    }

    bool open(QIODevice::OpenMode mode, std::optional<QFile::Permissions> permissions) override {
        if (readFacts()) return QFSFileEngine::open(mode, permissions);
        setError(QFile::OpenError, QStringLiteral("The disk of the file doesn't answer."));
        return false;
    }
    FileFlags fileFlags(FileFlags type) const override {
        return facts(type & Refresh).flags & type;
    }
    qint64 size() const override {
        return handle() < 0 ? facts().size : QFSFileEngine::size();
    }
    QDateTime fileTime(Time time) const override {
        return facts().times[size_t(time)];
    }
    QString owner(FileOwner who) const override {
        return look([who](const QFSFileEngine& file) { return file.owner(who); }).value_or(QString());
    }
    uint ownerId(FileOwner who) const override {
        return look([who](const QFSFileEngine& file) { return file.ownerId(who); }).value_or(uint(-2)); // nobody
    }
    QString fileName(FileName kind) const override {
        switch (kind) {
        case DefaultName:
        case BaseName:
        case PathName:
        case AbsoluteName:
        case AbsolutePathName:
            return QFSFileEngine::fileName(kind);
        default: // takes a look
            return look([kind](const QFSFileEngine& file) { return file.fileName(kind); }).value_or(QString());
        }
    }

#if QT_VERSION < QT_VERSION_CHECK(6, 8, 0)
    Iterator* beginEntryList(QDir::Filters filters, const QStringList& patterns) override {
        return new Names(path_, filters, patterns);
    }
#else
    IteratorUniquePtr beginEntryList(const QString& path, QDirListing::IteratorFlags filters,
                                     const QStringList& patterns) override {
        return std::make_unique<Names>(path_, path, filters, patterns);
    }
#endif

private:
    struct Facts {
        FileFlags flags;
        qint64 size = 0;
        std::array<QDateTime, 4> times; // of all kinds
    };

    template <typename Look> std::optional<std::invoke_result_t<Look, const QFSFileEngine&>> look(Look ask) const {
        return lookUnlessSilent(path_, [path = path_, ask] { return ask(QFSFileEngine(path)); });
    }
    bool readFacts() const {
        facts_ = look([](const QFSFileEngine& file) {
            Facts facts{file.fileFlags(FileInfoAll), file.size(), {}};
            for (size_t kind = 0; kind < facts.times.size(); ++kind) facts.times[kind] = file.fileTime(Time(kind));
            return facts;
        });
        return facts_.has_value();
    }
    Facts facts(bool anew = false) const {
        if (anew || !facts_) readFacts();
        return facts_.value_or(Facts());
    }

    // What the folder holds, piece by piece, as it may be long. What can't be known is left out: the thread that reads
    // the folder touches each file by itself right after that, when the system still remembers what it has answered
    // here.
    class Names : public Iterator {
    public:
        template <typename... Given>
        explicit Names(const QString& folder, const Given&... given) : Iterator(given...), folder_(folder) {}
        QString currentFileName() const override { return names_.value(next_ - 1); }
        // Each Qt calls either the first or the other two.
        bool advance() { return hasNext() && ++next_; }
        bool hasNext() const {
            for (;; ++next_) {
                if (next_ == names_.size()) names_ += more();
                if (next_ == names_.size() || isKnown(folder_ + u'/' + names_[next_])) return next_ < names_.size();
            }
        }
        QString next() { return ++next_, currentFilePath(); }

    private:
        struct Reading {
            std::optional<std::filesystem::directory_iterator> place;
            std::error_code error;
        };
        static bool isKnown(const QString& path) {
            const auto touch = [name = QFile::encodeName(path).toStdString()] {
                std::error_code error;
                return std::filesystem::status(name, error).type();
            };
            return lookUnlessSilent(path, touch).has_value();
        }
        QStringList more() const {
            const auto read = [folder = folder_, reading = reading_] {
                auto& [place, error] = *reading;
                if (!place) place.emplace(QFile::encodeName(folder).toStdString(), error);
                QStringList names;
                for (; names.size() < 200 && !error && *place != std::filesystem::directory_iterator();
                     place->increment(error))
                    names.append(QFile::decodeName((*place)->path().filename().c_str()));
                return names;
            };
            return lookUnlessSilent(folder_, read).value_or(QStringList());
        }

        const QString folder_;
        const std::shared_ptr<Reading> reading_ = std::make_shared<Reading>(); // of one look at a time
        mutable QStringList names_;
        mutable qsizetype next_ = 0;
    };

    const QString path_;
    mutable std::optional<Facts> facts_;
};

class FarFiles : public QAbstractFileEngineHandler {
    using Engine = decltype(std::declval<QAbstractFileEngineHandler>().create({})); // some pointer

public:
    Engine create(const QString& path) const override {
        static thread_local bool isAsking = false; // what the answer itself looks at is near
        if (isAsking || !path.startsWith(u'/')) return nullptr;
        // One folder that hangs would keep a file panel from showing those beside it, and from closing.
        const bool readsForPanel = QThread::currentThread()->inherits("QFileInfoGatherer");
        if (!readsForPanel && !isMainThread()) return nullptr;
        isAsking = true;
        const bool mayHang = readsForPanel || isFarFile(path) || holdsFarVolumes(path);
        isAsking = false;
        return mayHang ? Engine(new FarFile(path)) : nullptr;
    }
};

} // namespace

std::shared_ptr<void> keepQtFromSilentFiles() {
    return std::make_shared<FarFiles>();
}

} // namespace vela
