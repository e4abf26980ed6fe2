#include "app/kinds/devices/HYDevice.h"

#include "app/core/outputs/HYOutputDestination.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/kinds/devices/OfflineReasons.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <QScopeGuard>

namespace vela {

namespace {

const QString DeviceDefaultsKey = QStringLiteral("HYDeviceDefaults"),
              DelayActiveKey = QStringLiteral("HYInputDelayActive"), DelayTimeKey = QStringLiteral("HYInputDelayTime");

Queue queueFor(const NMMCaptureDevice& device, const char* medium) {
    return Queue(QStringLiteral("HYDevice %1 %2 %3").arg(device.displayName(), device.deviceIdentifier(), medium),
                 Queue::Serial, Queue::Quality::UserInteractive);
}

bool mayLoadDefaults() {
    return !UserDefaults::standard().boolValue(DisableMagicDevicePreferencesKey);
}

QVariantMap defaultsFor(const NMMCaptureDevice& device) {
    if (!mayLoadDefaults()) return {};
    const QVariantMap all = UserDefaults::standard().value(DeviceDefaultsKey).toMap();
    return all.value(device.deviceIdentifier, all.value(device.otherIdentifier)).toMap();
}

void storeDefaults(const NMMCaptureDevice& device, const QVariantMap& values) {
    const QString identifier = device.deviceIdentifier;
    if (identifier.isEmpty()) return;
    UserDefaults::standard().updateValue(DeviceDefaultsKey, [&](const QVariant& stored) {
        QVariantMap all = stored.toMap(), entry = all.value(identifier).toMap();
        entry.insert(values);
        all.insert(identifier, entry);
        return all;
    });
}

void endFailure(HYDevice& device) {
    if (!device.failure().isEmpty()) device.failure = QString();
}

} // namespace

void InputDelay::addTo(QVariantMap& dictionary) const {
    dictionary.insert(DelayActiveKey, isActive);
    dictionary.insert(DelayTimeKey, seconds);
}

InputDelay InputDelay::fromDictionary(const QVariantMap& dictionary, const InputDelay& otherwise) {
    const double seconds = doubleValue(dictionary.value(DelayTimeKey)).value_or(otherwise.seconds);
    return {boolValue(dictionary.value(DelayActiveKey)).value_or(otherwise.isActive),
            seconds > 0 ? std::min(seconds, longest) : 0};
}

HYDevice::HYDevice(const Ref<NMMCaptureDevice>& device)
    : video_{MediaType::Video, queueFor(*device, "video"), nullptr},
      audio_{MediaType::Audio, queueFor(*device, "audio"), nullptr} {
    captureDevice_ = device;
}

HYDevice::~HYDevice() {
    for (Medium* medium : {&video_, &audio_}) medium->queue.sync([medium] { medium->run(nullptr); });
}

void HYDevice::setup() {
    captureDevice_->setDelegate(weakOf(this));
}

void HYDevice::updateCaptureDevice(const Ref<NMMCaptureDevice>& device) {
    const auto before = captureDevice();
    before->setDelegate({});
    if (device->connected()) {
        QVariantMap settings = before->saveSettings();
        if (settings.isEmpty()) settings = defaultsFor(*device).value(HYDeviceSettingsKey).toMap();
        loadSettings(*device, settings);
        failure = QString();
    } else if (!videoDelegates_.isEmpty() || !audioDelegates_.isEmpty()) {
        reportFailure(QStringLiteral("It is disconnected."));
    }
    device->setDelegate(weakOf(this));
    captureDevice_ = device;
    for (Medium* medium : {&video_, &audio_})
        medium->queue.sync([&] {
            if (medium->running == before) medium->run(nullptr);
        });
}

HYDeviceType HYDevice::type() const {
    return modelIdentifier().contains(u"iOS") ? HYDeviceType::IOS : captureDevice_->deviceType();
}

QString HYDevice::deviceTypeIdentifier() const {
    constexpr const char* names[] = {"avfoundation", "avfoundation", "ios", "bmd", "ndi", "aja", "bmddual"};
    return QStringLiteral("com.nemba.devicetype.") + names[int(type())];
}

QString HYDevice::description() const {
    return QStringLiteral("<%1:0x%2 captureDevice:%3>")
        .arg(className(), QString::number(quintptr(this), 16), captureDevice_->description());
}

// ---- Consumers

bool HYDevice::isChosenOutside(const Show& show) const {
    return std::ranges::any_of(choosers_.all(), [&show](const auto& source) {
        return !source->isCleanedUp() && source->show().get() != &show;
    });
}

bool HYDevice::isChosen(const Show* show) const {
    return std::ranges::any_of(choosers_.all(), [show](const auto& source) {
        return !source->isCleanedUp() && (!show || source->show().get() == show);
    });
}

Ref<Show> HYDevice::showOnAirOutside(const Show& show) const {
    Ref<Show> found;
    for (const auto& source : choosers_.all()) {
        const auto owner = source->tallyState() == HYTallyStateProgram ? source->show() : nullptr;
        const auto outputs = owner ? owner->outputDestinationManager : nullptr;
        if (!outputs || std::ranges::none_of(outputs->toArray(), &HYOutputDestination::isActive)) continue;
        if (owner.get() == &show) return nullptr;
        found = owner;
    }
    return found;
}

void HYDevice::Medium::run(const Ref<NMMCaptureDevice>& device) {
    if (running == device) return;
    if (running) running->stopMediaType(type);
    running = device;
    if (running) running->startMediaType(type, queue);
}

void HYDevice::addVideoDelegate(const Ref<HYDeviceVideoDelegate>& delegate, bool startDevice) {
    videoDelegates_.add(delegate);
    if (startDevice) startDeviceIfNecessary();
    updateCaptureDeviceTallyState();
}

void HYDevice::startDeviceIfNecessary() {
    video_.queue.sync([this] {
        if (!videoDelegates_.isEmpty()) video_.run(captureDevice());
    });
}

void HYDevice::removeVideoDelegate(const HYDeviceVideoDelegate* delegate) {
    videoDelegates_.remove(delegate);
    updateCaptureDeviceTallyState();
    video_.queue.sync([this] {
        if (!videoDelegates_.isEmpty()) return;
        video_.run(nullptr);
        if (connected()) endFailure(*this);
    });
}

void HYDevice::addAudioDelegate(const Ref<HYAudioDataProviderDelegate>& delegate) {
    audio_.queue.sync([&] {
        audioDelegates_.add(delegate);
        audio_.run(captureDevice());
    });
}

void HYDevice::removeAudioDelegate(const HYAudioDataProviderDelegate* delegate) {
    audio_.queue.sync([&] {
        audioDelegates_.remove(delegate);
        if (!audioDelegates_.isEmpty()) return;
        audio_.run(nullptr);
        if (videoDelegates_.isEmpty() && connected()) endFailure(*this);
    });
}

void HYDevice::updateCaptureDeviceTallyState() {
    QList<Ref<HYDeviceVideoDelegate>> consumers; // let go after the lock
    std::lock_guard lock(tallyMutex_);
    consumers = videoDelegates_.all();
    bool isOnPreview = false, isOnProgram = false;
    for (const auto& consumer : std::as_const(consumers)) {
        isOnPreview |= consumer->previewTallyState() == HYTallyStatePreview;
        isOnProgram |= consumer->programTallyState() == HYTallyStateProgram;
    }
    captureDevice_->setTally(isOnPreview, isOnProgram);
}

QList<int> HYDevice::validateChannelMap(const QList<int>& map) const {
    const int last = int(inputChannels().size()) - 1;
    // Those who push their sound tell only with it how many channels they have. The engine looks there.
    if (last < 0 || audioDeviceUid().isEmpty()) return map;
    QList<int> fitted;
    for (int channel : map) fitted.append(std::min(channel, last));
    return fitted;
}

// ---- What the device tells

void HYDevice::captureDeviceDidOutputSampleBuffer(NMMCaptureDevice&, const SampleBufferRef& buffer) {
    const bool isSound = buffer->mediaType() == MediaType::Audio;
    if (!isSound || videoDelegates_.isEmpty()) endFailure(*this); // sound may come although the picture fails
    if (isSound) {
        for (const auto& consumer : audioDelegates_.all()) consumer->providerDidOutputAudioSampleBuffer(*this, buffer);
    } else if (buffer->mediaType() == MediaType::Video) {
        for (const auto& consumer : videoDelegates_.all()) consumer->deviceDidOutputVideoSampleBuffer(*this, buffer);
    }
}

// A machine that is too slow would fill the log.
void HYDevice::captureDeviceDidDropSampleBuffer(NMMCaptureDevice& device, const SampleBufferRef&) {
    constexpr double quietSeconds = 10;
    if (hostSeconds() - lastDropLogged_ < quietSeconds) return;
    lastDropLogged_ = hostSeconds();
    logMessage(QStringLiteral("%1 %2").arg(QLatin1String(__func__), device.description()));
}

void HYDevice::captureDeviceDidFail(NMMCaptureDevice&, const QString& reason) {
    reportFailure(reason);
}

void HYDevice::reportFailure(const QString& reason) {
    if (!failure().isEmpty()) return;
    failure = reason;
    velaLog(LogDevices, 1, QStringLiteral("Can't capture from %1 (%2): %3").arg(name(), deviceIdentifier(), reason));
}

QString HYDevice::textOfTrouble() const {
    if (connected()) return failure().isEmpty() ? captureDevice()->obstacle() : failure();
    const QString reason = offlineReasonForDevice(*captureDevice());
    if (!reason.isEmpty()) return reason;
    return (name().isEmpty() ? QStringLiteral("The device") : name()) + " is not connected";
}

void HYDevice::captureDeviceDidOutputMetadata(NMMCaptureDevice&, const QVariantMap& metadata) {
    for (const auto& consumer : videoDelegates_.all()) consumer->deviceDidReceiveMetadata(*this, metadata);
}

void HYDevice::captureDeviceDidUpdatePTZValues(NMMCaptureDevice&, const QVariantMap& values) {
    for (const auto& consumer : videoDelegates_.all()) consumer->deviceDidUpdatePTZValues(*this, values);
}

// ---- Storing

void HYDevice::hasNewSettings(NMMCaptureDevice& device) {
    if (ignoreNewSettings_ > 0) return;
    isSetByHand_ = true;
    storeDefaults(device, {{HYDeviceSettingsKey, device.saveSettings()}});
}

void HYDevice::loadSettings(NMMCaptureDevice& device, const QVariantMap& settings) {
    ++ignoreNewSettings_;
    const auto listenAgain = qScopeGuard([this] { --ignoreNewSettings_; });
    device.loadSettings(settings);
}

void HYDevice::configureWithUserDefaults() {
    const auto device = captureDevice();
    const bool hasSettingsOfShow = hasSettingsOfAnother(nullptr);
    if (!device->connected() || !mayLoadDefaults() || isRunning() || (hasSettingsOfShow && isChosen())) return;
    settingsOf_ = Weak<Object>();
    isSetByHand_ = false;
    loadSettings(*device, defaultsFor(*device).value(HYDeviceSettingsKey).toMap());
    device->followSizeOfShow(); // which may be another show than the last time
}

// Also when that other one has closed.
bool HYDevice::hasSettingsOfAnother(const Ref<Show>& show) const {
    const Weak<Object> owner = settingsOf_;
    return !isSameObject(owner, Weak<Object>()) && !isSameObject(owner, Weak<Object>(show));
}

void HYDevice::configureForShow(const Ref<Show>& show, const QVariantMap& record) {
    const auto settings = mapValue(record.value("settings"));
    if (!settings || !show) return;
    if (isChosen() && (!hasSettingsOfAnother(show) || isRunning() || isChosenOutside(*show))) return;
    settingsOf_ = show;
    isSetByHand_ = false;
    loadSettings(*captureDevice(), *settings);
}

QVariantMap HYDevice::recordFor(QVariantMap choice, const Ref<Show>& show) const {
    if (choice.contains("settings") && (!isSetByHand_ || hasSettingsOfAnother(show))) return choice;
    if (const QVariantMap settings = captureDevice()->saveSettings(); !settings.isEmpty())
        choice.insert("settings", settings);
    return choice;
}

InputDelay HYDevice::usualDelay() const {
    return InputDelay::fromDictionary(defaultsFor(*captureDevice()), {});
}

void HYDevice::setUsualDelay(const InputDelay& delay) const {
    QVariantMap values;
    delay.addTo(values);
    storeDefaults(*captureDevice(), values);
}

QVariantMap HYDevice::dictionaryRepresentation() const {
    const auto device = captureDevice();
    QVariantMap record;
    const auto addText = [&](const char* key, const QString& text) {
        if (!text.isEmpty()) record.insert(key, text);
    };
    addText("uniqueID", device->deviceIdentifier);
    addText("modelUniqueID", device->modelIdentifier);
    addText("name", device->displayName);
    addText("place", device->place);
    if (device->hasSerialNumber()) record.insert("hasSerialNumber", true);
    if (const QVariantMap settings = device->saveSettings(); !settings.isEmpty()) record.insert("settings", settings);
    return record;
}

QVariantMap choiceOf(const Ref<HYDevice>& device) {
    QVariantMap choice = device ? device->dictionaryRepresentation() : QVariantMap();
    choice.remove("settings");
    return choice;
}

} // namespace vela
