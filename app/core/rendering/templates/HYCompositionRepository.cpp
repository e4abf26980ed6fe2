#include "app/core/rendering/templates/HYCompositionRepository.h"

#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/show/Show.h"
#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Locks.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <QDir>
#include <cmath>

namespace vela {

static qint64 majorVersion(double version) {
    return fromVariant<qint64>(version).value_or(0); // within bounds, whatever the file says
}

// Of the same major version, and not older. A stored version may be off by a rounding error.
static bool fits(double found, double asked) {
    return found - asked > -0.0001 && std::floor(found) == std::floor(asked);
}

// The user has imported a composition again, after changing it.
static bool isReadAnew(const HYCompositionTemplate& old, const HYCompositionTemplate& now) {
    return old.version() == now.version() && !now.compositionURL().isEmpty() &&
           old.compositionURL() == now.compositionURL();
}

// Without keeping the show, whose end must not come under a lock.
static bool isSame(const Weak<Show>& owner, const Ref<Show>& show) {
    return show && !owner.owner_before(show) && !show.owner_before(owner);
}

HYCompositionRepository::HYCompositionRepository(const QString& imports, const PackagePart& part)
    : imports_(imports), part_(part), templatesController_(make<HYCompositionTemplateArrayController>()) {}

void HYCompositionRepository::setup() {
    updateObserver_ = NotificationCenter::shared().observe(
        this, HYCompositionTemplateDidUpdateCompositionNotification, nullptr, [this](Notification& notification) {
            const QVariant value = notification.userInfo.value(HYCompositionTemplateNotificationTemplateKey);
            if (const auto updated = fromVariant<Template>(value).value_or(nullptr)) updateWithTemplate(updated, false);
        });
}

QString HYCompositionRepository::description() const {
    std::lock_guard lock(mutex_);
    QString text = QStringLiteral("%1 with %2 templates").arg(Object::description()).arg(templates_.size());
    for (const auto& [identifier, versions] : templateLookUpTable_) {
        text += '\n' + identifier;
        for (const auto& [major, known] : versions)
            text += QStringLiteral("\n\t%1: %2").arg(major).arg(known->description());
    }
    return text;
}

void HYCompositionRepository::waitUntilLoaded() const {
    const auto loaded = std::make_shared<Semaphore>();
    const Token token = templatesLoaded.observe(this, [loaded](bool) { loaded->give(); });
    if (!templatesLoaded()) loaded->take();
}

// ---- Adding

HYCompositionRepository::Template HYCompositionRepository::templateAtURL(const QUrl& url) const {
    return HYCompositionTemplate::withCompositionURL<HYCompositionTemplate>(url);
}

HYCompositionRepository::Template HYCompositionRepository::addTemplateAtURL(const QUrl& url) {
    auto added = templateAtURL(url);
    return added && addTemplate(added) ? added : nullptr;
}

HYCompositionRepository::Template HYCompositionRepository::addRemoteResourceTemplateAtURL(const QUrl& url,
                                                                                          const QString& uuid) {
    auto added = addTemplateAtURL(url);
    if (!added) return nullptr;
    added->isRemoteResource = true;
    added->isInstalled = true;
    added->remoteResourceUUID = uuid;
    return added;
}

bool HYCompositionRepository::updateWithTemplate(const Template& newTemplate, bool doRepositoryUpdate) {
    const QString identifier = newTemplate->compositionIdentifier();
    if (identifier.isEmpty()) {
        velaLog(LogLoading, 2,
                QStringLiteral("layer template %1 has no composition identifier").arg(newTemplate->description()));
        return false;
    }
    if (isImported(*newTemplate) && isReserved(identifier)) {
        velaLog(LogLoading, 1,
                QStringLiteral("An imported composition has the identifier of another one, and is left out: %1")
                    .arg(newTemplate->compositionURL().toLocalFile()));
        return false;
    }
    Template old;
    {
        std::lock_guard lock(mutex_);
        Template& place = templateLookUpTable_[identifier][majorVersion(newTemplate->version())];
        old = place;
        if (!old || old->version() < newTemplate->version() || isReadAnew(*old, *newTemplate) ||
            (isImported(*old) && !isImported(*newTemplate))) {
            place = newTemplate;
            if (!doRepositoryUpdate) return true;
            if (old) templates_.removeOne(Ref<Object>(old));
            replacedTemplates_.add(old);
            templates_.append(newTemplate);
            old = nullptr;
        }
    }
    if (!old) {
        updateList();
        return true;
    }
    velaLog(LogLoading, 2,
            QStringLiteral("tried to load a composition when an equal or newer one was already here when trying to add "
                           "layer template\n\tnew template = %1\n\told template = %2")
                .arg(newTemplate->description(), old->description()));
    return false;
}

bool HYCompositionRepository::isImported(const HYCompositionTemplate& known) const {
    return !imports_.isEmpty() && known.compositionURL().toLocalFile().startsWith(imports_ + '/');
}

bool HYCompositionRepository::isReserved(const QString& compositionIdentifier) const {
    std::lock_guard lock(mutex_);
    const auto versions = templateLookUpTable_.find(compositionIdentifier);
    return versions != templateLookUpTable_.end() &&
           std::ranges::any_of(versions->second, [this](const auto& entry) { return !isImported(*entry.second); });
}

void HYCompositionRepository::removeTemplate(const Template& known) {
    {
        std::lock_guard lock(mutex_);
        templates_.removeOne(Ref<Object>(known));
        const auto versions = templateLookUpTable_.find(known->compositionIdentifier());
        if (versions != templateLookUpTable_.end()) {
            std::erase_if(versions->second, [&](const auto& entry) { return entry.second == known; });
            if (versions->second.empty()) templateLookUpTable_.erase(versions);
        }
    }
    updateList();
}

void HYCompositionRepository::updateList() {
    if (!isMainThread()) {
        {
            std::lock_guard lock(mutex_);
            if (std::exchange(isListUpdateDue_, true)) return;
        }
        Queue::main().async([weak = weakOf(this)] {
            if (auto self = weak.lock()) self->updateList();
        });
        return;
    }
    QList<Ref<Object>> templates;
    {
        std::lock_guard lock(mutex_);
        isListUpdateDue_ = false;
        templates = templates_;
    }
    templatesController_->setContent(templates);
}

void HYCompositionRepository::loadTemplatesFromPaths(const QStringList& paths) {
    for (const QString& folder : paths)
        for (const QString& path : filesBelow(folder, fileExtensions())) addTemplateAtURL(QUrl::fromLocalFile(path));
}

// ---- Finding

HYCompositionRepository::Template HYCompositionRepository::templateWithIdentifier(const QString& identifier) const {
    {
        std::lock_guard lock(mutex_);
        for (const auto& entry : templates_)
            if (auto known = std::static_pointer_cast<HYCompositionTemplate>(entry); known->identifier() == identifier)
                return known;
    }
    for (const auto& replaced : replacedTemplates_.all())
        if (replaced->identifier() == identifier) return replaced;
    return nullptr;
}

HYCompositionRepository::Template
HYCompositionRepository::templateForCompositionIdentifier(const QString& compositionIdentifier) const {
    std::lock_guard lock(mutex_);
    const auto versions = templateLookUpTable_.find(compositionIdentifier);
    if (versions == templateLookUpTable_.end()) return nullptr;
    const auto& newest = versions->second.rbegin()->second;
    return newest->version() > 0 ? newest : nullptr;
}

HYCompositionRepository::Template
HYCompositionRepository::templateForCompositionIdentifier(const QString& compositionIdentifier, double version) const {
    std::lock_guard lock(mutex_);
    const auto versions = templateLookUpTable_.find(compositionIdentifier);
    if (versions == templateLookUpTable_.end()) return nullptr;
    Template best;
    double bestVersion = 0;
    for (const auto& [major, known] : versions->second) {
        const double found = known->version();
        if (found <= bestVersion || !fits(found, version)) continue;
        best = known;
        bestVersion = found;
    }
    return best;
}

HYCompositionRepository::Template HYCompositionRepository::templateForShow(const Ref<Show>& show,
                                                                           const QString& compositionIdentifier,
                                                                           std::optional<double> version) {
    auto found = version ? templateForCompositionIdentifier(compositionIdentifier, *version)
                         : templateForCompositionIdentifier(compositionIdentifier);
    if (found && version) return found;
    const bool isPasted = !found && show && !show->documentIsOpening();
    Template pasted;
    {
        std::lock_guard lock(mutex_);
        for (const auto& [owner, brought] : brought_) {
            if (brought->compositionIdentifier() != compositionIdentifier ||
                (version && !fits(brought->version(), *version)))
                continue;
            if (isPasted) pasted = brought;
            if (isSame(owner, show) && (!found || found->version() < brought->version())) found = brought;
        }
    }
    if (found || !pasted) return found;
    keepFor(show, pasted);
    return pasted;
}

void HYCompositionRepository::keepFor(const Ref<Show>& show, const Template& brought) {
    for (const Reach& reach : CompositionReach::of(*brought).all()) reach.wasRead(show);
    std::lock_guard lock(mutex_);
    // Those of a show that was closed stay, as the clipboard may name them, until another one brings the same.
    std::erase_if(brought_, [&](const auto& each) {
        return each.first.expired() && each.second->compositionIdentifier() == brought->compositionIdentifier();
    });
    brought_.emplace_back(show, brought);
}

QList<HYCompositionRepository::Template> HYCompositionRepository::templatesBroughtBy(const Ref<Show>& show) const {
    QList<Template> found;
    std::lock_guard lock(mutex_);
    for (const auto& [owner, brought] : brought_)
        if (isSame(owner, show)) found.append(brought);
    return found;
}

// ---- Categories

void HYCompositionRepository::addCategories(const QStringList& names) {
    std::lock_guard lock(mutex_);
    for (const QString& name : names)
        if (!availableCategories_.contains(name)) availableCategories_.append(name);
}

int HYCompositionRepository::getCategoryCount() const {
    std::lock_guard lock(mutex_);
    return int(availableCategories_.size());
}

int HYCompositionRepository::getSortIndexForCategory(const QString& name) const {
    std::lock_guard lock(mutex_);
    const qsizetype index = availableCategories_.indexOf(name);
    return int(index < 0 ? availableCategories_.size() : index);
}

QString HYCompositionRepository::getCategoryAtSortIndex(int index) const {
    std::lock_guard lock(mutex_);
    return availableCategories_.value(index);
}

// ---- Documents

Result<QVariantList> HYCompositionRepository::propertyListRepresentation(const QStringList& dependentUUIDs,
                                                                         const QString& directory) const {
    QVariantList entries;
    for (const QString& identifier : dependentUUIDs) {
        const auto used = templateWithIdentifier(identifier);
        if (!used) continue;
        // An import may have taken its place since.
        const auto newest = templateForCompositionIdentifier(used->compositionIdentifier(), used->version());
        const auto& stored = newest ? newest : used;
        const auto entry = stored->dictionaryRepresentation(directory);
        if (!entry) return entry.error();
        compositionReachWasStored(*stored);
        if (const QVariant one = *entry; !entries.contains(one)) entries.append(one);
    }
    return entries;
}

// The file of that name in the folder. Empty for names that lead elsewhere: documents come from anybody.
static QString fileInside(const QString& folder, const QString& name) {
    if (!isPlainFileName(name)) return {};
    const QString path = pathWithoutLinks(folder + '/' + name);
    return path.startsWith(pathWithoutLinks(folder) + '/') ? path : QString();
}

void HYCompositionRepository::addCompositionTemplates(const QVariantList& entries, const QString& directory,
                                                      const Ref<Show>& show) {
    for (const QVariant& value : entries) {
        const QVariantMap entry = value.toMap();
        const auto text = [&](const char* key) {
            return stringValue(entry.value(QLatin1String(key))).value_or(QString());
        };
        const QString identifier = text("compositionIdentifier");
        const double version = doubleValue(entry.value(QStringLiteral("version"))).value_or(0);
        if (templateForCompositionIdentifier(identifier, version)) continue;
        const QString path = fileInside(directory, text("filename"));
        const auto added = path.isEmpty() ? nullptr : templateAtURL(QUrl::fromLocalFile(path));
        if (!added) continue;
        added->isFromDocument = true;
        if (!identifier.isEmpty()) added->compositionIdentifier = identifier;
        replacedTemplates_.add(added);
        keepFor(show, added);
    }
}

Result<QVariantList>
HYCompositionRepository::propertyListRepresentationWithSavingDependencies(const QVariantMap& dependencies,
                                                                          const QString& documentLocation) const {
    if (part_.folder.isEmpty()) return Error(CocoaErrorDomain, 0);
    const QString folder = documentLocation + '/' + part_.folder;
    if (!QDir().mkpath(folder)) return posixError(EACCES, folder);
    return propertyListRepresentation(dependencies.value(part_.dependencies).toStringList(), folder);
}

bool HYCompositionRepository::addCompositionTemplatesFromPropertyList(const QVariantList& entries,
                                                                      const QString& documentLocation,
                                                                      const Ref<Show>& show) {
    if (part_.folder.isEmpty()) return false;
    addCompositionTemplates(entries, documentLocation + '/' + part_.folder, show);
    return true;
}

} // namespace vela
