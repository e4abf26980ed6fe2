#pragma once

#include "app/core/sources/templates/HYSourceTemplate.h"
#include "platform/object/ListController.h"

#include <vector>

namespace vela {

class HYCompositionRepository;

struct SourceTemplateCategory {
    QString categoryKey, displayName;
    qint64 sortOrder;
};

// All that the user can make a source from: the kinds' templates and the animations, under the headers of their
// categories. The list is made anew, with new templates, whenever something changes that may enable or add one. Main
// thread.
class HYSourceTemplatesRepository : public Object {
public:
    static HYSourceTemplatesRepository& sharedSourceTemplatesRepository();
    static const QList<SourceTemplateCategory>& standardSourceCategories(); // from any thread
    explicit HYSourceTemplatesRepository(Ref<HYCompositionRepository> animations);

    // Of HYSourceTemplate, by category, then by their order and name.
    const Ref<ListController> sourceTemplatesArrayController = make<ListController>();
    // The categories in use, in the order of their first templates.
    QList<SourceTemplateCategory> sourceCategories() const { return categories_; }
    // The first that was registered for it, whatever the list's filter; null without one.
    Ref<HYSourceTemplate> templateWithTypeIdentifier(const QString& typeIdentifier) const;
    // The one that was dragged, by its `pasteboardPropertyList`; null for what names none that makes a source.
    Ref<HYSourceTemplate> templateWithPasteboardPropertyList(const QVariant& dragged) const;

    void loadSourceTemplates();

protected:
    void setup() override;

private:
    qint64 sortOrderOfCategory(const QString& categoryKey);

    const Ref<HYCompositionRepository> animations_;
    QList<SourceTemplateCategory> categories_;
    std::vector<Token> observers_;
};

} // namespace vela
