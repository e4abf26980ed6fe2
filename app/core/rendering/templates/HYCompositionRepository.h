#pragma once

#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/rendering/templates/HYCompositionTemplateArrayController.h"
#include "platform/object/WeakList.h"

#include <map>

namespace vela {

class Show;

// All templates of a kind. Of each composition the newest of every major version is kept; a document that was made with
// another one gets what fits. What a show brings along is kept apart: it serves that show alone, and never takes the
// place of what is shipped or installed. Safe from any thread; only `templatesController` belongs to the main thread
// and follows.
class HYCompositionRepository : public Object {
public:
    using Template = Ref<HYCompositionTemplate>;

    // Where a show's package has such compositions, and the list in which a save finds those that it needs.
    struct PackagePart {
        QString folder, dependencies;
    };
    // What lies in the folder `imports` may come from anybody, and takes the place of nothing that doesn't.
    explicit HYCompositionRepository(const QString& imports = {}, const PackagePart& part = {});

    Property<bool> templatesLoaded{this, "templatesLoaded"};
    void waitUntilLoaded() const;
    const Ref<HYCompositionTemplateArrayController>& templatesController() const { return templatesController_; }

    // Null when the file holds none of this kind.
    virtual Template templateAtURL(const QUrl& url) const;
    // Likewise, and when an equal or newer one is there.
    Template addTemplateAtURL(const QUrl& url);
    Template addRemoteResourceTemplateAtURL(const QUrl& url, const QString& uuid);
    // False when an equal or newer one is there from another file, or it has no composition identifier.
    bool addTemplate(const Template& newTemplate) { return updateWithTemplate(newTemplate, true); }
    bool updateWithTemplate(const Template& newTemplate, bool doRepositoryUpdate);
    void removeTemplate(const Template& known);
    // Whether an import can't have that identifier.
    bool isReserved(const QString& compositionIdentifier) const;
    // Every composition below the folders, one folder after the other.
    void loadTemplatesFromPaths(const QStringList& paths);

    // Finds a template also when a newer one has replaced it, as long as an open show uses it and is still to be saved.
    Template templateWithIdentifier(const QString& identifier) const;
    // The newest of all.
    virtual Template templateForCompositionIdentifier(const QString& compositionIdentifier) const;
    // Of the same major version, and not older.
    virtual Template templateForCompositionIdentifier(const QString& compositionIdentifier, double version) const;
    // The template of something that is stored in the show, or pasted into it: where nothing shipped or installed fits,
    // what the show has brought along, and for what is pasted also what another one has, which then is this one's, too.
    // Without a version it is the newest that is installed or that the show has brought along.
    Template templateForShow(const Ref<Show>& show, const QString& compositionIdentifier,
                             std::optional<double> version = {});
    QList<Template> templatesBroughtBy(const Ref<Show>& show) const;

    // In their order. A category that is there already stays where it is.
    void addCategories(const QStringList& names);
    int getCategoryCount() const; // nobody calls it yet
    // Behind all others for an unknown name.
    int getSortIndexForCategory(const QString& name) const;
    QString getCategoryAtSortIndex(int index) const; // null beyond the end; only tests call it

    // Writes the compositions that a document needs into its folder and answers what it stores of them. Unknown
    // identifiers are left out.
    Result<QVariantList> propertyListRepresentation(const QStringList& dependentUUIDs,
                                                    const QString& compositionDirectory) const;
    // The way back.
    void addCompositionTemplates(const QVariantList& entries, const QString& directory, const Ref<Show>& show);

    // What a document package needs; `dependencies` has a list of identifiers for each kind of template.
    virtual void determineSavingDependencies(QVariantMap&) const {}
    Result<QVariantList> propertyListRepresentationWithSavingDependencies(const QVariantMap& dependencies,
                                                                          const QString& documentLocation) const;
    // False for a kind that has no place in packages.
    bool addCompositionTemplatesFromPropertyList(const QVariantList& entries, const QString& documentLocation,
                                                 const Ref<Show>& show);

    QString description() const override;

protected:
    void setup() override;
    virtual QStringList fileExtensions() const { return {QStringLiteral("hylayer"), QStringLiteral("qtz")}; }

private:
    bool isImported(const HYCompositionTemplate& known) const;
    void updateList();
    void keepFor(const Ref<Show>& show, const Template& brought);

    const QString imports_;
    const PackagePart part_;
    const Ref<HYCompositionTemplateArrayController> templatesController_;
    Token updateObserver_;
    WeakList<HYCompositionTemplate> replacedTemplates_; // and those that shows have brought along

    mutable std::mutex mutex_;                                          // for the rest
    std::map<QString, std::map<qint64, Template>> templateLookUpTable_; // by composition identifier and major version
    QList<Ref<Object>> templates_;                                      // what the list is to show
    std::vector<std::pair<Weak<Show>, Template>> brought_;
    bool isListUpdateDue_ = false;
    QStringList availableCategories_;
};

} // namespace vela
