#include "app/core/outputs/kinds/HYAudioOutputDestination.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/outputs/EngineOutputs.h"
#include "app/core/audio/outputs/HYAudioOutputTemplateDevice.h"
#include "app/core/outputs/HYOutputDestinationError.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

constexpr Seconds retryInterval(1);
constexpr int stoppedByNewConfiguration = 2;

const bool added =
    addOutputKind<HYAudioOutputDestination>({.representedType = "HYAudioOutputDestination",
                                             .typeIdentifier = "com.nemba.velaCast.outputDestination.audio",
                                             .outputType = HYShowStateProvider::AudioOutput,
                                             .typeDescription = "Audio",
                                             .settingsKey = "audioOutputSettings",
                                             .name = "Audio",
                                             .categoryKey = "bbbb Playout",
                                             .iconType = HYImageAudioAuxOutputType,
                                             .helpText = "Plays an audio mix on a sound device.",
                                             .otherWords = "loudspeakers speakers headphones monitor sound",
                                             .helpTopic = "HYHTOutputDestinationsAudioAux",
                                             .usageName = "AudioPlayout"});

Error outputError(HYOutputDestinationError::Code code) {
    return HYOutputDestinationError::errorWithCode(code);
}

} // namespace

// ---- Settings

void HYAudioOutputDestinationSettings::setup() {
    HYWriterOutputDestinationSettings::setup();
    tokens_.push_back(deviceUID.observe(this, [this](const QString&) { lookUpDevice(); }));
    const auto engine = context()->audioEngine();
    if (!engine) return;
    for (const QString& name : {HYAudioAddedOutputDeviceNotification, HYAudioRemovedOutputDeviceNotification,
                                HYAudioFoundOutputDevicesNotification})
        tokens_.push_back(NotificationCenter::shared().observe(this, name, engine.get(),
                                                               [this](Notification&) { devicesDidChange(); }));
    lookUpDevice();
}

void HYAudioOutputDestinationSettings::cleanup() {
    tokens_.clear();
    HYWriterOutputDestinationSettings::cleanup();
}

const Fields& HYAudioOutputDestinationSettings::fields() const {
    static const Fields own{
        {.key = "deviceUID", .apiKey = "device", .name = "Device", .description = "Empty for the default device."},
        {.key = "leftChannel", .apiKey = "left-channel", .name = "Left Channel", .min = -1, .isStored = false},
        {.key = "rightChannel", .apiKey = "right-channel", .name = "Right Channel", .min = -1, .isStored = false},
        {.key = "volume",
         .apiKey = "volume",
         .name = "Volume",
         .description = "How loud the output is on the device, up to 1.",
         .min = 0,
         .max = 1,
         .isStored = false}};
    return own;
}

void HYAudioOutputDestinationSettings::lookUpDevice() {
    const auto engine = context()->audioEngine();
    const auto usual = engine && deviceUID().isEmpty() ? engine->outputs()->defaultOutputDevice() : nullptr;
    findDevice(usual ? usual->deviceUID() : deviceUID());
}

void HYAudioOutputDestinationSettings::devicesDidChange() {
    const auto playing = keepsDevice ? outputDevice() : nullptr;
    playing ? findDevice(playing->deviceUID()) : lookUpDevice();
}

void HYAudioOutputDestinationSettings::findDevice(const QString& uid) {
    const auto known = outputDevice();
    const auto engine = context()->audioEngine();
    auto device = engine ? engine->outputs()->outputDeviceForUID(uid) : nullptr;
    if (!device && !uid.isEmpty()) {
        const bool isSame = known && known->deviceUID() == uid;
        if (isSame && std::dynamic_pointer_cast<HYAudioOutputTemplateDevice>(known)) return;
        device = make<HYAudioOutputTemplateDevice>(uid, isSame ? known->name() : QString());
    }
    if (device != known) outputDevice = device;
}

QList<int> HYAudioOutputDestinationSettings::channelMap() const {
    const auto device = outputDevice();
    const int first = std::min(leftChannel(), rightChannel());
    // Headsets lack the second one while their microphone is in use.
    if (device && device->channelCount() == 1 && first <= 0) return {0, 0};
    if (first >= 0) return {leftChannel(), rightChannel()};
    const QList<int> preferred = device ? device->preferredChannelMap() : QList<int>();
    return preferred.isEmpty() ? QList<int>{0, 1} : preferred;
}

bool HYAudioOutputDestinationSettings::ready() const {
    const auto device = outputDevice();
    const auto audio = audioProvider();
    return device && device->deviceIsConnected() && audio && audio->hasAudio();
}

bool HYAudioOutputDestinationSettings::lacksOnlyDevice() const {
    const auto device = outputDevice();
    const auto audio = audioProvider();
    return !deviceUID().isEmpty() && device && !device->deviceIsConnected() && audio && audio->hasAudio();
}

Trouble HYAudioOutputDestinationSettings::missing() const {
    const auto device = outputDevice();
    if (device && ready()) return {.text = device->obstacle};
    if (device && !device->deviceIsConnected())
        return {.text = device->name() + " is not connected",
                .weight = Trouble::Weight::Error,
                .advice = "Connect the device, or choose another one."};
    return {.text = device ? "No audio mix is chosen" : "No audio device", .weight = Trouble::Weight::Note};
}

QString HYAudioOutputDestinationSettings::summary() const {
    const auto device = outputDevice();
    return device ? device->displayName() : QStringLiteral("No audio device");
}

QStringList HYAudioOutputDestinationSettings::keyPathsAffecting(const QString& key) const {
    QStringList paths = HYWriterOutputDestinationSettings::keyPathsAffecting(key);
    if (key == "ready")
        paths << "outputDevice.deviceIsConnected"
              << "audioProvider.hasAudio";
    if (key == "summary") paths << "outputDevice.obstacle";
    return paths;
}

QVariantMap HYAudioOutputDestinationSettings::dictionaryRepresentation() const {
    QVariantMap dictionary = HYWriterOutputDestinationSettings::dictionaryRepresentation();
    dictionary["channelMap"] = QVariantList{leftChannel(), rightChannel()};
    if (volume() != 1) dictionary["volume"] = volume(); // shows without one stay as they are
    if (const auto device = outputDevice(); device && !deviceUID().isEmpty()) dictionary["deviceName"] = device->name();
    return dictionary;
}

void HYAudioOutputDestinationSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    HYWriterOutputDestinationSettings::restoreWithDictionary(dictionary);
    const QVariantList map = listValue(dictionary["channelMap"]).value_or(QVariantList());
    if (map.size() == 2 && isNumber(map[0]) && isNumber(map[1])) {
        leftChannel = map[0].toInt();
        rightChannel = map[1].toInt();
    }
    if (const auto stored = doubleValue(dictionary["volume"])) volume = std::clamp(*stored, 0.0, 1.0);
    const auto name = stringValue(dictionary["deviceName"]);
    if (name && std::dynamic_pointer_cast<HYAudioOutputTemplateDevice>(outputDevice()))
        outputDevice = make<HYAudioOutputTemplateDevice>(deviceUID(), *name);
}

// ---- Playing

Ref<HYOutputDestinationSettings> HYAudioOutputDestination::makeSettings() {
    videoProvider()->updateProviderType(HYVideoProviderKind::None);
    return make<HYAudioOutputDestinationSettings>(context(), videoProvider(), audioProvider());
}

Ref<HYAudioOutputDestinationSettings> HYAudioOutputDestination::ownSettings() const {
    return std::static_pointer_cast<HYAudioOutputDestinationSettings>(settings());
}

bool HYAudioOutputDestination::canBegin() const {
    return HYWriterOutputDestination::canBegin() || ownSettings()->lacksOnlyDevice();
}

bool HYAudioOutputDestination::mayRun() {
    ownSettings()->lookUpDevice(); // the default may be another one by now
    return HYWriterOutputDestination::mayRun();
}

// The loudspeakers of a hall are often switched on after its show has begun by itself.
void HYAudioOutputDestination::beginRun(bool, const Done& begun) {
    const auto connected = connect();
    if (!connected && !ownSettings()->lacksOnlyDevice()) return begun(connected.error());
    Trouble missing = ownSettings()->missing();
    missing.kind = Trouble::Kind::Event; // told before the start, too: no gap
    troubles->tell("device", missing);
    ownSettings()->keepsDevice = true;
    audioProvider()->startAudioProvider();
    followChanges();
    begun({});
}

void HYAudioOutputDestination::endRun(const Error&, bool, const Done& ended) {
    runTokens_.clear();
    retryTimer_.cancel();
    disconnect();
    troubles->withdraw("device");
    ownSettings()->keepsDevice = false;
    ownSettings()->lookUpDevice();
    audioProvider()->stopAudioProvider();
    ended({});
}

// The timer finds a device that has failed and is well again, and channels that have become free.
void HYAudioOutputDestination::followChanges() {
    for (const char* key : {"outputDevice", "leftChannel", "rightChannel", "audioProvider.mixConfiguration"})
        runTokens_.push_back(ownSettings()->observe(this, key, [this](const Change&) { keepPlaying(); }));
    runTokens_.push_back(NotificationCenter::shared().observe(
        this, HYAudioDisconnectedOutputDeviceNotification, audioEngine().get(), [this](Notification& notice) {
            if (notice.userInfo.value("stopError").toInt() == stoppedByNewConfiguration) keepPlaying();
        }));
    runTokens_.push_back(ownSettings()->volume.observe(this, [this](double) {
        if (route_) applyVolume(*route_->device);
    }));
    retryTimer_ = Timer(Queue::main(), retryInterval, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->keepPlaying();
    });
}

void HYAudioOutputDestination::applyVolume(AudioOutput& device) const {
    device.setChannelVolume(ownChannels_, float(ownSettings()->volume()));
}

void HYAudioOutputDestination::keepPlaying() {
    if (!ownSettings()->keepsDevice) return;
    const auto connected = connect();
    Trouble trouble = ownSettings()->missing();
    if (!connected && trouble.text.isEmpty())
        trouble = {.text = connected.error().localizedDescription(),
                   .weight = Trouble::Weight::Error,
                   .advice = connected.error().localizedRecoverySuggestion()};
    if (!connected) offerDefaultDevice(trouble);
    troubles->tell("device", trouble);
}

// Some laptops have their headphones' socket in place of the loudspeaker as soon as something is plugged in. Whether
// others may hear the mix is for the user to say.
void HYAudioOutputDestination::offerDefaultDevice(Trouble& trouble) {
    const auto devices = AudioDevices::shared();
    const auto usual = devices->device(devices->defaultDevice(AudioDevices::Output));
    const auto playing = ownSettings()->outputDevice();
    if (!ownSettings()->deviceUID().isEmpty() || !usual || !playing || playing->deviceIsConnected()) return;
    trouble.advice = "Connect the device, or use the default one, which is " + usual->name + " now.";
    trouble.remedy = "Use Default Device";
    trouble.mend = [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->ownSettings()->lookUpDevice();
    };
}

Result<void> HYAudioOutputDestination::connect() {
    const Route wanted{ownSettings()->outputDevice(), audioProviderAudioMix(), ownSettings()->channelMap()};
    const auto engine = audioEngine();
    if (!engine || !wanted.device || !wanted.device->deviceIsConnected()) {
        if (route_ != wanted) disconnect(); // when only the sound server is away, the device keeps its mixes
        return outputError(HYOutputDestinationError::DeviceUnavailable);
    }
    // The mix alone tells nothing: another output may play the same one on other channels.
    const QList<int> playing = wanted.device->connectedOutputChannels();
    const bool hasChannels = std::ranges::all_of(ownChannels_, [&](int one) { return playing.contains(one); });
    if (route_ == wanted) {
        if (wanted.device->isConnectedToMix(wanted.mix) && hasChannels) return {};
        route_.reset(); // the device has dropped it
    }
    disconnect();
    if (wanted.mix == HYAudioNoMix) return {}; // silent until the user chooses again
    ownChannels_ = wanted.channelMap;
    ownChannels_.removeIf([taken = wanted.device->connectedOutputChannels()](int one) { return taken.contains(one); });
    applyVolume(*wanted.device); // before anything is heard
    if (engine->outputs()->connectMix(wanted.mix, wanted.device, wanted.channelMap) != AudioOk)
        return Error::describing(HYOutputDestinationError::domain, HYOutputDestinationError::DeviceUnavailable,
                                 "The device does not play on these channels.",
                                 "Choose channels that it has and that no other output uses.");
    route_ = wanted;
    return {};
}

void HYAudioOutputDestination::disconnect() {
    const auto route = std::exchange(route_, std::nullopt);
    if (const auto engine = audioEngine(); engine && route)
        engine->outputs()->disconnectMix(route->mix, route->device, route->channelMap);
}

QString HYAudioOutputDestination::errorRecoveryMessage() const {
    return QStringLiteral("Connect the device, or choose another one.");
}

} // namespace vela
