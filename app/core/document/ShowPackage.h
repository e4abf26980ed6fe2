#pragma once

#include "platform/frames/PixelBuffer.h"
#include "platform/object/Result.h"

#include <functional>

namespace vela {

class HYCompositionRepository;

// The folder in which a show is stored, and its fixed files.
class ShowPackage {
public:
    static constexpr double CurrentFormatVersion = 3.2;
    static inline const QString Extension = QStringLiteral("hyshow");
    static inline const QString Type = QStringLiteral("com.nemba.vela.show");

    // A kind of composition that a show brings along.
    struct Compositions {
        QString key;    // of the entries in the document, and of their identifiers among a save's dependencies
        QString folder; // in the package
        HYCompositionRepository& repository;
    };
    // Filters, animations and layers: in the order in which they are read.
    static const std::vector<Compositions>& compositionKinds();
    // Returns when all their repositories have loaded what is installed.
    static void waitForTemplates();

    explicit ShowPackage(const QString& path);
    const QString& path() const { return path_; }
    QString name() const; // without the extension
    QString documentPath() const { return path_ + QStringLiteral("/Document.plist"); }
    QString formatPath() const { return path_ + QStringLiteral("/Format.plist"); }

    // Makes the folder with all but the show itself. Fails when something is there. Main thread.
    Result<void> writeBasicBundle(const PixelBufferRef& latestFrame) const;
    // Says that the package has the current format, and leaves the rest as it is.
    Result<void> markAsConverted() const;

    // Has `write` make a package of this name elsewhere, and puts that in this one's place. Whatever happens, at any
    // moment there is either all that was here before or all of the new one.
    Result<void> replaceWith(const std::function<Result<void>(const ShowPackage& fresh)>& write) const;

private:
    Result<void> writeQuickLookFiles(const PixelBufferRef& frame) const;

    QString path_;
};

} // namespace vela
