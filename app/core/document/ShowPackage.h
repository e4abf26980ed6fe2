#pragma once

#include "app/core/document/ShowContents.h"
#include "platform/object/Result.h"

#include <functional>

namespace vela {

class HYCompositionRepository;

// The folder in which a show is stored, and its fixed files. From any thread.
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
    // The name, with the place of the package when it is not the only one of these names.
    QString nameAmong(const QStringList& names) const;
    QString documentPath() const { return path_ + QStringLiteral("/Document.plist"); }
    QString formatPath() const { return path_ + QStringLiteral("/Format.plist"); }

    // Says that the package has the current format, and leaves the rest as it is.
    Result<void> markAsConverted() const;

    // Puts the show in this one's place. At any moment there is either all that was here before or all of the new one.
    // Where the show was stored before, its media stay. Fails with ESTALE when another show is there than the one to be
    // replaced, and with ENOENT when none is. Answers the fingerprint of what was stored. Of the media those stay in
    // the contents that it holds.
    Result<QByteArray> store(ShowContents& contents, MediaProgress& progress) const;
    // Tells the stored show from any other that is put in its place. Empty when there is none.
    QByteArray fingerprint() const;
    // What the file of a composition holds that the document lists; empty when it is not there. None when its name or a
    // link leads out of the package: documents come from anybody.
    std::optional<QByteArray> compositionFile(const QString& folder, const QString& name) const;

    // Has `write` make a package of this name elsewhere, and puts that in this one's place.
    using Write = std::function<Result<void>(const ShowPackage& fresh)>;
    Result<void> replaceWith(const Write& write) const { return build(write, &ShowPackage::giveWayTo); }

private:
    Result<void> writeBasicBundle(const PixelBufferRef& latestFrame) const;
    Result<void> writeQuickLookFiles(const PixelBufferRef& frame) const;
    Result<void> writeCompositions(const Compositions& kind, const ShowContents& contents, bool staysInPlace,
                                   QVariantMap& document) const;
    Result<QStringList> listedCompositions() const; // by the document: their files, from the package on
    Result<void> build(const Write& write, Result<void> (ShowPackage::*finish)(const ShowPackage& fresh) const) const;
    Result<void> giveWayTo(const ShowPackage& fresh) const;
    Result<void> takeOver(const ShowPackage& fresh) const;

    QString path_;
};

} // namespace vela
