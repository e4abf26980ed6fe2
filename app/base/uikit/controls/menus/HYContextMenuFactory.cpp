#include "app/base/uikit/controls/menus/HYContextMenuFactory.h"

namespace vela {

Menu* HYContextMenuFactory::newFileAction(QStringList selectors, bool usesSingleSelector, QWidget* parent) {
    const std::pair<HYFileAction, QString> entries[] = {
        {HYFileAction::revealInFinder, QStringLiteral("Reveal in Files")},
        {HYFileAction::moveToTrash, QStringLiteral("Move to Trash")},
        {HYFileAction::rename, QStringLiteral("Rename")},
    };
    auto* menu = new Menu(QStringLiteral("File action menu"), parent);
    if (usesSingleSelector && selectors.size() == 1) selectors = {selectors[0], selectors[0], selectors[0]};
    for (const auto& [action, title] : entries) {
        if (selectors.isEmpty()) break;
        if (!menu->isEmpty()) menu->addSeparator();
        menu->addItem(title, selectors.takeFirst())->tag = int(action);
    }
    return menu;
}

} // namespace vela
