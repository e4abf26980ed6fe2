#include "app/window/templates/HYDocumentTemplateViewModel.h"

#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/window/templates/HYDocumentTemplateManager.h"

namespace vela {

namespace {

using Category = HYDocumentTemplateCategorie;
using Segment = HYShowSettingsDocumentSegment;

Category categoryOfType(const QStringList& parts) {
    static const QStringList names{"userdefined", "quickstart", "layerdesigns", "tutorials", "genres", "inspriation"};
    return templateCategory(names.indexOf(parts.last())).value_or(Category::genres);
}

} // namespace

QString HYDocumentTemplateViewModel::sectionTitle(Category category) {
    static const QStringList titles{"Your Templates", "Quick Start", "Layer Designs", "Tutorials",
                                    "Genres",         "Inspiration", "Content"};
    return titles[int(category)];
}

void HYDocumentTemplateViewModel::updateTemplates() {
    sections_.clear();
    for (const auto& package : NMRemoteResourcesController::shared().packages()) fileRemoteTemplate(package);

    const auto& manager = HYDocumentTemplateManager::shared();
    Segments& own = sections_[Category::userDefined];
    own.clear(); // no package is the user's
    for (const QUrl& url : manager.readInUserTemplates())
        if (const auto segment = Segment::withURL(url)) own += *segment;
    for (const QUrl& url : manager.readInBundledTemplates())
        if (const auto segment = Segment::withURL(url).valueOr(nullptr); segment && segment->browserCategory)
            sections_[*segment->browserCategory] += segment;

    for (auto& [category, segments] : sections_) {
        if (category == Category::userDefined)
            std::ranges::stable_sort(segments, {}, [](const auto& segment) { return segment->fileURL.fileName(); });
        else
            std::ranges::stable_sort(segments, {}, [](const auto& segment) { return segment->browserSortorder; });
    }
}

void HYDocumentTemplateViewModel::fileRemoteTemplate(const Ref<NMRemoteResourcesPackage>& package) {
    if (package->type().count('.') >= 3) package->type = package->type().section('.', 0, -2);
    if (!package->isTemplate()) return;
    const Category category = categoryOfType(package->type().split('.', Qt::SkipEmptyParts));
    package->type = package->type() + '.' + package->identifier;
    sections_[category] += Segment::withPackage(package);
}

} // namespace vela
