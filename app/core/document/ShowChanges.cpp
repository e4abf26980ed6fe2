#include "app/core/document/ShowChanges.h"

#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowGatherer.h"
#include "app/core/document/ShowSaver.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/sources/HYSource.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

constexpr double Pause = 2;          // s between two looks, at least …
constexpr double PauseForEach = 100; // … and so many times as long as a look takes

// What changes without a hand, such as where a film was found, and what only tells how the show is looked at.
bool counts(const QString& key) {
    static const QSet<QString> others{"volatileState",
                                      "uniqueIdentifier",
                                      "formerIdentifiers",
                                      "hyIn_DocumentIdentifier",
                                      "desktopChoice",
                                      "nameFallback",
                                      "deviceName",
                                      "initiallyLive",
                                      "fileURL",
                                      "documentRelativePath",
                                      "mediaFolderRelativePath",
                                      "isExpanded",
                                      "filtersExpanded",
                                      "UIStateOfParameterViews",
                                      "DetailsViewIsCollapsed",
                                      "DetailsViewIsDetached",
                                      "editSetting"};
    return !others.contains(key);
}

// Which sources the monitors of both multiviews show, and how. It lies among the state of the windows.
QVariantMap arrangementIn(const QVariantMap& show) {
    const QVariantMap windows = show.value("volatileState").toMap();
    return {{"column", windows["windowControllerVolatileState"].toMap()["multiView"]},
            {"panel", windows["MultiviewPanel"].toMap()["MultiviewData"]}};
}

// Whoever only looks at the multiview has changed nothing, though its empty monitors make hidden placeholders. Where
// something else shows one of those, that differs.
QVariantList withoutNewPlaceholders(QVariantList sources, const QVariantList& stored) {
    QSet<QString> known;
    for (const QVariant& source : stored) known.insert(source.toMap()["identifier"].toString());
    sources.removeIf([&](const QVariant& source) {
        const QVariantMap one = source.toMap();
        return one["compositionIdentifier"] == HYPlaceholderCompositionIdentifier &&
               one["hideFromSourceRepository"].toBool() && !known.contains(one["identifier"].toString());
    });
    return sources;
}

} // namespace

static QString differenceOfMaps(const QVariantMap& one, const QVariantMap& other) {
    auto a = one.begin(), b = other.begin();
    for (;; ++a, ++b) {
        while (a != one.end() && !counts(a.key())) ++a;
        while (b != other.end() && !counts(b.key())) ++b;
        if (a == one.end() || b == other.end()) break;
        if (a.key() != b.key()) return '/' + std::min(a.key(), b.key());
        if (const QString inside = differenceOfShows(*a, *b); !inside.isNull()) return '/' + a.key() + inside;
    }
    if (a != one.end()) return '/' + a.key();
    return b != other.end() ? '/' + b.key() : QString();
}

QString differenceOfShows(const QVariant& one, const QVariant& other) {
    if (one.typeId() == QMetaType::QVariantMap && other.typeId() == QMetaType::QVariantMap)
        return differenceOfMaps(one.toMap(), other.toMap());
    if (one.typeId() != QMetaType::QVariantList || other.typeId() != QMetaType::QVariantList)
        return one == other ? QString() : QStringLiteral("");
    const QVariantList a = one.toList(), b = other.toList();
    for (qsizetype index = 0; index < std::min(a.size(), b.size()); ++index)
        if (const QString inside = differenceOfShows(a[index], b[index]); !inside.isNull())
            return '/' + QString::number(index) + inside;
    return a.size() == b.size() ? QString() : '/' + QString::number(std::min(a.size(), b.size()));
}

ShowContents ShowChanges::contents() const {
    const ShowPackage package(document_.fileURL().toLocalFile());
    return ShowGatherer(document_, document_.stored(), package).gatherShow(document_.uniqueIdentifier());
}

QVariantMap ShowChanges::gather() const {
    return contents().propertyList;
}

void ShowChanges::setStored(std::optional<QVariantMap> propertyList) {
    requireMainThread();
    if (propertyList && storedArrangement_) storedArrangement_ = arrangementIn(*propertyList);
    stored_ = std::move(propertyList);
    document_.undo->isEdited = !stored_; // also tells that it was saved
    lookAgainAfter({});
}

bool ShowChanges::areThere(const ShowContents* gathered) {
    requireMainThread();
    if (document_.isClosed()) return false;
    const double begin = hostSeconds();
    const bool isStored = stored_ && !document_.saver().isDeleted();
    const QString found = isStored ? differenceFrom(gathered ? gathered->propertyList : gather()) : QStringLiteral("");
    const bool areThere = !found.isNull();
    if (document_.undo->isEdited() != areThere) {
        if (areThere) velaLog(LogUndo, 3, QStringLiteral("The show differs from what is stored: ") + found);
        document_.undo->isEdited = areThere;
    }
    if (!gathered) lookAgainAfter(Seconds(hostSeconds() - begin));
    return areThere;
}

QString ShowChanges::differenceFrom(const QVariantMap& now) {
    QVariantMap compared = now;
    compared["sources"] = withoutNewPlaceholders(now["sources"].toList(), (*stored_)["sources"].toList());
    const QString found = differenceOfShows(*stored_, compared);
    if (!found.isNull() || !storedArrangement_) return found;
    const QVariantMap arrangement = arrangementIn(now);
    for (const QString& place : arrangement.keys()) {
        QVariant& stored = (*storedArrangement_)[place];
        if (!stored.isValid()) stored = arrangement[place]; // it has just been opened for the first time
        if (stored != arrangement[place]) return QStringLiteral("/multiview/") + place;
    }
    return {};
}

void ShowChanges::windowsWereShown() {
    if (storedArrangement_) return;
    QVariantMap windows;
    for (const auto& attachment : document_.attachments()) attachment->write(windows, false);
    storedArrangement_ = arrangementIn(windows);
}

void ShowChanges::lookAgainAfter(Seconds duration) {
    nextLook_ = Timer::once(Queue::main(), std::max(Seconds(Pause), duration * PauseForEach), [this] { areThere(); });
}

} // namespace vela
