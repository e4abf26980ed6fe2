#include "app/kinds/devices/sources/HYDeviceVideoSource.h"

#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/engines/HYPreviewRenderingEngine.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/OnAirTrouble.h"
#include "app/kinds/devices/DeviceTitles.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/devices/cameras/CameraRemoteControl.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/ui/Images.h"

namespace vela {

namespace {

// Templates for one type of devices are offered while there is such a device.
SourceTemplateRecord forDevices(HYDeviceType type, SourceTemplateRecord record) {
    if (record.categoryKey.isEmpty()) record.categoryKey = "Local Source";
    if (type != HYDeviceType::Any)
        record.isEnabled = [type] {
            return !HYDeviceManager::sharedDeviceManager().videoDevicesWithType(type).isEmpty();
        };
    record.prepare = [type](HYSource& source) { static_cast<HYDeviceVideoSource&>(source).chooseDevicesOfType(type); };
    return record;
}

const bool added = addSourceKind<HYDeviceVideoSource>(
    "HYDeviceVideoSource", "com.nemba.velaCast.sources.deviceVideoSource",
    {forDevices(HYDeviceType::Any, {.className = "HYVideoDeviceSourceTemplate",
                                    .name = "Camera",
                                    .order = 10,
                                    .iconType = "HYImageCameraType",
                                    .helpText = "Combine a video device and an audio device to a video source.",
                                    .otherWords = "webcam usb video capture device card hdmi",
                                    .helpTopic = "HYHTSourcesVideo"}),
     forDevices(HYDeviceType::NDI,
                {.className = "HYNDIVideoDeviceSourceTemplate",
                 .name = "NDI®",
                 .order = 20,
                 .iconType = "HYImageNDIType",
                 .helpText = "Connect an NDI® enabled device to your network and use it as a video source.",
                 .helpTopic = "HYHTSourcesNDI"}),
     forDevices(HYDeviceType::DeckLink,
                {.className = "HYBMDVideoDeviceSourceTemplate",
                 .name = "Blackmagic Capture",
                 .order = 30,
                 .iconType = "HYImageBMDType",
                 .helpText = "Connect a Blackmagic Design video device and use it as a video source.",
                 .helpTopic = "HYHTSourcesBMD"})});

QString imageTypeForDeviceType(HYDeviceType type) {
    switch (type) {
    case HYDeviceType::IOS:
        return HYImageIOSType;
    case HYDeviceType::DeckLink:
        return HYImageBMDType;
    case HYDeviceType::NDI:
        return HYImageNDIType;
    case HYDeviceType::AJA:
        return HYImageAJAType;
    default:
        return HYImageCameraType;
    }
}

} // namespace

HYDeviceVideoSource::~HYDeviceVideoSource() {
    if (registeredDevice_) registeredDevice_->removeVideoDelegate(this);
}

void HYDeviceVideoSource::setup() {
    HYDeviceAudioSource::setup();
    observations_.push_back(observe(this, "videoDevice.connected", [this](const Change&) {
        followVideoDevice();
        if (!isMissing()) // one that was offline did not tell its type
            Queue::main().async([weak = weakOf(this)] {
                if (const auto self = weak.lock()) self->generateIcons();
            });
    }));
    observations_.push_back(observe(this, "videoDevice.failure", [this](const Change& change) {
        if (!change.value<QString>().isEmpty() && showsFormerDevice_.exchange(false))
            setVideoFrameAndApplyFilter(nullptr);
    }));
    std::ranges::move(
        tellWhenMissedOnAir(*this, {"videoDevice"},
                            [this] { return videoDevice() ? QString() : QStringLiteral("No camera is chosen"); }),
        std::back_inserter(observations_));
}

QList<HYDeviceAudioSource::DeviceUse> HYDeviceVideoSource::devices() const {
    return HYDeviceAudioSource::devices() << DeviceUse{"videoDevice", "video", videoDeviceChoice, videoDevice};
}

void HYDeviceVideoSource::setupAsNewSource() {
    nameFallback = Bundle::main().localizedString("Camera") + u' ' + QString::number(sourceNumber());
    generateIcons();
}

void HYDeviceVideoSource::chooseDevicesOfType(HYDeviceType type) {
    const auto& registry = HYDeviceManager::sharedDeviceManager().waitForDeviceLists();
    const auto isTaken = [owner = show()](const auto& device) { return owner && isShownIn(*owner, device); };
    auto free = registry.free(registry.videoDevicesWithType(type), show().get());
    const auto usual = type == HYDeviceType::Any ? free.value(qsizetype(sourceNumber()) - 1) : nullptr;
    free.removeIf(isTaken);
    const auto device = usual && !isTaken(usual) ? usual : free.value(0);
    videoDeviceChoice = choiceOf(device);
    audioDeviceChoice = choiceOf(registry.linkedDeviceWithMediaType(MediaType::Audio, device));
}

bool HYDeviceVideoSource::isShownIn(const Show& show, const Ref<HYDevice>& device) {
    return std::ranges::any_of(device->choosers(), [&](const auto& each) {
        const auto source = std::dynamic_pointer_cast<HYDeviceVideoSource>(each);
        const auto uses = source && source->show().get() == &show ? source->devices() : QList<DeviceUse>();
        return std::ranges::any_of(uses, [&](const auto& use) { return use.isVideo() && use.device == device; });
    });
}

// ---- Following the device

void HYDeviceVideoSource::deviceDidChange(const QString& key) {
    if (key != u"videoDevice") return;
    hasPTZSupport = false;
    data_ = QVariantMap();
    generateIcons();
}

void HYDeviceVideoSource::didActivate() {
    scheduleVideoFrame(nullptr); // until the device has woken it would show the last picture of its last time on air
    HYDeviceAudioSource::didActivate();
    followVideoDevice();
}

void HYDeviceVideoSource::didDeactivate() {
    followVideoDevice();
    HYDeviceAudioSource::didDeactivate();
}

void HYDeviceVideoSource::deactivateForRenderingTarget(HYRenderingTarget target) {
    HYDeviceAudioSource::deactivateForRenderingTarget(target);
    if (target != HYRenderingTargetProgram) return;
    Queue::main().async([weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->lookUpDevices();
    });
}

void HYDeviceVideoSource::followVideoDevice() {
    std::lock_guard lock(registrationMutex_);
    const auto device = videoDevice();
    const auto wanted = active() && isPresent(device) ? device : nullptr;
    if (wanted == registeredDevice_) return;
    if (registeredDevice_) {
        registeredDevice_->removeVideoDelegate(this);
        showsFormerDevice_ = bool(wanted);
        if (!wanted) setVideoFrameAndApplyFilter(nullptr);
    }
    registeredDevice_ = wanted;
    if (!wanted) return;
    resetPerformanceMetering();
    wanted->prepareFor(show());
    wanted->addVideoDelegate(refOf(this));
}

void HYDeviceVideoSource::deviceDidOutputVideoSampleBuffer(HYDevice&, const SampleBufferRef& buffer) {
    if (!buffer->image) return;
    if (showsFormerDevice_.exchange(false)) resetScheduledFrameBuffer(); // its pictures may go by another clock
    const auto frame = std::make_shared<NMCoreVideoFrame>(buffer->image);
    frame->setPresentationTimestamp(buffer->presentationTime());
    frame->setDuration(buffer->duration());
    setVideoFrameAndApplyFilter(frame);
}

void HYDeviceVideoSource::deviceDidUpdatePTZValues(HYDevice&, const QVariantMap& values) {
    const auto isSupported = boolValue(values.value(HYDevicePTZSupported));
    if (isSupported && *isSupported != hasPTZSupport()) hasPTZSupport = *isSupported;
}

void HYDeviceVideoSource::updatePTZValues(const QVariantMap& values) {
    if (const auto device = videoDevice()) device->captureDevice()->updatePTZValues(values);
}

void HYDeviceVideoSource::updateTallyState(HYTallyState state, const Object* holder) {
    HYDeviceAudioSource::updateTallyState(state, holder);
    auto* own = dynamic_cast<const HYProgramRenderingEngine*>(holder)   ? &programTallyState_
                : dynamic_cast<const HYPreviewRenderingEngine*>(holder) ? &previewTallyState_
                                                                        : nullptr;
    if (!own || own->exchange(state) == state) return;
    if (const auto device = videoDevice()) device->updateCaptureDeviceTallyState();
}

// ---- What it tells

QString HYDeviceVideoSource::summaryOfDevices(const Ref<HYDevice>& video, const Ref<HYDevice>& audio) {
    if (video && audio && video->name() == audio->name()) return titleOfDevice(video);
    const QString none = Bundle::main().localizedString("None");
    return QStringLiteral("%1 – %2").arg(video ? titleOfDevice(video) : none, audio ? titleOfDevice(audio) : none);
}

MediaTime HYDeviceVideoSource::expectedFrameRate() const {
    const auto frame = unfilteredVideoFrame();
    return frame && frame->duration().isNumeric() ? frame->duration() : MediaTime(1, 30);
}

QIcon HYDeviceVideoSource::defaultLayerSettingIcon() const {
    return imageNamed(QStringLiteral("CameraSourceIcon"));
}

void HYDeviceVideoSource::generateIcons() {
    const auto device = videoDevice();
    const QString imageType = imageTypeForDeviceType(device ? device->type() : HYDeviceType::Any);
    if (imageType != HYImageNDIType) return setNumberedIcons(imageType);
    const QIcon large = numberedImage(std::nullopt, imageType, HYImageRepositoryPurpose);
    layerSettingIcon = numberedImage(std::nullopt, imageType, HYImageLayerSettingPurpose);
    for (auto* icon : {&sourceRepositoryIcon, &bigPreviewIcon, &fileTypeIcon}) *icon = large;
}

QStringList HYDeviceVideoSource::keyPathsAffecting(const QString& key) const {
    if (key == u"hasAudio") return {"audioDevice"};
    QStringList paths = HYDeviceAudioSource::keyPathsAffecting(key);
    if (key == u"summaryLine") paths.append("videoDevice.name");
    return paths;
}

// ---- Saving, undo, remote control

Ref<HYDevice> HYDeviceVideoSource::deviceInTemplate(const DeviceUse& use, qint64 index) const {
    const auto& registry = HYDeviceManager::sharedDeviceManager();
    const auto camera = registry.free(registry.videoDevices(), show().get()).value(index);
    return use.isVideo() ? camera : registry.linkedDeviceWithMediaType(MediaType::Audio, camera);
}

QMap<QString, QString> HYDeviceVideoSource::undoablePropertiesAndActionNames() const {
    auto names = HYDeviceAudioSource::undoablePropertiesAndActionNames();
    names.insert("videoDeviceChoice", "UndoActionVideoSourceDevice");
    return names;
}

void HYDeviceVideoSource::addSourceParameterDescriptions(QVariantList& descriptions) {
    HYDeviceAudioSource::addSourceParameterDescriptions(descriptions);
    descriptions << QVariantMap{{"key", "video-device-name"},
                                {"name", "Video Device Name"},
                                {"description", "Display name of the selected video capture device."},
                                {"type", "string"},
                                {"read-only", true}}
                 << QVariantMap{{"key", "video-device-id"},
                                {"name", "Video Device ID"},
                                {"description", "Persistent identifier of the video capture device."},
                                {"type", "string"},
                                {"default-value", ""}};
    addCameraParameterDescriptions(descriptions);
}

void HYDeviceVideoSource::addSourceSpecificAPIData(QVariantMap& attributes) const {
    HYDeviceAudioSource::addSourceSpecificAPIData(attributes);
    const auto device = videoDevice();
    if (!device) return;
    if (const QString name = device->name; !name.isEmpty()) attributes.insert("video-device-name", name);
    if (const QString id = device->deviceIdentifier(); !id.isEmpty()) attributes.insert("video-device-id", id);
    addCameraAPIData(*device->captureDevice(), attributes);
}

void HYDeviceVideoSource::updateWithAPIData(const QVariantMap& attributes) {
    HYDeviceAudioSource::updateWithAPIData(attributes);
    if (const auto device = videoDevice()) updateCameraWithAPIData(*device, show(), attributes);
}

} // namespace vela
