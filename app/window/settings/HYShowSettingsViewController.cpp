#include "app/window/settings/HYShowSettingsViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/menus/KeyRoute.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/show/Show.h"
#include "app/window/editors/controls/HYDatePicker.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/PopUpButton.h"

#include <QScopeGuard>

namespace vela {

namespace {

constexpr int PaneWidth = 400;

const HYMovieUtilities& formats() {
    return HYMovieUtilities::sharedUtilities();
}

// A value that is not among the usual ones stands above them.
template <typename T, typename Title>
void addRateMenu(Form& form, const QString& label, Property<T>& rate, const std::vector<T>& usual, Title title) {
    auto* popUp = new PopUpButton;
    popUp->setObjectName(rate.name());
    form.row(label, popUp).follow(rate.name(), [=, &rate](const QVariant&) {
        std::vector<T> rates = usual;
        if (std::ranges::find(rates, rate()) == rates.end()) rates.insert(rates.begin(), rate());
        popUp->clear();
        for (const T& each : rates) popUp->addItem((formats().*title)(each), toVariant(each));
        popUp->setCurrentIndex(int(std::ranges::find(rates, rate()) - rates.begin()));
    });
    QObject::connect(popUp, &QComboBox::activated, popUp, [popUp, &rate] { rate.setVariant(popUp->selectedObject()); });
}

} // namespace

Ref<ViewController> detailsViewController(const Ref<Show>& document) {
    if (document->showController->showSettings->areInUse()) return make<HYShowSettingsStatusViewController>(document);
    return make<HYShowSettingsViewController>(document);
}

// ---- Shared

ShowSettingsPane::ShowSettingsPane(const Ref<Show>& document)
    : document_(document), showSettings_(document->showController->showSettings) {}

void ShowSettingsPane::setup() {
    representedObject = showSettings_;
    addAction("showFileInFinder:", [this](auto&) {
        const auto show = document_.lock();
        if (!show || show->fileURL().isEmpty() || !revealFiles({show->fileURL().toLocalFile()})) beep();
    });
}

QString ShowSettingsPane::aspectRatioText() const {
    return formats().displayValueForAspectRatio(double(showSettings_->width()) / showSettings_->height());
}

QWidget* ShowSettingsPane::finish(Form& form) {
    const QUrl url = document_.lock()->fileURL();
    auto* path = new Label(url.isEmpty() ? "n/a" : url.toLocalFile());
    path->setElideMode(Qt::ElideMiddle);
    path->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    form.gap();
    form.row("File:", path).add(symbolButton("Search", "showFileInFinder:", "Show in Files"));
    form.help(HYHelpButton::createWithHelpTopic("HYHTShowSettings"));
    QWidget* view = form.view();
    view->setFixedWidth(PaneWidth);
    return view;
}

// ---- Editable

QWidget* HYShowSettingsViewController::loadView() {
    Form form(this);
    const auto show = document_.lock();
    form.bindTo(show->showController->showMetadata);
    form.text("Title:", "title", show->displayName());
    form.text("Artist:", "artist");
    form.text("Album:", "album");
    form.text("Comments:", "comments");
    form.bindToRepresentedObject();
    form.gap();
    addFormat(form);
    form.gap();
    addSchedule(form);
    if (UserDefaults::standard().boolValue("HYUserDefaultsEnableKioskMode")) {
        form.gap();
        form.check("Open in kiosk mode", "openDocumentInKioskMode");
        form.check("Ignore changes when closing", "ignoreChangesWhenClosingDocument");
    }
    return finish(form);
}

// The pane may stand open while a phone starts the show.
void HYShowSettingsViewController::viewDidLoad() {
    useToken_ = showSettings_->areInUse.observe(this, [this](bool areInUse) {
        if (areInUse) endTypingIn(*view());
        view()->setEnabled(!areInUse);
    });
}

void HYShowSettingsViewController::addFormat(Form& form) {
    auto* aspect = new Label({}, Font::Text, Tone::Secondary);
    aspect->setObjectName("aspectRatioView");
    FormRow& size = form.number("Size:", "width", HYShowSettings::minWidth(), HYShowSettings::maxWidth(), "×")
                        .addNumber("height", HYShowSettings::minHeight(), HYShowSettings::maxHeight())
                        .addUnit("px")
                        .add(aspect);
    for (const char* key : {"width", "height"})
        size.follow(key, [this, aspect](const QVariant&) { aspect->setText(aspectRatioText()); });
    addRateMenu(form, "Frame rate:", showSettings_->frameRate, formats().frameRates,
                &HYMovieUtilities::displayValueForFrameRate);
    addRateMenu(form, "Sample rate:", showSettings_->audioSampleRate, formats().audioSampleRates,
                &HYMovieUtilities::displayValueForAudioSampleRate);
}

void HYShowSettingsViewController::addSchedule(Form& form) {
    const auto addTime = [&](const QString& label, Time time) -> FormRow& {
        Property<double>& stored = propertyOf(time, *showSettings_);
        auto* picker = new HYDatePicker;
        picker->setObjectName(stored.name());
        picker->setKeyboardTracking(false);
        picker->setFixedWidth(96);
        QObject::connect(picker, &QTimeEdit::timeChanged, picker, [weak = weakOf(this), picker, time, &stored] {
            const auto self = weak.lock(); // the popover may close under the question
            if (!self) return;
            self->proposeTime(time, picker->seconds());
            if (picker->seconds() != stored()) picker->setSeconds(stored());
        });
        return form.row(label, picker).follow(stored.name(), [picker](const QVariant& seconds) {
            if (picker->seconds() != seconds.toDouble()) picker->setSeconds(seconds.toDouble());
        });
    };
    FormRow& duration = addTime("Duration:", Duration);
    duration.addChoiceOf("durationCountsDown", {{"Counts up", false}, {"Counts down", true}});
    duration.follow("duration", [direction = duration.control()](const QVariant& seconds) {
        direction->setEnabled(seconds.toDouble() > 0);
    });
    addTime("Start offset:", StartOffset).toolTip("The countdown before the show");
    addTime("End offset:", EndOffset).toolTip("How long the show runs on after it was stopped");
}

Property<double>& HYShowSettingsViewController::propertyOf(Time time, HYShowSettings& settings) const {
    return time == Duration ? settings.duration : time == StartOffset ? settings.startOffset : settings.endOffset;
}

void HYShowSettingsViewController::proposeTime(Time time, double seconds) {
    // The field may lose the keyboard because the show goes on air, which no question may hold up.
    if (isValidating_ || showSettings_->areInUse() || seconds == propertyOf(time, *showSettings_)()) return;
    isValidating_ = true;
    const auto done = qScopeGuard([this] { isValidating_ = false; });
    const auto trial = showSettings_->copy();
    propertyOf(time, *trial) = seconds;
    const auto answer = trial->showDurationDoesValidate();
    // The show may have gone on air before the answer.
    if (answer == HYShowSettings::RevertChange || showSettings_->areInUse()) return;
    if (answer == HYShowSettings::AdjustDuration)
        trial->duration = trial->duration() + trial->startOffset() + trial->endOffset();
    if (time != Duration) propertyOf(time, *showSettings_) = seconds;
    if (showSettings_->duration() != trial->duration()) showSettings_->duration = trial->duration();
    if (trial->duration() <= 0 && showSettings_->durationCountsDown()) showSettings_->durationCountsDown = false;
}

// ---- Read only

QWidget* HYShowSettingsStatusViewController::loadView() {
    Form form(this);
    const auto add = [&](const QString& label, const char* name, const QString& text) {
        form.row(label, new Label(text)).control()->setObjectName(name);
    };
    const HYShowSettings& settings = *showSettings_;
    const QString aspect = aspectRatioText();
    add("Size:", "dimensions",
        QStringLiteral("%1 x %2").arg(settings.width()).arg(settings.height()) +
            (aspect.isEmpty() ? "" : " (" + aspect + ")"));
    add("Frame rate:", "videoFramerate", formats().displayValueForFrameRate(settings.frameRate()));
    add("Sample rate:", "audioSampleRate", formats().displayValueForAudioSampleRate(settings.audioSampleRate()));
    form.gap();
    add("Duration:", "duration", formats().displayValueForTimeInterval(settings.duration()));
    add("Start offset:", "offsetStart", formats().displayValueForTimeInterval(settings.startOffset()));
    add("End offset:", "offsetEnd", formats().displayValueForTimeInterval(settings.endOffset()));
    return finish(form);
}

} // namespace vela
