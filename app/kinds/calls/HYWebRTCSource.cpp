#include "app/kinds/calls/HYWebRTCSource.h"

#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/rendering/ReducedFrame.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/OnAirTrouble.h"
#include "app/core/sources/base/PersonPlaceholder.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/Values.h"

namespace vela {

static const bool added =
    addSourceKind<HYWebRTCSource>("HYWebRTCSource", "com.nemba.velaCast.sources.webRTCSource",
                                  SourceTemplateRecord{.className = "HYWebRTCSourceTemplate",
                                                       .name = "velaDial",
                                                       .categoryKey = "Remote Source",
                                                       .order = 20,
                                                       .iconType = "HYImageWebRTCType",
                                                       .helpText = "A guest joins the show from a browser.",
                                                       .otherWords = "remote caller phone interview video call",
                                                       .helpTopic = "HYHTSourcesVelaDial"});

const Fields HYWebRTCSource::fields{{.key = "callID",
                                     .apiKey = "call-id",
                                     .name = "Call ID",
                                     .description = "Admits the guest. Empty makes a new one."},
                                    {.key = "connectedToPeer",
                                     .apiKey = "connected",
                                     .name = "Connected",
                                     .description = "Whether the guest is there.",
                                     .isReadOnly = true}};

void HYWebRTCSource::setup() {
    AudibleSource::setup();
    nameFallback = QStringLiteral("velaDial");
    setNumberedIcons(HYImageWebRTCType);
}

void HYWebRTCSource::setupAsNewSource() {
    AudibleSource::setupAsNewSource();
    begin();
}

Result<void> HYWebRTCSource::setupWithProperties(const QVariantMap& properties) {
    if (const auto result = AudibleSource::setupWithProperties(properties); !result) return result;
    PartnerCall::reachOf(callID).wasRead(show());
    begin();
    if (!call()) return {};
    if (const auto stored = mapValue(properties["videoProviderSettings"]))
        videoProvider->restoreWithDictionary(*stored);
    if (const auto stored = mapValue(properties["audioProviderSettings"]))
        audioProviderSettings->restoreWithDictionary(*stored);

    // A copy is for another guest.
    if (const auto repository = show()->sourceRepository)
        for (const auto& source : repository->sources())
            if (const auto* other = dynamic_cast<HYWebRTCSource*>(source.get());
                other && other != this && other->callID() == callID())
                callID = QString();
    return {};
}

// The guest may have been deleted and made anew before a step is taken back.
template <class Provider> void HYWebRTCSource::keepUndoOf(Property<Ref<Provider>> HYWebRTCSource::*which) {
    (this->*which)()->registersUndo = [weak = weakOf(this), which](const std::function<void(Provider&)>& takeBack) {
        const auto self = weak.lock();
        const auto owner = self ? self->show() : nullptr;
        if (!owner || !owner->sourceRepository) return;
        owner->sourceRepository->undo.registerUndo(*self, [=](HYSourceRepository&, const Ref<HYSource>& found) {
            const auto guest = std::dynamic_pointer_cast<HYWebRTCSource>(found);
            if (const auto provider = guest ? (guest.get()->*which)() : nullptr) takeBack(*provider);
        });
    };
}

void HYWebRTCSource::begin() {
    const auto owner = show();
    if (!owner || call() || isCleanedUp()) return;
    connectToMixer();
    const auto engine = audioEngine();
    audioProviderSettings =
        make<HYAudioProvider>(owner, engine ? engine->createMixMinusSources({refOf(this)}) : nullptr);
    // With all mixes in use the partner hears nothing, which is better than an echo.
    if (!audioProviderSettings->mixMinus) audioProviderSettings->selectAudioMix(HYAudioNoMix);
    videoProvider = make<HYVideoProvider>(owner, refOf(this));
    keepUndoOf(&HYWebRTCSource::videoProvider);
    keepUndoOf(&HYWebRTCSource::audioProviderSettings);
    if (owner->sourceRepository) owner->sourceRepository->uses.addHolder(refOf(this), SourceUses::Holder::Outputs);
    showPicture(nullptr);

    const auto weak = weakOf(this);
    const auto picture = [weak](const PixelBufferRef& picture) {
        if (const auto self = weak.lock()) self->showPicture(picture);
    };
    const auto sound = [weak](const SampleBufferRef& sound) {
        if (const auto self = weak.lock()) self->deliverAudio(sound);
    };
    call = make<PartnerCall>(PartnerCall::Owner{owner, videoProvider, audioProviderSettings, weak, picture, sound});
    observations_.push_back(callID.observe(
        this, [this](const QString& id) { PartnerCall::reachOf(id).wasEntered(show()); }, New));
    observations_.push_back(call->isConnected.observe(this, [this](bool is) { connectedToPeer = is; }));
    std::ranges::move(tellWhenMissedOnAir(*this, {"connectedToPeer", "call.hasProblem"},
                                          [this] {
                                              const bool isTold = connectedToPeer() || call->hasProblem();
                                              return isTold ? QString() : QStringLiteral("The guest is not there");
                                          }),
                      std::back_inserter(observations_));
    observations_.push_back(call->hasProblem.observe(this, [this](bool) { troubles->tell("call", call->problem()); }));
    Queue::main().async([call = call()] { call->begin(); }); // a show is read on another thread
    // Until it runs, the guest stays in the show whose place it may take.
    const auto openOnceItRuns = [call = call()](bool isOpening) {
        if (!isOpening) Queue::main().async([call] { call->setOpen(true); });
    };
    observations_.push_back(owner->documentIsOpening.observe(this, openOnceItRuns, New | Initial));
}

void HYWebRTCSource::cleanup() {
    if (const auto own = call()) {
        own->end();
        videoProvider->cleanUp();
        audioProviderSettings->cleanUp();
        if (const auto engine = audioEngine()) engine->destroyMixConfiguration(audioProviderSettings->mixMinus);
    }
    observations_.clear();
    AudibleSource::cleanup();
}

void HYWebRTCSource::didActivate() {
    AudibleSource::didActivate();
    beginWithNewestPicture();
}

// Browsers send fewer pixels while their line or computer is slow, as in the first seconds of each call.
static QSize sizeAtBest(QSize sent) {
    const QSize wanted(1280, 720); // by the guest's page, from cameras
    const QSize usual = sent.height() > sent.width() ? wanted.transposed() : wanted;
    return sent.scaled(sent.expandedTo(usual), Qt::KeepAspectRatio);
}

void HYWebRTCSource::showPicture(const PixelBufferRef& picture) {
    const VideoFrameRef frame =
        picture ? std::make_shared<ReducedFrame>(picture, sizeAtBest(picture->size())) : personPlaceholder();
    frame->setDuration(expectedFrameRate()); // outputs follow what comes slower
    setVideoFrameAndApplyFilter(frame);
}

QList<HYSourceUse> HYWebRTCSource::uses(const Ref<HYSource>& source) const {
    QList<HYSourceUse> found;
    if (isCleanedUp() || !source || source.get() == this) return found;
    if (const auto video = videoProvider(); video->usesVideoSource(source))
        found.append({{name(), "Partner sees"}, sourceRepositoryIcon, [=] { video->unuseVideoSource(source); }});
    if (const auto audio = audioProviderSettings(); audio->audioSourceIdentifier() == source->identifier())
        found.append({{name(), "Partner hears"}, sourceRepositoryIcon, [audio] {
                          const uint32_t mix = audio->mixMinus ? audio->mixMinus->mixID() : HYAudioNoMix;
                          audio->changeWithUndo([&] { audio->selectAudioMix(mix); });
                      }});
    return found;
}

void HYWebRTCSource::videoProviderProvidesVideoFrame(HYVideoProvider&, const FrameSupplier& supplier) {
    call->addFrame(supplier);
}

QString HYWebRTCSource::summaryLine() const {
    return connectedToPeer() ? QStringLiteral("Connected") : QStringLiteral("Not connected");
}

// The partner's browser chooses the rate, so none is expected.
QVariantMap HYWebRTCSource::getPerformanceData() const {
    QVariantMap data = AudibleSource::getPerformanceData();
    data.remove("FPSExpected");
    data.remove("DroppedFrames");
    return data;
}

QVariantMap HYWebRTCSource::dictionaryRepresentation() const {
    PartnerCall::reachOf(callID).wasStored(show());
    QVariantMap dictionary = AudibleSource::dictionaryRepresentation();
    if (!call()) return dictionary;
    dictionary["videoProviderSettings"] = videoProvider->dictionaryRepresentation();
    dictionary["audioProviderSettings"] = audioProviderSettings->dictionaryRepresentation();
    return dictionary;
}

void HYWebRTCSource::addSourceSpecificAPIData(QVariantMap& attributes) const {
    AudibleSource::addSourceSpecificAPIData(attributes);
    if (!call()) return;
    if (const auto index = integerValue(videoProvider->providerSettings()[HYVideoProviderSettingLayerIndexKey]))
        attributes["above-layer"] = *index;
}

Result<void> HYWebRTCSource::performAction(const QString& action) {
    if (action != "reconnect") return AudibleSource::performAction(action);
    if (const auto own = call()) own->reconnect();
    return {};
}

} // namespace vela
