#pragma once

#include "app/core/rendering/templates/HYFilterTemplate.h"

#include <memory>

namespace vela {

class Menu;

class HYFilterTemplateMenuFactory {
public:
    // A menu of the filters in the given order, with a line before the application's own ones.
    static std::unique_ptr<Menu> menu(const QList<Ref<HYFilterTemplate>>& fromFilterTemplates,
                                      std::function<void(const Ref<HYFilterTemplate>&)> selectionHandler);
};

} // namespace vela
