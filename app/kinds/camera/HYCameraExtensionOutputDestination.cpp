#include "app/kinds/camera/HYCameraExtensionOutputDestination.h"

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/virtualdevices/HYVirtualAudioDeviceManager.h"
#include "app/core/show/Show.h"
#include "app/kinds/camera/HYVCamerasManager.h"
#include "app/kinds/camera/HYVirtualCamera.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

constexpr uint8_t outputDeviceType = 1;

HYOutputDestinationTemplate kindNamed(const QString& className, const QString& type, const QString& name) {
    return {.representedType = className,
            .typeIdentifier = "com.nemba.velaCast.outputDestination." + type,
            .typeDescription = "Virtual Camera",
            .settingsKey = "virtualCameraSettings",
            .name = name,
            .categoryKey = "bbbb Playout",
            .iconType = "HYImageVirtualCameraOutputType",
            .helpText = "Makes the show a camera and a microphone for browsers and meeting programs.",
            .otherWords = "webcam video call conference zoom teams",
            .helpTopic = "HYHTOutputDestinationsVirtualCamera",
            .runsOnText = "Still on"};
}

const bool added = addOutputKind<HYCameraExtensionOutputDestination>(
                       kindNamed("HYCameraExtensionOutputDestination", "cameraExtension", "Virtual Camera")) &&
                   addOutputKind<HYVirtualWebcamWriterOutputDestination>(
                       kindNamed("HYVirtualWebcamWriterOutputDestination", "virtualCamera", {}));

} // namespace

// ---- Settings

void HYVirtualCameraSettings::setup() {
    HYWriterOutputDestinationSettings::setup();
    if (!context()->document()) return;
    HYVCamerasManager& manager = HYVCamerasManager::shared();
    statusObservation_ = manager.extensionStatus.observe(this, [weak = weakOf(this)](int) {
        Queue::main().async([weak] {
            if (const auto self = weak.lock()) self->isExtensionInstalled = HYVCamerasManager::shared().isInstalled();
        });
    });
    isExtensionInstalled = manager.isInstalled();
}

Trouble HYVirtualCameraSettings::missing() const {
    if (isExtensionInstalled()) return {};
    return {.text = "Virtual Camera Extension not installed",
            .advice = "Other programs hear its microphone, and see no camera.",
            .remedy = "Show Extensions…",
            .mend = [] { selectPrefPane("HYPrefsExtensions"); }};
}

QString HYVirtualCameraSettings::summary() const {
    if (!isExtensionInstalled()) return QStringLiteral("Microphone");
    return cameraName() + (isWatched() ? ", in use" : ", not in use");
}

QStringList HYVirtualCameraSettings::keyPathsAffecting(const QString& key) const {
    QStringList paths = HYWriterOutputDestinationSettings::keyPathsAffecting(key);
    if (key == "summary") paths += {"isExtensionInstalled", "cameraName", "isWatched"};
    return paths;
}

// ---- The output

// Those of the cameras that are shown. They stay from day to day, as other programs remember them, but a copy of the
// show has the same ones.
static QSet<QString>& identifiersInUse() {
    static QSet<QString> all;
    return all;
}

// What the sound engine knows of it.
class HYCameraExtensionOutputDestination::Microphone : public Object, public VirtualAudioClient {
public:
    explicit Microphone(const HYAudioGraph* engine) : engine_(engine) {}
    const HYAudioGraph* audioEngine() const override { return engine_; }
    std::shared_ptr<const std::atomic<uint32_t>> audioProviderAudioMix() const override { return mix; }

    const std::shared_ptr<std::atomic<uint32_t>> mix = std::make_shared<std::atomic<uint32_t>>(HYAudioNoMix);

private:
    const HYAudioGraph* const engine_;
};

Ref<HYOutputDestinationSettings> HYCameraExtensionOutputDestination::makeSettings() {
    return make<HYVirtualCameraSettings>(context(), videoProvider(), audioProvider());
}

Ref<HYVirtualCameraSettings> HYCameraExtensionOutputDestination::ownSettings() const {
    return std::static_pointer_cast<HYVirtualCameraSettings>(settings());
}

void HYCameraExtensionOutputDestination::appear() {
    identifier_ = uuid();
    for (int number = 2; identifiersInUse().contains(identifier_); ++number)
        identifier_ =
            QUuid::createUuidV5(QUuid(uuid()), QString::number(number)).toString(QUuid::WithoutBraces).toUpper();
    identifiersInUse().insert(identifier_);
    observations_.push_back(title.observe(this, [this](const QString&) {
        followTitle();
        publishMicrophone();
    }));
    observations_.push_back(audioProvider()->mixConfiguration.observe(this, [this](const auto&) { updateRunning(); }));
    observations_.push_back(ownSettings()->isExtensionInstalled.observe(this, [this](bool) { updateRunning(); }));
    for (const QString& name : {HYDocumentVideoSizeDidChangeNotification, HYDocumentFrameRateDidChangeNotification})
        observations_.push_back(NotificationCenter::shared().observe(this, name, context()->document().get(),
                                                                     [this](Notification&) { publishCamera(); }));
    publishCamera();
    publishMicrophone();
}

// A new name makes another camera, so those who read this one would lose it.
void HYCameraExtensionOutputDestination::followTitle() {
    if (!ownSettings()->isWatched()) publishCamera();
}

void HYCameraExtensionOutputDestination::publishCamera() {
    const QSize size = context()->videoSize();
    const double frameDuration = context()->frameRate().seconds();
    if (size.isEmpty() || !(frameDuration > 0)) return;
    const HYVirtualCameraBase record{identifier_, title() + " (" + identifier_.left(8) + ")",
                                     std::max(2, size.width() / 2 * 2), size.height(),
                                     std::max(1, qRound(1 / frameDuration))};
    if (camera_ && camera_->record == record) return;
    std::unique_lock lock(mutex_);
    auto before = std::exchange(camera_, nullptr);
    lock.unlock();
    before.reset(); // first, since the new one has the same id
    ownSettings()->cameraName = record.displayName;
    ownSettings()->isWatched = false;
    auto camera = std::make_shared<HYVirtualCamera>(record, frameDuration, [weak = weakOf(this)](bool isWatched) {
        Queue::main().async([weak, isWatched] {
            const auto self = weak.lock();
            if (!self || !self->camera_) return;
            self->ownSettings()->isWatched = isWatched;
            self->followTitle();
        });
    });
    camera->setStarted(isRunning_);
    lock.lock();
    camera_ = std::move(camera);
}

void HYCameraExtensionOutputDestination::publishMicrophone() {
    const auto engine = audioEngine();
    if (!engine) return;
    auto& devices = HYVirtualAudioDeviceManager::shared();
    const QString name = "velaCast: " + title();
    if (microphone_) return devices.updateVirtualAudioDeviceTitleFor(*microphone_, name);
    microphone_ = make<Microphone>(engine.get());
    devices.addVirtualAudioDevice(
        name, "velaCast:" + identifier_, engine->sampleRate(), engine->bufferFrameSize(), outputDeviceType, microphone_,
        [weak = weakOf(this), client = weakOf(microphone_.get()), troubles = troubles()](const auto& device) {
            // The output may have gone, or have another title, while the driver took its time.
            const auto self = weak.lock();
            if (device && client.expired())
                HYVirtualAudioDeviceManager::shared().removeVirtualAudioDevice(device);
            else if (self && self->microphone_)
                self->publishMicrophone();
            troubles->tell("microphone", {.text = device ? "" : "Other programs get no microphone of it",
                                          .weight = Trouble::Weight::Error,
                                          .advice = "The virtual audio driver does not run."});
        });
}

void HYCameraExtensionOutputDestination::willLeaveShow() {
    withdraw();
    HYWriterOutputDestination::willLeaveShow();
}

void HYCameraExtensionOutputDestination::willCleanUp() {
    withdraw();
    HYWriterOutputDestination::willCleanUp();
}

void HYCameraExtensionOutputDestination::withdraw() {
    observations_.clear();
    identifiersInUse().remove(std::exchange(identifier_, {}));
    if (const auto microphone = std::exchange(microphone_, nullptr))
        HYVirtualAudioDeviceManager::shared().removeVirtualAudioDeviceFor(*microphone);
    std::unique_lock lock(mutex_);
    const auto camera = std::exchange(camera_, nullptr);
    lock.unlock();
}

void HYCameraExtensionOutputDestination::beginRun(bool, const Done& begun) {
    isRunning_ = true;
    videoProvider()->startVideoPovider();
    audioProvider()->startAudioProvider();
    updateRunning();
    begun({});
}

void HYCameraExtensionOutputDestination::endRun(const Error&, bool, const Done& ended) {
    isRunning_ = false;
    videoProvider()->stopVideoProvider();
    audioProvider()->stopAudioProvider();
    updateRunning();
    ended({});
}

void HYCameraExtensionOutputDestination::updateRunning() {
    if (camera_) camera_->setStarted(isRunning_);
    if (microphone_) *microphone_->mix = isRunning_ ? audioProviderAudioMix() : HYAudioNoMix;
    troubles->tell("camera", isRunning_ ? settings->missing() : Trouble()); // its microphone runs without one
}

void HYCameraExtensionOutputDestination::videoProviderProvidesVideoFrame(HYVideoProvider&,
                                                                         const FrameSupplier& supplier) {
    std::lock_guard lock(mutex_);
    if (camera_) camera_->take(supplier);
}

} // namespace vela
