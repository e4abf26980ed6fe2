#include "app/kinds/devices/HYDevice.h"

#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/core/outputs/HYOutputDestination.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/kinds/devices/CaptureFormats.h"
#include "app/kinds/devices/OfflineReasons.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <ranges>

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

bool isOnAir(const HYSource& source, const Show& show) {
    const auto outputs = source.tallyState() == HYTallyStateProgram ? show.outputDestinationManager : nullptr;
    return outputs && std::ranges::any_of(outputs->toArray(), &HYOutputDestination::isActive);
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
    if (connected()) loadSettings(*captureDevice());
    captureDevice_->setDelegate(weakOf(this));
}

void HYDevice::updateCaptureDevice(const Ref<NMMCaptureDevice>& device) {
    const auto before = captureDevice();
    before->setDelegate({});
    if (device->connected()) {
        loadSettings(*device);
        failure = QString();
    } else if (!videoDelegates_.isEmpty() || !audioDelegates_.isEmpty()) {
        reportFailure(QStringLiteral("It is disconnected."));
    }
    device->setDelegate(weakOf(this));
    captureDevice_ = device;
    receiveForAll();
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

// ---- Whose settings it has

void HYDevice::addChooser(const Ref<HYSource>& source) {
    choosers_.add(source);
    const auto show = source->show();
    if (const auto device = captureDevice(); show && settings(show).isEmpty())
        keep(show, device->isFeed() ? QVariantMap() : device->saveSettings());
    loadSettingsAtRest();
}

void HYDevice::removeChooser(const HYSource* source) {
    choosers_.remove(source);
    loadSettingsAtRest();
}

QList<Ref<Show>> HYDevice::shows(bool areOnAir) const {
    QList<Ref<Show>> found;
    for (const auto& source : choosers_.all())
        if (auto show = source->show(); show && (!areOnAir || isOnAir(*source, *show))) found.append(std::move(show));
    return found;
}

Ref<Show> HYDevice::leader() const {
    auto candidates = shows(true);
    if (candidates.isEmpty()) candidates = shows(false);
    std::lock_guard lock(keptMutex_);
    for (const Kept& kept : kept_ | std::views::reverse)
        for (const auto& show : std::as_const(candidates))
            if (isSameObject(kept.show, show)) return show;
    return nullptr;
}

Ref<Show> HYDevice::showOnAirOutside(const Show& show) const {
    const auto onAir = shows(true);
    const bool isOnAir = std::ranges::find(onAir, &show, [](const auto& each) { return each.get(); }) != onAir.end();
    return isOnAir ? nullptr : onAir.value(0);
}

HYDevice::Kept& HYDevice::keptBy(const Ref<Show>& show) {
    std::erase_if(kept_, [](const Kept& kept) { return kept.show.expired(); });
    const auto found = std::ranges::find_if(kept_, [&](const Kept& kept) { return isSameObject(kept.show, show); });
    return found == kept_.end() ? *kept_.insert(kept_.begin(), {show, {}}) : *found;
}

QVariantMap HYDevice::settings(const Ref<Show>& show) const {
    std::lock_guard lock(keptMutex_);
    const auto found = std::ranges::find_if(kept_, [&](const Kept& kept) { return isSameObject(kept.show, show); });
    return found == kept_.end() ? QVariantMap() : found->settings;
}

void HYDevice::keep(const Ref<Show>& show, const QVariantMap& settings) {
    std::lock_guard lock(keptMutex_);
    keptBy(show).settings = settings;
}

void HYDevice::prepareFor(const Ref<Show>& show) {
    if (!show) return;
    {
        std::lock_guard lock(keptMutex_);
        Kept& kept = keptBy(show);
        std::rotate(&kept, &kept + 1, kept_.data() + kept_.size());
    }
    loadSettingsAtRest();
    video_.queue.sync([] {});
}

// A show that is being opened tells its size, too. It may need more of a device that another one shows, but not less.
void HYDevice::followSizeOf(const Show& show) const {
    const auto leading = leader();
    if (leading && leading.get() != &show) return;
    const auto device = captureDevice();
    const QSize needed = wideSizeFor(show.videoSize()), present = wideSizeFor(device->sizeOfShow);
    const bool isMore = needed != present && needed.expandedTo(present) == needed;
    if (!isMore && show.documentIsOpening() && isSeen()) return;
    device->sizeOfShow = show.videoSize();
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
    receiveForAll();
    if (startDevice) startDeviceIfNecessary();
    updateCaptureDeviceTallyState();
}

void HYDevice::receiveForAll() const {
    QList<QVariantMap> wishes;
    for (const auto& consumer : videoDelegates_.all()) {
        const auto source = std::dynamic_pointer_cast<HYSource>(consumer);
        wishes.append(source ? settings(source->show()) : QVariantMap());
    }
    captureDevice()->receiveFor(wishes);
}

void HYDevice::startDeviceIfNecessary() {
    video_.queue.sync([this] {
        if (videoDelegates_.isEmpty()) return;
        if (video_.running) video_.running->repeatPicture();
        video_.run(captureDevice());
    });
}

void HYDevice::removeVideoDelegate(const HYDeviceVideoDelegate* delegate) {
    videoDelegates_.remove(delegate);
    updateCaptureDeviceTallyState();
    video_.queue.sync([this] {
        if (!videoDelegates_.isEmpty()) return;
        video_.run(nullptr);
        secondField_.cancel();
        fields_ = {};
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
        const double arrival = hostSeconds();
        secondField_.cancel(); // came too late
        const SampleBufferRef picture = fields_.first(buffer);
        handOn(picture);
        const double duration = picture == buffer ? 0 : picture->duration().seconds();
        if (duration > 0)
            secondField_ =
                Timer::once(video_.queue, Seconds(arrival + duration - hostSeconds()), [weak = weakOf(this)] {
                    if (const auto self = weak.lock()) self->handOn(self->fields_.second());
                });
    }
}

void HYDevice::handOn(const SampleBufferRef& picture) {
    if (!picture) return;
    for (const auto& consumer : videoDelegates_.all()) consumer->deviceDidOutputVideoSampleBuffer(*this, picture);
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
    if (failure() == reason) return;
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
    if (video_.queue.isCurrent()) return; // they are being loaded
    const QVariantMap settings = device.saveSettings();
    if (const auto show = leader()) keep(show, settings);
    if (device.isFeed()) return receiveForAll();
    storeDefaults(device, {{HYDeviceSettingsKey, settings}});
}

void HYDevice::loadSettings(NMMCaptureDevice& device) const {
    const auto show = leader();
    QVariantMap loaded = show ? settings(show) : QVariantMap();
    if (loaded.isEmpty() && !device.isFeed()) {
        if (!mayLoadDefaults())
            return velaLog(LogDevices, 2,
                           QStringLiteral("Loading of Magic Device Preferences was disabled in the User Defaults!"));
        loaded = defaultsFor(device).value(HYDeviceSettingsKey).toMap();
    }
    device.sizeOfShow =
        show ? show->videoSize() : HYUserDefaults::userDefaultSizeForKey("HYDeviceDefaultFallbackVideoFormat").toSize();
    device.loadSettings(loaded);
}

// A show that is being read shows nothing yet, though it may have live layers and takes the place of another.
bool HYDevice::isSeen() const {
    return std::ranges::any_of(videoDelegates_.all(), [](const auto& consumer) {
        const auto source = std::dynamic_pointer_cast<HYSource>(consumer);
        const auto show = source ? source->show() : nullptr;
        return !show || !show->documentIsOpening();
    });
}

// A card's sound stops for a moment when its pictures change.
void HYDevice::loadSettingsAtRest() const {
    video_.queue.async([self = refOf(this)] {
        const auto device = self->captureDevice();
        const bool isHeard = self->type() == HYDeviceType::DeckLink && !self->shows(true).isEmpty();
        const bool isAtRest = !self->isSeen() && !isHeard;
        if (self->connected() && (isAtRest || device->isFeed())) self->loadSettings(*device);
        if (isAtRest) self->receiveForAll();
    });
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
