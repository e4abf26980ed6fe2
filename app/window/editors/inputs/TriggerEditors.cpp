#include "app/window/editors/inputs/TriggerEditors.h"

#include "app/base/uikit/controls/buttons/HYThemeSwitch.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/window/editors/controls/HYThemeSRRecorderControl.h"
#include "app/window/editors/inputs/InputAddresses.h"
#include "platform/data/Values.h"
#include "platform/threads/MainThread.h"

#include <QHBoxLayout>

namespace vela {

// Names an output of the composition with the title of that button, where this changes.
static const QString titleOutputPrefix = QStringLiteral("hyOut_title_");

static void setHotkey(HYVideoLayer& layer, const NMHotkey& hotkey, const QString& inputKey) {
    QMap<QString, NMHotkey> hotkeys = layer.inputTriggers();
    const NMHotkey before = hotkeys.take(inputKey);
    if (before == hotkey) return;
    if (!hotkey.isEmpty()) hotkeys.insert(inputKey, hotkey);
    layer.inputTriggers = hotkeys;
    if (const auto stack = layer.stack())
        stack->registerUndoWithLayer(
            layer, [before, inputKey](HYVideoLayer& found) { setHotkey(found, before, inputKey); },
            "UndoActionLayerActionShortcutChange");
}

static QString reasonIfTaken(const HYVideoLayer& layer, const NMHotkey& hotkey, const QString& label) {
    if (layer.trigger() == hotkey)
        return QStringLiteral("it's already being used as trigger by the layer and therefore it can't be used for %1 "
                              "for this layer")
            .arg(label);
    for (const auto& setting : layer.settings())
        if (setting->triggerHotKey() == hotkey)
            return QStringLiteral("it's already being used by another layer setting and therefore it can't be used for "
                                  "%1 of this layer")
                .arg(label);
    return {};
}

QWidget* TriggerParameterViewController::fillRow(FormRow* row, HYButtonWithContextMenu* button) {
    button->setObjectName(key());
    button->setFixedHeight(FormRow::controlHeight);
    button->setContextMenuDelegate(refOf(this));
    auto* both = new QWidget;
    auto* line = new QHBoxLayout(both);
    line->setContentsMargins(0, 0, 0, 0);
    line->setSpacing(0);
    line->addWidget(button);
    line->addStretch();
    if (HYThemeSRRecorderControl* recorder = makeRecorder()) {
        line->addSpacing(FormRow::gap);
        line->addWidget(recorder);
    }
    return &row->add(both);
}

HYThemeSRRecorderControl* TriggerParameterViewController::makeRecorder() {
    const auto owner = variant() ? variant()->layer() : nullptr;
    if (!input().hasShortcutRecorder || !owner) return nullptr;
    auto* recorder = new HYThemeSRRecorderControl;
    recorder->setFixedSize(recorder->sizeHint());
    const auto layer = [weak = weakOf(this)] {
        const auto self = weak.lock();
        return self && self->variant() ? self->variant()->layer() : nullptr;
    };
    recorder->reasonIfTaken = [layer, name = label()](const NMHotkey& hotkey) {
        return layer() ? reasonIfTaken(*layer(), hotkey, name) : QString();
    };
    QObject::connect(recorder, &HYThemeSRRecorderControl::keyComboDidChange,
                     [layer, key = key()](const NMHotkey& hotkey) {
                         if (layer()) setHotkey(*layer(), hotkey, key);
                     });
    const auto show = [layer, key = key(), recorder = QPointer(recorder)] {
        if (recorder && layer()) recorder->setKeyCombo(layer()->inputTriggers().value(key));
    };
    tokens_.push_back(
        owner->observe("inputTriggers", Initial, [show](const Change&) { dispatch_async_to_main_if_needed(show); }));
    return recorder;
}

Menu* TriggerParameterViewController::buttonWithContextMenu(Button&, Menu* menu, QContextMenuEvent&) {
    addRemoteControlItems(*menu, {});
    return menu->isEmpty() ? nullptr : menu;
}

// ---- Signals

QWidget* HYParameterSignalViewController::loadView() {
    const auto ownLabel = stringValue(attributeWithPrefix(HYCompositionParameterPrefixInputLabelProperty));
    const QString title = stringValue(attributeWithPrefix(HYCompositionParameterPrefixButtonTitleProperty))
                              .value_or(cleanedUpLabelStringForInputKey(key(), renderer()->attributes()))
                              .replace(u'_', u' ');
    auto* button = new HYButtonWithContextMenu(title);
    button->setMinimumWidth(FormRow::numberWidth); // a long title widens no column
    if (const QString output = titleOutputPrefix + key(); renderer()->outputKeys().contains(output))
        tokens_.push_back(renderer()->observe(this, keyPathFor(output), Initial | New, [=](const Change& change) {
            dispatch_async_to_main_if_needed([shown = QPointer(button), title, given = change.newValue.toString()] {
                if (shown) shown->setTitle(given.isEmpty() ? title : given);
            });
        }));
    button->setAction("triggerSignal:", this);
    addAction("triggerSignal:", [this](const ActionSender&) {
        if (const auto edited = renderer()) edited->scheduleSignalForInputKey(key());
    });
    return fillRow(makeRow(ownLabel.value_or(title.isEmpty() ? QStringLiteral("Signal") : QString())), button);
}

void HYParameterSignalViewController::addRemoteControlItems(QMenu& menu, const QString&) const {
    const InputAddresses addresses(input());
    if (!addresses.isOfVariant()) return;
    addCopyItem(menu, QStringLiteral("Copy Button API Key"), key());
    addCopyItem(menu, QStringLiteral("Copy Button API Endpoint"), addresses.signalEndpoint());
    addCopyItem(menu, QStringLiteral("Copy URL To Trigger Button"), httpUrlForEndpoint(addresses.signalEndpoint()));
}

// ---- Switches

QWidget* HYParameterBooleanViewController::loadView() {
    auto* toggle = new HYThemeSwitch;
    toggle->setAccessibleName(label());
    bind(toggle, "value");
    return fillRow(makeRow(), toggle);
}

void HYParameterBooleanViewController::addRemoteControlItems(QMenu& menu, const QString&) const {
    const InputAddresses addresses(input());
    if (!addresses.isOfVariant()) return;
    addCopyItem(menu, QStringLiteral("Copy Switch's API Key"), key());
    addCopyItem(menu, QStringLiteral("Copy URL To Read Status"), addresses.readURL());
    addCopyItem(menu, QStringLiteral("Copy URL To Switch On"), addresses.changeURL(true));
    addCopyItem(menu, QStringLiteral("Copy URL To Switch Off"), addresses.changeURL(false));
}

} // namespace vela
