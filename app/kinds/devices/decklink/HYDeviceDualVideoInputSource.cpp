#include "app/kinds/devices/decklink/HYDeviceDualVideoInputSource.h"

#include "app/core/sources/SourceKind.h"
#include "app/kinds/devices/decklink/HYAlphaCompositingShader.h"
#include "app/kinds/devices/decklink/NMMDeckLinkCaptureDevice.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/threads/HostClock.h"

namespace vela {

namespace {

constexpr int captureGroupID = 1234;
const QString fillNameKey = QStringLiteral("fill-video-device-name");

const bool added = addSourceKind<HYDeviceDualVideoInputSource>(
    "HYDeviceDualVideoInputSource", "com.nemba.velaCast.sources.deviceVideoSource",
    SourceTemplateRecord{.className = "HYDualVideoInputDeviceSourceTemplate",
                         .name = "Key & Fill",
                         .categoryKey = "Local Source",
                         .order = 40,
                         .iconType = "HYImageCameraType",
                         .helpText =
                             "Combine a key and a fill video feed to produce a single transparent video source.",
                         .helpTopic = "HYHTSourcesDualVideo"});

Ref<NMMDeckLinkCaptureDevice> cardOf(const Ref<HYDevice>& input) {
    return input ? std::dynamic_pointer_cast<NMMDeckLinkCaptureDevice>(input->captureDevice()) : nullptr;
}

// Two inputs of cards that begin to deliver together: when both have their signal, or have had their time.
struct SynchronisedStart {
    std::array<Ref<HYDevice>, 2> inputs;
    std::array<Token, 2> locking;
    double giveUpAt = hostSeconds() + 5;
};

void startWhenLocked(const std::shared_ptr<SynchronisedStart>& start) {
    const bool areLocked = std::ranges::all_of(start->inputs, [](const auto& input) {
        const auto card = cardOf(input);
        return card && card->device->isVideoInputSignalLocked();
    });
    if (!areLocked && hostSeconds() < start->giveUpAt)
        return Queue::global().after(Seconds(0.1), [start] { startWhenLocked(start); });
    for (const auto& input : start->inputs) input->startDeviceIfNecessary(); // not one that was left meanwhile
}

} // namespace

HYDeviceDualVideoInputSource::~HYDeviceDualVideoInputSource() {
    leaveInputs();
}

void HYDeviceDualVideoInputSource::setup() {
    HYDeviceVideoSource::setup();
    observations_.push_back(observe(this, "secondVideoDevice.connected", [this](const Change&) {
        willChangeValueForKey("isMissing");
        didChangeValueForKey("isMissing");
        followVideoDevice();
    }));
}

QList<HYDeviceAudioSource::DeviceUse> HYDeviceDualVideoInputSource::devices() const {
    return HYDeviceVideoSource::devices()
           << DeviceUse{"secondVideoDevice", "fill-video", secondVideoDeviceChoice, secondVideoDevice};
}

void HYDeviceDualVideoInputSource::setupAsNewSource() {
    chooseDevicesOfType(HYDeviceType::Any);
    secondVideoDeviceChoice = videoDeviceChoice;
    nameFallback = Bundle::main().localizedString("Key & Fill") + u' ' + QString::number(sourceNumber());
    generateIcons();
}

// ---- Following the inputs

void HYDeviceDualVideoInputSource::followVideoDevice() {
    std::lock_guard lock(inputsMutex_);
    Inputs wanted{videoDevice(), secondVideoDevice()};
    for (auto& input : wanted)
        if (!active() || !isPresent(input)) input = nullptr;
    if (wanted[1] == wanted[0]) wanted[1] = nullptr; // all its frames count as keys
    if (wanted == inputs_) return;

    leaveInputs();
    {
        std::lock_guard pairingLock(pairingMutex_);
        pairing_ = {};
    }
    setVideoFrameAndApplyFilter(nullptr);
    resetPerformanceMetering();
    setStatus(ServiceStatus::Waiting);
    inputs_ = wanted;
    joinInputs();
}

void HYDeviceDualVideoInputSource::leaveInputs() {
    for (const auto& input : inputs_) {
        if (input) input->removeVideoDelegate(this);
        if (const auto card = cardOf(input)) card->device->setCaptureGroupID(std::nullopt);
    }
}

void HYDeviceDualVideoInputSource::joinInputs() {
    const auto key = cardOf(inputs_[0]), fill = cardOf(inputs_[1]);
    const bool areCards = key && fill;
    for (const auto& input : inputs_) {
        if (!input) continue;
        input->prepareFor(show());
        input->addVideoDelegate(refOf(this), !areCards);
    }
    if (!areCards) return;

    if (key->device->card.synchronizeToCaptureGroupSupported && fill->device->card.synchronizeToCaptureGroupSupported)
        for (const auto& card : {key, fill}) card->device->setCaptureGroupID(captureGroupID);
    startWhenLocked(std::make_shared<SynchronisedStart>(
        SynchronisedStart{inputs_, {key->initializeCapture(), fill->initializeCapture()}}));
}

void HYDeviceDualVideoInputSource::deviceDidOutputVideoSampleBuffer(HYDevice& device, const SampleBufferRef& buffer) {
    const bool isKey = &device == videoDevice().get();
    if (!isKey && &device != secondVideoDevice().get()) return;
    if (!buffer->image || !buffer->presentationTime().isNumeric()) return;

    std::lock_guard lock(pairingMutex_);
    const auto pair =
        pairing_.add(isKey ? KeyFillPairing::Key : KeyFillPairing::Fill, buffer->presentationTime(), buffer->image);
    const auto joined =
        pair ? HYAlphaCompositingShader(*pair->key, *pair->fill, invertKeyMatte, multipliesFill) : nullptr;
    if (!joined) return;
    setStatus(ServiceStatus::Synchronized);
    HYDeviceVideoSource::deviceDidOutputVideoSampleBuffer(device, SampleBuffer::video(joined, buffer->timing));
}

void HYDeviceDualVideoInputSource::setStatus(ServiceStatus status) {
    if (status_.exchange(status) == status) return;
    Queue::main().async([weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->targetStatus = self->status_;
    });
}

// Only cards stamp the frames of two inputs with the same times.
QString HYDeviceDualVideoInputSource::textOfStatus() const {
    if (targetStatus() == ServiceStatus::Synchronized) return QStringLiteral("Synchronized");
    const auto key = videoDevice(), fill = secondVideoDevice();
    const bool canPair = key != fill && cardOf(key) && cardOf(fill);
    return canPair || isMissing() ? QStringLiteral("Waiting") : QStringLiteral("Needs two inputs of DeckLink cards");
}

void HYDeviceDualVideoInputSource::deviceDidReceiveMetadata(HYDevice& device, const QVariantMap& metadata) {
    if (&device == videoDevice().get()) HYDeviceVideoSource::deviceDidReceiveMetadata(device, metadata);
}

void HYDeviceDualVideoInputSource::updateTallyState(HYTallyState state, const Object* holder) {
    const auto states = [this] { return std::pair(programTallyState(), previewTallyState()); };
    const auto before = states();
    HYDeviceVideoSource::updateTallyState(state, holder);
    if (const auto fill = secondVideoDevice(); fill && states() != before) fill->updateCaptureDeviceTallyState();
}

// ---- What it tells

QString HYDeviceDualVideoInputSource::summaryLine() const {
    const auto nameOf = [](const Ref<HYDevice>& device) {
        return device ? device->name() : Bundle::main().localizedString("None");
    };
    return QStringLiteral("%1\u00a0–\u00a0%2–\u00a0%3")
        .arg(nameOf(videoDevice), nameOf(secondVideoDevice), nameOf(audioDevice));
}

QStringList HYDeviceDualVideoInputSource::keyPathsAffecting(const QString& key) const {
    QStringList paths = HYDeviceVideoSource::keyPathsAffecting(key);
    if (key == u"summaryLine") paths.append("secondVideoDevice.name");
    return paths;
}

// ---- Saving, remote control

Result<void> HYDeviceDualVideoInputSource::setupWithProperties(const QVariantMap& properties) {
    if (auto result = HYDeviceVideoSource::setupWithProperties(properties); !result) return result;
    invertKeyMatte = boolValue(properties.value("invertKeyMatte")).value_or(false);
    multipliesFill = boolValue(properties.value("multipliesFill")).value_or(false);
    return {};
}

QVariantMap HYDeviceDualVideoInputSource::dictionaryRepresentation() const {
    QVariantMap dictionary = HYDeviceVideoSource::dictionaryRepresentation();
    dictionary.insert("invertKeyMatte", invertKeyMatte());
    dictionary.insert("multipliesFill", multipliesFill());
    return dictionary;
}

void HYDeviceDualVideoInputSource::addSourceParameterDescriptions(QVariantList& descriptions) {
    HYDeviceVideoSource::addSourceParameterDescriptions(descriptions);
    descriptions << QVariantMap{
        {"key", fillNameKey},
        {"name", "Fill Video Device Name"},
        {"description", "Display name of the second (fill) video capture device used as the alpha/fill input."},
        {"type", "string"},
        {"read-only", true}};
}

void HYDeviceDualVideoInputSource::addSourceSpecificAPIData(QVariantMap& attributes) const {
    HYDeviceVideoSource::addSourceSpecificAPIData(attributes);
    if (const auto fill = secondVideoDevice()) attributes.insert(fillNameKey, fill->name());
}

} // namespace vela
