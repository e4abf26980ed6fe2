#include "app/kinds/devices/HYDevice.h"

#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <QScopeGuard>

namespace vela {

namespace {

const QString deviceDefaultsKey = QStringLiteral("HYDeviceDefaults");

Queue queueFor(const NMMCaptureDevice& device, const char* medium) {
    return Queue(QStringLiteral("HYDevice %1 %2 %3").arg(device.displayName(), device.deviceIdentifier(), medium),
                 Queue::Serial, Queue::Quality::UserInteractive);
}

QVariantMap defaultsFor(const NMMCaptureDevice& device) {
    return UserDefaults::standard().value(deviceDefaultsKey).toMap().value(device.deviceIdentifier()).toMap();
}

bool mayLoadDefaults() {
    return !UserDefaults::standard().boolValue(DisableMagicDevicePreferencesKey);
}

QVariantMap storedSettingsFor(const NMMCaptureDevice& device) {
    return defaultsFor(device).value(HYDeviceSettingsKey).toMap();
}

QVariantMap delayOf(const NMMCaptureDevice& device) {
    if (!device.isAudioDevice()) return {};
    return {{HYInputDelayActiveKey, device.delayActive()}, {HYInputDelayTimeKey, device.delayTime()}};
}

} // namespace

HYDevice::HYDevice(const Ref<NMMCaptureDevice>& device)
    : video_{MediaType::Video, queueFor(*device, "video"), nullptr},
      audio_{MediaType::Audio, queueFor(*device, "audio"), nullptr} {
    captureDevice_ = device;
}

HYDevice::~HYDevice() {
    for (Medium* medium : {&video_, &audio_}) medium->queue.sync([medium] { medium->run(nullptr); });
}

void HYDevice::setup() {
    configure(*captureDevice(), std::nullopt, {});
    captureDevice_->setDelegate(weakOf(this));
}

void HYDevice::updateCaptureDevice(const Ref<NMMCaptureDevice>& device) {
    const auto before = captureDevice();
    before->setDelegate({});
    if (device->connected()) {
        QVariantMap settings = before->saveSettings();
        if (settings.isEmpty() && mayLoadDefaults()) settings = storedSettingsFor(*device);
        configure(*device, settings, delayOf(*before));
        hasFailed = false;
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
        if (hasFailed() && connected()) hasFailed = false;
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
        if (audioDelegates_.isEmpty()) audio_.run(nullptr);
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
    QList<int> fitted;
    for (int channel : map) fitted.append(std::min(channel, last));
    return fitted;
}

// ---- What the device tells

void HYDevice::captureDeviceDidOutputSampleBuffer(NMMCaptureDevice&, const SampleBufferRef& buffer) {
    if (buffer->mediaType() == MediaType::Audio) {
        for (const auto& consumer : audioDelegates_.all()) consumer->providerDidOutputAudioSampleBuffer(*this, buffer);
    } else if (buffer->mediaType() == MediaType::Video) {
        if (hasFailed()) hasFailed = false;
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
    if (hasFailed()) return;
    hasFailed = true;
    velaLog(LogDevices, 1, QStringLiteral("Can't capture from %1 (%2): %3").arg(name(), deviceIdentifier(), reason));
}

void HYDevice::captureDeviceDidOutputMetadata(NMMCaptureDevice&, const QVariantMap& metadata) {
    for (const auto& consumer : videoDelegates_.all()) consumer->deviceDidReceiveMetadata(*this, metadata);
}

void HYDevice::captureDeviceDidUpdatePTZValues(NMMCaptureDevice&, const QVariantMap& values) {
    for (const auto& consumer : videoDelegates_.all()) consumer->deviceDidUpdatePTZValues(*this, values);
}

// ---- Storing

void HYDevice::hasNewParameter(NMMCaptureDevice& device, const QString& key) {
    const QString identifier = device.deviceIdentifier;
    if (ignoreParameterChanges_ > 0 || identifier.isEmpty()) return;
    const QVariant value = key == HYDeviceSettingsKey ? device.saveSettings() : delayOf(device).value(key);
    if (!value.isValid()) return;
    UserDefaults::standard().updateValue(deviceDefaultsKey, [&](const QVariant& stored) {
        QVariantMap all = stored.toMap(), entry = all.value(identifier).toMap();
        entry.insert(key, value);
        all.insert(identifier, entry);
        return all;
    });
}

// What `delay` lacks comes from the user's defaults.
void HYDevice::configure(NMMCaptureDevice& device, const std::optional<QVariantMap>& settings,
                         const QVariantMap& delay) {
    ++ignoreParameterChanges_;
    const auto listenAgain = qScopeGuard([this] { --ignoreParameterChanges_; });
    if (settings) device.loadSettings(*settings);
    if (!device.isAudioDevice()) return;
    const QVariantMap defaults = mayLoadDefaults() ? defaultsFor(device) : QVariantMap();
    const auto valueOf = [&](const QString& key) { return (isNumber(delay.value(key)) ? delay : defaults).value(key); };
    device.delayActive = boolValue(valueOf(HYInputDelayActiveKey)).value_or(true);
    device.delayTime = doubleValue(valueOf(HYInputDelayTimeKey)).value_or(0);
}

void HYDevice::configureWithUserDefaults() {
    const auto device = captureDevice();
    if (device->connected() && mayLoadDefaults()) configure(*device, storedSettingsFor(*device), {});
}

void HYDevice::configureWithProperties(const QVariantMap& properties) {
    configure(*captureDevice(), mapValue(properties.value("settings")), properties);
}

QVariantMap HYDevice::dictionaryRepresentation() const {
    const auto device = captureDevice();
    QVariantMap record = delayOf(*device);
    const auto addText = [&](const char* key, const QString& text) {
        if (!text.isEmpty()) record.insert(key, text);
    };
    addText("uniqueID", device->deviceIdentifier);
    addText("modelUniqueID", device->modelIdentifier);
    addText("name", device->displayName);
    if (const QVariantMap settings = device->saveSettings(); !settings.isEmpty()) record.insert("settings", settings);
    return record;
}

} // namespace vela
