#include "ViewCommands.h"

#include "app/core/layers/AttributeClipboard.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Menu.h"

namespace vela {

Token observeOnMain(Object& subject, const QString& keyPath, Block block) {
    return subject.observe(keyPath, 0, [block](const Change&) { dispatch_async_to_main_if_needed(block); });
}

void nameUndoStep(const Weak<Show>& show, const QString& name) {
    const auto open = show.lock();
    const auto undo = open ? open->undoManager() : nullptr;
    if (undo && undo->groupingLevel() > 0) undo->setActionName(name);
}

Menu* newContextMenu(QWidget* parent) {
    auto* menu = new Menu({}, parent);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    return menu;
}

MenuItem* addCommand(Menu& menu, const QString& title, Block command, bool isEnabled) {
    MenuItem* item = menu.addItem(title);
    item->setHandler([command](MenuItem&) { command(); });
    item->setEnabled(isEnabled);
    return item;
}

MenuItem* addCopyCommand(Menu& menu, const QString& title, const QString& text) {
    return addCommand(menu, title, [text] { copyToClipboard(text); });
}

static void pasteToAllVariants(HYVideoLayerSetting& setting) {
    if (const auto layer = setting.layer())
        for (const auto& each : layer->settings()) pasteAttributesFromPastboard(*each);
}

void addAttributeCommands(Menu& menu, const Ref<HYVideoLayerSetting>& setting) {
    const auto layer = setting ? setting->layer() : nullptr;
    if (!layer) return;
    const QString name = attributeGroupFromPastboard(*setting), group = name.isEmpty() ? name : name + ' ';
    const bool canPaste = canPasteAttributesFromPastboard(*setting);
    addCommand(menu, "Copy Layer Attributes",
               whileAlive(setting.get(), [](auto& variant) { copyAttributesToPasteboard(variant); }));
    addCommand(menu, QStringLiteral("Paste Layer %1Attributes").arg(group),
               whileAlive(setting.get(), [](auto& variant) { pasteAttributesFromPastboard(variant); }), canPaste);
    addCommand(menu, QStringLiteral("Paste %1Attributes To All Layer Variants").arg(group),
               whileAlive(setting.get(), pasteToAllVariants), canPaste && layer->settings().size() > 1);
}

} // namespace vela
