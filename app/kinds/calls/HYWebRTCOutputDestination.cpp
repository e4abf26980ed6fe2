#include "app/kinds/calls/HYWebRTCOutputDestination.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/graph/SourceConnections.h"
#include "app/core/audio/inputs/HYAudioSubgraph.h"
#include "app/core/audio/players/DeviceSampleBufferPlayer.h"
#include "app/core/audio/players/NMAudioPlayer.h"

namespace vela {

namespace {

constexpr double allowedAudioDelay = 0.3; // s

const bool added = addOutputKind<HYWebRTCOutputDestination>(
    {.representedType = "HYWebRTCOutputDestination",
     .typeIdentifier = "com.nemba.velaCast.outputDestination.partnerCall",
     .outputType = HYShowStateProvider::PartnerCall,
     .typeDescription = "velaDial",
     .settingsKey = "webRTCOutputSettings",
     .name = "velaDial",
     .categoryKey = "bbbb Playout",
     .iconType = "HYImageWebRTCType",
     .helpText = "A partner watches the show in a browser, and talks to you off air.",
     .otherWords = "guest call remote",
     .helpTopic = "HYHTOutputDestinationsWebRTC",
     .usageName = "WebRTCPlayout",
     .runsOnText = "Still on"});

} // namespace

// ---- Settings

const Fields& HYWebRTCOutputSettings::fields() const {
    static const Fields own{{.key = "callID",
                             .apiKey = "call-id",
                             .name = "Call ID",
                             .description = "Admits the partner. Empty makes a new one."},
                            {.key = "audioDeviceUID", .isUndoable = false},
                            {.key = "audioDeviceVolume", .min = 0, .max = 1, .isUndoable = false}};
    return own;
}

bool HYWebRTCOutputSettings::ready() const {
    const auto own = call();
    return own && !own->link().isEmpty();
}

QString HYWebRTCOutputSettings::summary() const {
    const auto own = call();
    return own ? own->status() : QString();
}

QStringList HYWebRTCOutputSettings::keyPathsAffecting(const QString& key) const {
    QStringList paths = HYWriterOutputDestinationSettings::keyPathsAffecting(key);
    if (key == "ready") paths += "call.link";
    if (key == "summary") paths += "call.status";
    return paths;
}

// ---- The output

HYWebRTCOutputDestination::HYWebRTCOutputDestination(const Ref<HYOutputDestinationContext>& context)
    : HYWriterOutputDestination(context),
      audioPlayer(make<NMAudioPlayer>(make<DeviceSampleBufferPlayer>(allowedAudioDelay))) {}

Ref<HYOutputDestinationSettings> HYWebRTCOutputDestination::makeSettings() {
    return make<HYWebRTCOutputSettings>(context(), videoProvider(), audioProvider());
}

Ref<HYWebRTCOutputSettings> HYWebRTCOutputDestination::callSettings() const {
    return std::static_pointer_cast<HYWebRTCOutputSettings>(settings());
}

QVariantMap HYWebRTCOutputDestination::dictionaryForDuplicate() const {
    QVariantMap dictionary = HYWriterOutputDestination::dictionaryForDuplicate();
    QVariantMap own = dictionary[kind().settingsKey].toMap();
    own.remove("callID");
    dictionary[kind().settingsKey] = own;
    return dictionary;
}

void HYWebRTCOutputDestination::didJoinShow() {
    HYWriterOutputDestination::didJoinShow();
    const auto weak = weakOf(this);
    const auto picture = [weak](const PixelBufferRef& picture) {
        if (const auto self = weak.lock()) self->partnerPicture = picture;
    };
    const auto sound = [weak](const SampleBufferRef& sound) {
        if (const auto self = weak.lock()) self->hear(sound);
    };
    const auto call = make<PartnerCall>(
        PartnerCall::Owner{context()->document(), videoProvider(), audioProvider(), settings(), picture, sound});
    observations_.push_back(call->isConnected.observe(this, [this](bool is) { partnerDidChange(is); }));
    observations_.push_back(call->hasProblem.observe(this, [this](bool) {
        const auto own = callSettings()->call();
        troubles->tell("call", own ? own->problem() : Trouble());
    }));
    callSettings()->call = call;
    Queue::main().async([call] { call->begin(); }); // a show is read on another thread
}

void HYWebRTCOutputDestination::willLeaveShow() {
    callSettings()->call->end();
    observations_.clear();
    callSettings()->call = nullptr;
    HYWriterOutputDestination::willLeaveShow();
}

void HYWebRTCOutputDestination::beginRun(bool, const Done& begun) {
    if (const auto engine = audioEngine()) engine->sources().connect(refOf(this));
    const auto own = callSettings();
    audioPlayer->setPlayoutDeviceID(own->audioDeviceUID);
    audioPlayer->setVolume(float(own->audioDeviceVolume()));
    own->call->setOpen(true);
    begun({});
}

void HYWebRTCOutputDestination::endRun(const Error&, bool, const Done& ended) {
    callSettings()->call->setOpen(false);
    if (const auto engine = audioEngine()) engine->sources().disconnect(refOf(this));
    ended({});
}

void HYWebRTCOutputDestination::partnerDidChange(bool isThere) {
    isThere ? audioPlayer->play() : audioPlayer->pause();
    isPartnerHeard_ = true;
    tellWhetherPartnerIsHeard();
    logEvent(isThere ? QStringLiteral("The partner is connected.") : QStringLiteral("The partner has left."));
}

void HYWebRTCOutputDestination::videoProviderProvidesVideoFrame(HYVideoProvider&, const FrameSupplier& supplier) {
    if (const auto call = callSettings()->call()) call->addFrame(supplier);
}

// ---- The partner's voice

void HYWebRTCOutputDestination::tellWhetherPartnerIsHeard() {
    const auto call = callSettings()->call();
    const bool isLost = !isPartnerHeard_ && call && call->isConnected();
    troubles->tell("partner", {.text = isLost ? "You don't hear the partner: your sound device is not connected" : "",
                               .advice = "Connect it again, or choose another one."});
}

Ref<HYAudioDataProvider> HYWebRTCOutputDestination::audioDataProvider() const {
    return refOf(const_cast<HYWebRTCOutputDestination*>(this));
}

void HYWebRTCOutputDestination::removeAudioDelegate(const HYAudioDataProviderDelegate* delegate) {
    std::lock_guard lock(deliveryMutex_);
    audioDelegates_.remove(delegate);
}

void HYWebRTCOutputDestination::hear(const SampleBufferRef& sound) {
    audioPlayer->enqueue(sound);
    if (const bool isHeard = audioPlayer->isPlaying(); isPartnerHeard_.exchange(isHeard) != isHeard)
        Queue::main().async([self = refOf(this)] { self->tellWhetherPartnerIsHeard(); });
    std::lock_guard lock(deliveryMutex_);
    for (const auto& delegate : audioDelegates_.all()) delegate->providerDidOutputAudioSampleBuffer(*this, sound);
}

} // namespace vela
