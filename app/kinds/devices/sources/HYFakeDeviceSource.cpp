#include "app/kinds/devices/sources/HYFakeDeviceSource.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/kinds/devices/sources/HYDeviceVideoSource.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"
#include "platform/ui/keyboard/KeyCodes.h"

namespace vela {

namespace {

Ref<HYSource> makeIfKeysAreHeld(const Ref<Show>& show, const Ref<HYFileReference>& file) {
    constexpr uint32_t keys = KeyCodes::Command | KeyCodes::Control;
    if (!isMainThread() || (KeyCodes::currentModifierFlags() & keys) != keys) return nullptr;
    return HYFakeDeviceSource::withFileReference(show, file);
}

const bool added =
    addSourceKind<HYFakeDeviceSource>("HYFakeDeviceSource", "com.nemba.velaCast.sources.fakeDeviceVideoSource",
                                      SourceTemplateRecord{.fileTypes = &HYMoviePlayerSource::supportedUTITypes,
                                                           .fileOrder = -1, // before the plain film
                                                           .makeWithFile = makeIfKeysAreHeld});

} // namespace

Ref<HYFakeDeviceSource> HYFakeDeviceSource::withFileReference(const Ref<Show>& show, const Ref<HYFileReference>& file) {
    const auto source = make<HYFakeDeviceSource>(show);
    source->sourceNumber = show->sourceRepository->nextSourceNumberForSourceWithKindOfClass("HYDeviceVideoSource");
    source->setupWithFileReference(file);
    source->nameFallback = QStringLiteral("Camera");
    source->setNumberedIcons(HYImageCameraType);
    return source;
}

void HYFakeDeviceSource::setup() {
    HYMoviePlayerSource::setup();
    playbackMode = HYMoviePlaybackModeLoop;
}

void HYFakeDeviceSource::fileReferenceDidChange() {
    HYMoviePlayerSource::fileReferenceDidChange();
    Queue::main().async([weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->setNumberedIcons(HYImageCameraType);
    });
}

QString HYFakeDeviceSource::summaryLine() const {
    return HYDeviceVideoSource::summaryOfDevices(videoDevice, audioDevice);
}

QIcon HYFakeDeviceSource::defaultLayerSettingIcon() const {
    return imageNamed(QStringLiteral("CameraSourceIcon"));
}

QStringList HYFakeDeviceSource::keyPathsAffecting(const QString& key) const {
    if (key == u"summaryLine") return {"videoDevice.name", "audioDevice.name"};
    return key == u"hasAudio" ? QStringList{"audioDevice"} : HYMoviePlayerSource::keyPathsAffecting(key);
}

} // namespace vela
