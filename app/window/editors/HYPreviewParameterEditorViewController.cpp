#include "app/window/editors/HYPreviewParameterEditorViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/menus/KeyRoute.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/show/Show.h"
#include "app/window/editors/HYCompositionParameterView.h"
#include "app/window/editors/TriggerConflicts.h"
#include "app/window/editors/controls/HYParameterScrollView.h"
#include "app/window/editors/controls/HYThemeSRRecorderControl.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Button.h"
#include "platform/ui/PopUpButton.h"

#include <QVBoxLayout>
#include <QVariantAnimation>

namespace vela {

namespace {

constexpr int RecorderWidth = 104;

QVBoxLayout* columnIn(QWidget* view) {
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    return column;
}

PopUpButton* triggerEventPopUp() {
    auto* popUp = new PopUpButton;
    popUp->addItem("None", {}, HYTriggerEventTypeNone);
    for (int type = HYTriggerEventTypeStartAtShowDidStart; type <= HYTriggerEventTypeStopAtShowDidEnd; ++type)
        popUp->addItem(HYTriggerEvent::triggerEventForTriggerEventType(type)->stringValue(), {}, type);
    popUp->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    popUp->setMinimumWidth(60);
    return popUp;
}

} // namespace

HYPreviewParameterEditorViewController::HYPreviewParameterEditorViewController(const Ref<Show>& document)
    : document_(document), layers_(document->layers) {}

QWidget* HYPreviewParameterEditorViewController::layerVariantHeader() {
    view();
    return header_;
}

// ---- The views

QWidget* HYPreviewParameterEditorViewController::loadView() {
    auto* view = new HYThemeView(HYTheme::sharedTheme().previewViewBackgroundColor);
    QVBoxLayout* column = columnIn(view);
    column->addWidget(header_ = makeVariantHeader());
    column->addWidget(triggers_ = makeTriggers());
    column->addWidget(parameterScrollView_ = new HYParameterScrollView, 1);
    column->addStretch(); // for when these are hidden
    return view;
}

QWidget* HYPreviewParameterEditorViewController::makeVariantHeader() {
    auto* line = new HYThemeView(HYTheme::sharedTheme().wellColor);
    line->setFixedHeight(1);
    auto* header = new QWidget;
    header->setFixedHeight(28);
    QVBoxLayout* column = columnIn(header);
    column->addWidget(line);
    auto* row = new QHBoxLayout;
    column->addLayout(row);
    row->setContentsMargins(5, 0, 5, 0);
    row->addWidget(previousButton_ = symbolButton("Back", "selectPreviousSetting:", "Previous variant"));
    row->addWidget(nextButton_ = symbolButton("Forward", "selectNextSetting:", "Next variant"));
    row->addWidget(layerVariantTitleLabel_ = new Label({}, Font::Name), 1);
    row->addWidget(removeButton_ = symbolButton("Minus", "removeSetting:", "Remove this variant"));
    row->addWidget(addButton_ = symbolButton("Plus", "addSetting:", "Add a variant"));
    layerVariantTitleLabel_->setObjectName("layerVariantTitleLabel");
    layerVariantTitleLabel_->setAlignment(Qt::AlignCenter);
    return header;
}

QWidget* HYPreviewParameterEditorViewController::makeTriggers() {
    Form form(this);
    auto *eventCaption = new Label("Event", Font::Note, Tone::Secondary),
         *keyCaption = new Label("Hot key", Font::Note, Tone::Secondary);
    eventCaption->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    keyCaption->setAlignment(Qt::AlignCenter);
    keyCaption->setFixedWidth(RecorderWidth);
    form.row("", eventCaption).add(keyCaption);
    for (const bool isOfVariant : {false, true}) {
        TriggerControls& controls = isOfVariant ? settingTrigger_ : layerTrigger_;
        const QString owner = isOfVariant ? "setting" : "layer";
        controls.event = triggerEventPopUp();
        controls.hotKey = new HYThemeSRRecorderControl;
        controls.hotKey->setFixedWidth(RecorderWidth);
        controls.row = &form.row(isOfVariant ? "Variant:" : "Layer:", controls.event).add(controls.hotKey);
        controls.event->setObjectName(owner + "TriggerEventPopup");
        controls.hotKey->setObjectName(owner + "TriggerHotKeyRecorder");
        connectTriggers(controls, isOfVariant);
    }
    triggersBody_ = form.view();
    triggersBody_->layout()->setContentsMargins(Form::margin, 4, Form::margin, Form::margin);

    auto* section = new QWidget;
    section->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    QVBoxLayout* column = columnIn(section);
    column->addWidget(triggersHeader_ = new HeaderStrip("Triggers"));
    column->addWidget(triggersBody_);
    triggersHeader_->setClosed(false);
    QObject::connect(triggersHeader_, &HeaderStrip::clicked, section,
                     [this] { setTriggersCollapsed(!areTriggersCollapsed_); });
    folding_ = new QVariantAnimation(section);
    folding_->setStartValue(0.0);
    folding_->setEndValue(1.0);
    folding_->setDuration(int(HYTheme::sharedTheme().collapseDuration * 1000));
    QObject::connect(folding_, &QVariantAnimation::valueChanged, section, [this](const QVariant& progress) {
        updateTriggersHeight(areTriggersCollapsed_ ? 1 - progress.toDouble() : progress.toDouble());
    });
    return section;
}

void HYPreviewParameterEditorViewController::setTriggersCollapsed(bool collapsed, bool animated) {
    view();
    if (std::exchange(areTriggersCollapsed_, collapsed) == collapsed) return;
    triggersHeader_->setClosed(collapsed);
    folding_->stop();
    animated ? folding_->start() : updateTriggersHeight(!collapsed);
}

void HYPreviewParameterEditorViewController::updateTriggersHeight(double openness) {
    triggersBody_->setMaximumHeight(openness < 1 ? int(openness * triggersBody_->sizeHint().height())
                                                 : QWIDGETSIZE_MAX);
    triggersBody_->setVisible(openness > 0);
}

// ---- Triggers

void HYPreviewParameterEditorViewController::connectTriggers(const TriggerControls& controls, bool isOfVariant) {
    QObject::connect(controls.event, &QComboBox::activated, controls.event,
                     [=, this] { selectTriggerEvent(controls, isOfVariant); });
    controls.hotKey->reasonIfTaken = [this, isOfVariant](const NMHotkey& hotkey) {
        const auto setting = setting_.lock();
        const auto layer = setting ? setting->layer() : nullptr;
        return layer ? reasonAgainstHotKey(hotkey, *layer, isOfVariant ? setting.get() : nullptr) : QString();
    };
    QObject::connect(controls.hotKey, &HYThemeSRRecorderControl::keyComboDidChange, controls.hotKey,
                     [this, isOfVariant](const NMHotkey& hotkey) {
                         const auto setting = setting_.lock();
                         if (const auto layer = setting ? setting->layer() : nullptr)
                             (isOfVariant ? setting->triggerHotKey : layer->trigger) = hotkey;
                     });
}

void HYPreviewParameterEditorViewController::selectTriggerEvent(const TriggerControls& controls, bool isOfVariant) {
    const auto setting = setting_.lock();
    const auto layer = setting ? setting->layer() : nullptr;
    if (!layer) return;
    const qint64 type = controls.event->selectedTag();
    const QString reason = reasonAgainstTriggerEvent(type, *layer, isOfVariant ? setting.get() : nullptr);
    for (const TriggerControls* each : {&layerTrigger_, &settingTrigger_})
        each->row->setError(each->row == controls.row ? reason : QString());
    auto& stored = isOfVariant ? setting->triggerEvent : layer->triggerEvent;
    if (!reason.isEmpty() || stored() == type) return updateControls();
    stored = type;
}

// ---- Following the selection

void HYPreviewParameterEditorViewController::viewDidLoad() {
    const auto follow = [this](const QString& keyPath, void (HYPreviewParameterEditorViewController::*update)()) {
        observations_.push_back(layers_.lock()->observe(this, keyPath, [this, update](const Change&) {
            dispatch_async_to_main_if_needed([self = refOf(this), update] {
                if (!self->observations_.empty()) (*self.*update)();
            });
        }));
    };
    follow("selectedSetting", &HYPreviewParameterEditorViewController::selectedSettingDidChange);
    for (const char* keyPath : {"name", "triggerHotKey", "triggerEvent", "layer.trigger", "layer.triggerEvent",
                                "layer.settingsController.arrangedObjects"})
        follow(QStringLiteral("selectedSetting.") + keyPath, &HYPreviewParameterEditorViewController::updateControls);
    // Editors count pixels in the size that the show had when they were made.
    observations_.push_back(NotificationCenter::shared().observe(this, HYDocumentVideoSizeDidChangeNotification,
                                                                 document_.lock().get(), [this](Notification&) {
                                                                     setting_.reset();
                                                                     selectedSettingDidChange();
                                                                 }));
    selectedSettingDidChange();
}

void HYPreviewParameterEditorViewController::cleanup() {
    observations_.clear();
    setting_.reset();
    if (isViewLoaded()) deleteWidget(parameterScrollView_->takeWidget());
}

void HYPreviewParameterEditorViewController::selectedSettingDidChange() {
    const auto layers = layers_.lock();
    const auto setting = layers ? std::dynamic_pointer_cast<HYVideoLayerSetting>(layers->selectedSetting()) : nullptr;
    if (setting && setting == setting_.lock()) return;
    for (const TriggerControls* controls : {&layerTrigger_, &settingTrigger_}) {
        controls->hotKey->endRecording();
        controls->row->setError({});
    }
    if (parameterScrollView_->isAncestorOf(view()->window()->focusWidget())) {
        endTypingIn(*parameterScrollView_); // what is half typed still belongs to the variant before
        if (Responder* window = Actions::target("focusLayerStack:", view())) window->perform("focusLayerStack:", {});
    }
    setting_ = setting;
    deleteWidget(parameterScrollView_->takeWidget());
    if (setting) parameterScrollView_->setWidget(HYCompositionParameterView::forLayerSetting(setting));
    triggers_->setVisible(setting != nullptr);
    parameterScrollView_->setVisible(setting != nullptr);
    updateControls();
}

void HYPreviewParameterEditorViewController::updateControls() {
    const auto setting = setting_.lock();
    const auto layer = setting ? setting->layer() : nullptr;
    layerVariantTitleLabel_->setText(layer ? setting->name() : QString());
    previousButton_->setEnabled(layer && layer->settingsController->canSelectPrevious());
    nextButton_->setEnabled(layer && layer->settingsController->canSelectNext());
    removeButton_->setEnabled(layer && layer->canRemoveEditSetting());
    addButton_->setEnabled(layer && layer->canAddSetting());
    if (!layer) return;
    layerTrigger_.hotKey->setKeyCombo(layer->trigger());
    layerTrigger_.event->selectItemWithTag(int(layer->triggerEvent()));
    settingTrigger_.hotKey->setKeyCombo(setting->triggerHotKey());
    settingTrigger_.event->selectItemWithTag(int(setting->triggerEvent()));
}

} // namespace vela
