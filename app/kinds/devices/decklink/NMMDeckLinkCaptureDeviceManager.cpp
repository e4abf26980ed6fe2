#include "app/kinds/devices/decklink/NMMDeckLinkCaptureDeviceManager.h"

#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/core/sources/templates/UnavailableTemplates.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/OfflineReasons.h"
#include "app/kinds/devices/decklink/NMMDeckLinkCaptureDevice.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"
#include "platform/vendors/decklink/DeckLinkDeviceBrowser.h"

#include <QVersionNumber>

namespace vela {

namespace {

const QVersionNumber requiredVersion(10, 11, 2);
const QString suppressionKey = QStringLiteral("HYSupressOutdatedDeckLinkDriversAlert");

bool isOutdated(const DeckLinkDriver& driver) {
    const auto version = QVersionNumber::fromString(driver.APIVersion());
    return !version.isNull() && version < requiredVersion;
}

QString whyThereIsNoDriver() {
    const auto driver = DeckLinkDriver::shared();
    if (!driver) return DeckLinkDriver::unavailableReason();
    return isOutdated(*driver) ? "DeckLink drivers are outdated" : "";
}

// Only the inputs of cards store a connection.
QString whyAnInputIsOffline(const NMMCaptureDevice& device) {
    return device.saveSettings().contains("videoConnection") ? whyThereIsNoDriver() : QString();
}

void alertOfOutdatedDriver(const QString& installed) {
    if (UserDefaults::standard().boolValue(suppressionKey)) return;
    QUrl vendor(UserDefaults::standard().stringValue("DeckLinkVendorURL"));
    if (vendor.isEmpty()) vendor = QUrl("https://www.blackmagicdesign.com");
    Alert alert(Bundle::main().localizedString("DeckLink drivers are outdated"),
                QStringLiteral("The DeckLink drivers on this system are version %1 but velaCast requires version %2. "
                               "Please visit %3 and install the latest Desktop Video package to update them.")
                    .arg(installed, requiredVersion.toString(), vendor.host()),
                {"OK", "Go To " + vendor.host()});
    alert.showsSuppressionButton = true;
    alert.beginSheet(nullptr, [vendor](int response, bool isSuppressed) {
        if (isSuppressed) UserDefaults::standard().setValue(suppressionKey, true);
        if (response == Alert::SecondButton) openURL(vendor.resolved(QUrl("/support/family/capture-and-playback")));
    });
}

const bool added =
    DeviceDiscoveries::shared().add<NMMDeckLinkCaptureDeviceManager>("NMMDeckLinkCaptureDeviceManager") &&
    addUnavailableReason("HYBMDVideoDeviceSourceTemplate", whyThereIsNoDriver) && addOfflineReason(whyAnInputIsOffline);

} // namespace

void NMMDeckLinkCaptureDeviceManager::setup() {
    const auto driver = DeckLinkDriver::shared();
    if (!driver) return velaLog(LogDevices, 2, QStringLiteral("No DeckLink drivers found"));
    const QString version = driver->APIVersion();
    if (isOutdated(*driver)) {
        logMessage(QStringLiteral("Outdated DeckLink drivers found. current: %1, required: %2")
                       .arg(version, requiredVersion.toString()));
        return Queue::main().async([version] { alertOfOutdatedDriver(version); });
    }
    NMDiagnostics::setCustomValue(version, HYDiagnosticsKeyDeckLinkDriverVersion);

    deviceBrowser_ = make<DeckLinkDeviceBrowser>(DeckLinkDeviceBrowser::Capture);
    auto& center = NotificationCenter::shared();
    added_ = center.observe(this, DeckLinkDeviceBrowserDidAddDeviceNotification, deviceBrowser_.get(),
                            [this](Notification&) { addNewDevices(); });
    removed_ = center.observe(this, DeckLinkDeviceBrowserDidRemoveDeviceNotification, deviceBrowser_.get(),
                              [this](Notification& note) { didRemoveDevice(deckLinkDeviceOf(note)); });
    deviceBrowser_->start();
    isInFirstScan_ = true;
    Queue::global().async([self = refOf(this)] {
        self->deviceBrowser_->refresh();
        self->isInFirstScan_ = false;
    });
}

// The inputs of a card are of one model and come together. Those that a show names go first, or the others would take
// their places.
void NMMDeckLinkCaptureDeviceManager::addNewDevices() {
    const auto registry = registry_.lock();
    if (!registry) return;
    QList<Ref<NMMCaptureDevice>> inputs;
    for (const auto& device : deviceBrowser_->connectedDevices())
        if (!devices_.contains(device)) inputs.append(devices_[device] = make<NMMDeckLinkCaptureDevice>(device));
    std::stable_partition(inputs.begin(), inputs.end(), [&](const auto& input) {
        return registry->deviceWithIdentifier(input->deviceIdentifier) != nullptr;
    });
    for (const auto& input : std::as_const(inputs)) didAddCaptureDevice(input);
}

void NMMDeckLinkCaptureDeviceManager::didRemoveDevice(const Ref<DeckLinkDevice>& device) {
    if (const auto entry = devices_.extract(device)) didRemoveCaptureDevice(entry.mapped());
}

} // namespace vela
