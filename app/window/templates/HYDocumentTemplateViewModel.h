#pragma once

#include "app/window/templates/HYShowSettingsDocumentSegment.h"

#include <map>

namespace vela {

// All templates that can be read, by category and in the order in which they are offered: the user's, the
// application's and the downloadable ones. Main thread.
class HYDocumentTemplateViewModel {
public:
    using Category = HYDocumentTemplateCategorie;
    using Segments = QList<Ref<HYShowSettingsDocumentSegment>>;

    // Reads everything anew.
    void updateTemplates();
    // The categories that have templates, and the user's own in any case.
    const std::map<Category, Segments>& sectionsAttributes() const { return sections_; }
    static QString sectionTitle(Category category);

private:
    void fileRemoteTemplate(const Ref<NMRemoteResourcesPackage>& package);

    std::map<Category, Segments> sections_;
};

} // namespace vela
