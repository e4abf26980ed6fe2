#include "app/launch/preferences/HYPrefsExtensions.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/sources/templates/UnavailableTemplates.h"
#include "platform/data/SystemVersion.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"

namespace vela {

namespace {

const bool added = addPreferencePane<HYPrefsExtensions>();

// From 12.3 on there is the camera extension, and the older plug-in can only be removed.
bool hasCameraExtension() {
    return systemVersion() >= SystemVersion{12, 3, 0};
}

void warnOfOutdatedPlugIns() {
    const VirtualDeviceAddOns& addOns = VirtualDeviceAddOns::shared();
    const auto isInstalled = [](const auto& plugIn) { return plugIn && plugIn->isInstalled(); };
    if (!isInstalled(addOns.audioDriver)) return;
    QString title = "Outdated Virtual Audio Device Plug-In",
            text = "The velaCast Virtual Audio Device Plug-In is outdated. Please install the latest version.";
    bool isLatest = addOns.audioDriver->isLatest();
    if (!hasCameraExtension()) {
        if (!isInstalled(addOns.cameraPlugIn)) return;
        isLatest = isLatest && addOns.cameraPlugIn->isLatest();
        title = "Outdated Virtual Camera Plug-In";
        text = "The velaCast Virtual Camera Plug-In is outdated. Please install the latest version, otherwise velaCast "
               "documents won't show up as virtual camera devices in other applications.";
    }
    if (isLatest) return;
    logMessage("An outdated virtual camera plugin was detected!");
    Alert alert(title, text, {"Open Preferences", "Cancel"});
    alert.style = Alert::Informational;
    alert.beginSheet(nullptr, [](int response, bool) {
        if (response == Alert::FirstButton) selectPrefPane("HYPrefsExtensions");
    });
}

const bool provided = LaunchSteps::provide("VirtualDevicePlugIns", warnOfOutdatedPlugIns);

} // namespace

HYPrefsExtensions::HYPrefsExtensions()
    : SS_PreferencePaneProtocol("Extensions", "Manage the velaCast Extensions", "PreferencesExtensions") {}

void HYPrefsExtensions::Section::show(const QString& text, const QIcon& lampIcon, const QString& buttonTitle) const {
    status->setText(text);
    lamp->setPixmap(lampIcon.pixmap({14, 14}, lamp->devicePixelRatio()));
    install->setText(buttonTitle);
}

HYPrefsExtensions::Section HYPrefsExtensions::makeSection(const QString& title, const QString& helpTopic) {
    Section section{.status = wrappingLabel({}, Font::Text, Tone::Primary),
                    .lamp = new QLabel,
                    .install = new Button("..."),
                    .remove = new Button("Remove")};
    section.lamp->setFixedSize(14, 14);
    Form form(this, Form::Style::Embedded);
    form.section(title).add(HYHelpButton::createWithHelpTopic(helpTopic));
    form.wide(section.lamp).add(section.status).add(section.remove).add(section.install);
    form.gap();
    section.remove->hide();
    section.view = form.view();
    return section;
}

QWidget* HYPrefsExtensions::loadView() {
    const VirtualDeviceAddOns& addOns = VirtualDeviceAddOns::shared();
    Form form(this, Form::Style::Preferences);
    const auto add = [&](Section& section, const QString& title, const QString& helpTopic) {
        section = makeSection(title, helpTopic);
        section.view = &form.wide(section.view);
    };
    add(extension_, "Virtual Camera Extension", "HYHTVirtualCameraExtension");
    add(plugIn_, "Virtual Camera Plugin", "HYHTVirtualCameraPluginLegacy");
    add(audioDriver_, "Virtual Audio Device", "HYHTVirtualAudioPlugin");
    const QString obstacle = unavailableReasonForTemplate("HYFFmpegSourceTemplate");
    form.wide(new Label("More media formats with FFmpeg: " + (obstacle.isEmpty() ? "add the source FFmpeg" : obstacle)))
        .add(HYHelpButton::createWithHelpTopic("HYHTSourcesFFmpeg"));
    QWidget* view = form.view();

    QObject::connect(extension_.install, &Button::clicked, view, [this] { changeCameraExtensionStatus(); });
    for (auto [section, plugIn] : {std::pair(&plugIn_, addOns.cameraPlugIn), {&audioDriver_, addOns.audioDriver}}) {
        if (!plugIn) continue;
        const bool removesOutdated = section == &plugIn_ && hasCameraExtension();
        QObject::connect(section->install, &Button::clicked, view,
                         [this, plugIn, removesOutdated] { changePlugIn(*plugIn, removesOutdated); });
        QObject::connect(section->remove, &Button::clicked, view, [plugIn] { plugIn->remove(); });
    }
    extension_.view->setVisible(hasCameraExtension());
    updateExtension();
    if (addOns.cameraExtension)
        statusToken_ = addOns.cameraExtension->extensionStatus.observe(this, [weak = weakOf(this)](int) {
            Queue::main().async([weak] {
                if (auto self = weak.lock()) self->updateExtension();
            });
        });
    updateAllStatuses();
    timer_ = Timer(Queue::main(), Seconds(1), [this] { updateAllStatuses(); });
    return view;
}

void HYPrefsExtensions::updateExtension() {
    const auto extension = VirtualDeviceAddOns::shared().cameraExtension;
    const auto status = ExtensionStatus(extension ? extension->extensionStatus() : 0);
    extension_.install->setEnabled(status != ExtensionStatus::Unknown);
    const auto filled = [&](QString text) {
        return text.replace("[VERSION]", extension->bundleVersion())
            .replace("[INSTALLEDVERSION]", extension->installedVersion());
    };
    switch (status) {
    case ExtensionStatus::Unknown:
        return extension_.show("Virtual Camera Extension Status unknown", grayDot(), "...");
    case ExtensionStatus::NotInstalled:
        return extension_.show("Virtual Camera Extension not installed", redDot(), "Install");
    case ExtensionStatus::Installed:
        return extension_.show(filled("Virtual Camera Extension [VERSION] installed"), greenDot(), "Remove");
    case ExtensionStatus::OtherVersion:
        return extension_.show(
            filled("Installed Virtual Camera Extension [INSTALLEDVERSION] doesn't match the required "
                   "version [VERSION]! Please update the installed Virtual Camera Extension"),
            grayDot(), "Update");
    case ExtensionStatus::AwaitingApproval:
        return extension_.show("Virtual Camera Extension awaiting user approval", grayDot(), "Open Settings");
    }
}

void HYPrefsExtensions::changeCameraExtensionStatus() {
    const auto extension = VirtualDeviceAddOns::shared().cameraExtension;
    if (!extension || !hasCameraExtension()) return;
    const auto asked = ExtensionStatus(extension->extensionStatus());
    const auto tellFailure = [asked](const Error& error) {
        if (!error) return;
        const QString what = asked == ExtensionStatus::NotInstalled ? "Virtual Camera Extension couldn't be installed"
                             : asked == ExtensionStatus::Installed  ? "Virtual Camera Extension couldn't be removed"
                                                                    : "Virtual Camera Extension couldn't be updated";
        Queue::main().async([what, error] {
            Alert alert(what, error.localizedDescription());
            alert.style = Alert::Critical;
            alert.show();
        });
    };
    if (asked == ExtensionStatus::NotInstalled || asked == ExtensionStatus::OtherVersion)
        extension->installExtension(tellFailure);
    else if (asked == ExtensionStatus::Installed)
        extension->removeExtension(tellFailure);
    else if (asked == ExtensionStatus::AwaitingApproval)
        extension->openApprovalSettings();
}

void HYPrefsExtensions::updateAllStatuses() {
    const VirtualDeviceAddOns& addOns = VirtualDeviceAddOns::shared();
    for (const auto& plugIn : {addOns.cameraPlugIn, addOns.audioDriver})
        if (plugIn) plugIn->updateStatus();

    const auto update = [](const Section& section, const DevicePlugIn& plugIn, bool offersUpdate,
                           const QIcon& missing) {
        const bool isOutdated = plugIn.isInstalled() && !plugIn.isLatest() && offersUpdate;
        section.remove->setVisible(isOutdated);
        if (!plugIn.isInstalled()) return section.show(plugIn.statusMessage(), missing, "Install");
        section.show(plugIn.statusMessage(), isOutdated ? grayDot() : greenDot(), isOutdated ? "Update" : "Remove");
    };
    const bool isGone = !addOns.cameraPlugIn || (hasCameraExtension() && !addOns.cameraPlugIn->isInstalled());
    if (isGone) plugIn_.view->hide(); // for good
    if (addOns.cameraPlugIn) update(plugIn_, *addOns.cameraPlugIn, !hasCameraExtension(), redDot());
    audioDriver_.view->setVisible(addOns.audioDriver != nullptr);
    if (addOns.audioDriver) update(audioDriver_, *addOns.audioDriver, true, grayDot());
}

void HYPrefsExtensions::changePlugIn(DevicePlugIn& plugIn, bool removesOutdated) {
    plugIn.updateStatus();
    if (plugIn.isInstalled() && (plugIn.isLatest() || removesOutdated))
        plugIn.remove();
    else
        plugIn.install();
}

} // namespace vela
