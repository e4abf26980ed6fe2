#include "app/kinds/streaming/views/HYStreamSettingsViewController.h"

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestinationSettings.h"
#include "app/kinds/streaming/services/HYStreamFMLEParser.h"
#include "app/kinds/streaming/services/HYStreamingServicesManager.h"
#include "app/kinds/streaming/views/HYStreamSubmissionViewController.h"
#include "app/window/outputlist/OutputForm.h"
#include "libs/accounts/AccountChanges.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

#include <QCheckBox>

namespace vela {

namespace {

constexpr int importTag = 1337, accountsTag = 4242;

const bool added = addView<HYStreamWriterOutputDestinationSettings, HYStreamSettingsViewController>();

} // namespace

HYStreamSettingsViewController::HYStreamSettingsViewController(
    const Ref<HYStreamWriterOutputDestinationSettings>& settings)
    : settings_(settings) {
    addAction("changeService:", [this](const ActionSender& sender) { changeService(sender); });
    addAction("submitPublicURLMoreInfoButtonClicked:", [this](auto&) { showSubmissionSheet(); });
}

bool HYStreamSettingsViewController::allowsVideoCodec(uint32_t codec) const {
    return codec == HYVideoEncoderSettings::h264;
}

bool HYStreamSettingsViewController::allowsAudioCodec(uint32_t codec) const {
    return codec == HYAudioEncoderSettings::aac;
}

QWidget* HYStreamSettingsViewController::loadView() {
    encoder_->delegate = refOf(this);
    addChild(encoder_);
    streamingServicesPopUpButton_ = new PopUpButton;
    streamingServicesPopUpButton_->setObjectName("streamingServices");
    streamingServicesPopUpButton_->setAction("changeService:", this);

    Form form(this);
    FormRow& service = form.row("Service:", streamingServicesPopUpButton_);
    form.wide(serviceView_ = new QWidget);
    form.gap();
    addVideoChooser(form, *settings_);
    addAudioChooser(form, *settings_);
    addShowOptions(form);
    form.check("Reconnect automatically", "shouldSelectedStreamingServiceAutomaticallyReconnect");
    if (isStreamSharingSetUp()) addSharingOption(form);
    form.line();
    form.wide(makeAdvancedSection(encoder_->view(), helpButton("HYHTStreamSettings")));
    service.follow("selectedStreamingService", [this](const QVariant&) { showSelectedService(); });
    service.follow("selectedStreamingService.uuidString", [this](const QVariant&) { updateServiceMenu(); });
    service.follow("selectedStreamingService.streamAdvancedSettings.advancedStreamSettingsDescription",
                   [this](const QVariant&) { updateAdvancedSettingsSummaryTitle(); });
    return form.view();
}

// Only agreeing on the sheet switches it on.
void HYStreamSettingsViewController::addSharingOption(Form& form) {
    auto* box = new QCheckBox("Share public URL");
    box->setObjectName("submitPublicURL");
    QObject::connect(box, &QCheckBox::clicked, [this](bool isWanted) {
        if (const auto service = settings_->selectedStreamingService()) service->submitPublicURL = false;
        if (isWanted) showSubmissionSheet();
    });
    form.row("", box)
        .addButton("More Info", "submitPublicURLMoreInfoButtonClicked:")
        .follow("selectedStreamingService.submitPublicURL",
                [box](const QVariant& isOn) { box->setChecked(isOn.toBool()); });
}

void HYStreamSettingsViewController::showSubmissionSheet() {
    const auto service = settings_->selectedStreamingService();
    if (!service) return;
    submission_ = make<HYStreamSubmissionViewController>(service);
    submission_->present(view());
}

void HYStreamSettingsViewController::viewWillAppear() {
    HYSettingsWithAdvancedSectionViewController::viewWillAppear();
    if (!settings_->naggUserAboutStreamSharing() || !wantsStreamSharingReminder()) return;
    settings_->naggUserAboutStreamSharing = false;
    Queue::main().after(Seconds(1), [weak = weakOf(this)] {
        const auto self = weak.lock();
        if (!self || !self->isVisible()) return;
        showStreamSharingReminder([weak] {
            if (const auto self = weak.lock()) self->showSubmissionSheet();
        });
    });
}

void HYStreamSettingsViewController::viewDidLoad() {
    HYSettingsWithAdvancedSectionViewController::viewDidLoad();
    accountChanges_ = observeAccountChanges(this, [this] { updateStreamingServices(); });
    updateStreamingServices();
}

QString HYStreamSettingsViewController::advancedSettingsSummary() const {
    const auto service = settings_->selectedStreamingService();
    return service ? "Stream Settings: " + service->streamAdvancedSettings->advancedStreamSettingsDescription()
                   : QString();
}

void HYStreamSettingsViewController::updateStreamingServices() {
    settings_->updateStreamingServices();
    updateServiceMenu();
}

void HYStreamSettingsViewController::updateServiceMenu() {
    PopUpButton& popUp = *streamingServicesPopUpButton_;
    popUp.clear();
    QList<Ref<HYStreamingService>> services = settings_->streamingServices;
    std::ranges::stable_sort(services, {}, &HYStreamingService::sortKey);
    for (const auto& service : std::as_const(services))
        if (service->enabled()) popUp.addItem(service->streamingServiceAccountName(), service->uuidString());
    popUp.addSeparatorItem();
    popUp.addItem("Import FMLE…", {}, importTag);

    const auto missing = HYStreamingServicesManager::shared().unAvailableStreamingServiceTypes();
    if (!missing.isEmpty()) {
        popUp.addSeparatorItem();
        popUp.addItem("Set Up Accounts in Preferences…", {}, accountsTag);
    }
    const auto addNote = [&](const QString& text) {
        popUp.addItem("   " + text);
        popUp.setItemEnabled(popUp.count() - 1, false);
    };
    for (const auto& platform : missing) addNote(platform->name());
    if (!missing.isEmpty()) addNote("Without an account, \"Custom RTMP Server\" takes their stream key");
    const auto selected = settings_->selectedStreamingService();
    if (!selected || !popUp.selectItemWithRepresentedObject(selected->uuidString())) popUp.setCurrentIndex(-1);
}

void HYStreamSettingsViewController::showSelectedService() {
    const auto service = settings_->selectedStreamingService();
    updateServiceMenu();
    if (currentServiceController_ && currentServiceController_->representedObject() == service) return;
    if (currentServiceController_) removeChild(currentServiceController_);
    currentServiceController_ = service ? viewFor(service) : nullptr;
    if (currentServiceController_) addChild(currentServiceController_, serviceView_);
    encoder_->representedObject = service ? service->streamAdvancedSettings() : nullptr;
}

void HYStreamSettingsViewController::changeService(const ActionSender& sender) {
    for (const auto& service : settings_->streamingServices())
        if (sender.representedObject == service->uuidString() && service != settings_->selectedStreamingService())
            settings_->selectedStreamingService = service;
    updateServiceMenu(); // the other entries are commands, and don't stay selected
    if (sender.tag == accountsTag) selectPrefPane("HYPrefsAccounts");
    if (sender.tag == importTag) importFMLEProfile();
}

void HYStreamSettingsViewController::importFMLEProfile() {
    const auto weak = weakOf(this);
    OpenPanel panel;
    panel.allowedTypes = QStringList{"xml"};
    panel.begin(view()->window(), [weak](const QStringList& chosen) {
        if (chosen.isEmpty()) return;
        HYStreamFMLEParser(QUrl::fromLocalFile(chosen.first())).parseWithCompletionHandler([weak](const auto& profile) {
            Queue::main().async([weak, profile] {
                if (profile) {
                    if (const auto self = weak.lock()) self->applyProfile(*profile);
                    return;
                }
                velaLog(LogGeneral, 1, "Error while parsing fmle profile: " + profile.error().localizedDescription());
                Alert::forError(profile.error()).show();
            });
        });
    });
}

void HYStreamSettingsViewController::applyProfile(const HYStreamFMLEParseResult& profile) {
    const auto custom = settings_->streamingServices().value(0);
    if (!custom) return;
    if (custom != settings_->selectedStreamingService()) settings_->selectedStreamingService = custom;
    profile.applyTo(*custom);
}

} // namespace vela
