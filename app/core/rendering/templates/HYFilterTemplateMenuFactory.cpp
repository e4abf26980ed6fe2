#include "app/core/rendering/templates/HYFilterTemplateMenuFactory.h"

#include "platform/ui/Menu.h"

namespace vela {

std::unique_ptr<Menu>
HYFilterTemplateMenuFactory::menu(const QList<Ref<HYFilterTemplate>>& fromFilterTemplates,
                                  std::function<void(const Ref<HYFilterTemplate>&)> selectionHandler) {
    auto menu = std::make_unique<Menu>();
    bool hasSeparator = false;
    for (const auto& filter : fromFilterTemplates) {
        if (filter->fromSystem() && !std::exchange(hasSeparator, true)) menu->addSeparator();
        MenuItem* item = menu->addItem(filter->name());
        item->representedObject = toVariant(filter);
        item->setHandler([filter, selectionHandler](MenuItem&) { selectionHandler(filter); });
    }
    return menu;
}

} // namespace vela
