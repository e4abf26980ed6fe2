#include "platform/vendors/decklink/SimulatedDeckLink.h"

#include "platform/object/Try.h"
#include "platform/threads/HostClock.h"

namespace vela {

class SimulatedDeckLinkCard::Input : public DeckLinkInput {
public:
    explicit Input(Ref<SimulatedDeckLinkCard> card) : card_(std::move(card)) {}
    ~Input() override {
        std::lock_guard lock(card_->mutex_);
        card_->capture_.reset();
        card_->receiver_ = {};
    }
    Error failure() override { return card_->failure(); }

private:
    const Ref<SimulatedDeckLinkCard> card_;
};

class SimulatedDeckLinkCard::Output : public DeckLinkOutput {
public:
    explicit Output(Ref<SimulatedDeckLinkCard> card) : card_(std::move(card)) {}
    ~Output() override {
        std::lock_guard lock(card_->mutex_);
        card_->playback_.reset();
    }
    double now() const override { return card_->outputTime().value_or(hostSeconds() - openedAt_); }
    void schedule(const SampleBufferRef& sample) override {
        std::lock_guard lock(card_->mutex_);
        card_->scheduled_.append(sample);
    }
    Error failure() override { return card_->failure(); }

private:
    const Ref<SimulatedDeckLinkCard> card_;
    const double openedAt_ = hostSeconds();
};

Error SimulatedDeckLinkCard::failure() const {
    const QString text = fault;
    return text.isEmpty() ? Error() : deckLinkError(text);
}

std::optional<DeckLinkCaptureSettings> SimulatedDeckLinkCard::captureSettings() const {
    std::lock_guard lock(mutex_);
    return capture_;
}

std::optional<DeckLinkPlaybackSettings> SimulatedDeckLinkCard::playbackSettings() const {
    std::lock_guard lock(mutex_);
    return playback_;
}

void SimulatedDeckLinkCard::feed(const std::shared_ptr<SampleBuffer>& sample) {
    std::lock_guard lock(mutex_);
    if (receiver_) receiver_(sample);
}

QList<SampleBufferRef> SimulatedDeckLinkCard::takeScheduled() {
    std::lock_guard lock(mutex_);
    return std::exchange(scheduled_, {});
}

Ref<SimulatedDeckLinkCard> SimulatedDeckLink::plugIn(const QString& name, int64_t persistantID, int32_t topologicalID) {
    QList<FormatRef> pictures;
    for (const DeckLinkMode& mode : DeckLinkMode::all()) pictures.append(mode.format());
    const auto card = make<SimulatedDeckLinkCard>(DeckLinkCard{
        .persistantID = persistantID,
        .topologicalID = topologicalID,
        .modelName = QStringLiteral("Simulated card"),
        .displayName = name,
        .captureVideoConnections = {"SDI", "HDMI"},
        .captureAudioConnections = {"Embedded", "Analog"},
        .playbackKeyingModes = {DeckLinkKeyingModeNone, DeckLinkKeyingModeInternal, DeckLinkKeyingModeExternal},
        .captureVideoFormatDescriptions = pictures,
        .captureAudioFormatDescriptions = deckLinkAudioFormats(8),
        .playbackVideoFormatDescriptions = pictures,
        .playbackAudioFormatDescriptions = deckLinkAudioFormats(8),
        .synchronizeToCaptureGroupSupported = true});
    std::lock_guard lock(mutex_);
    cards_.append(card);
    return card;
}

void SimulatedDeckLink::unplug(const Ref<SimulatedDeckLinkCard>& card) {
    std::lock_guard lock(mutex_);
    cards_.removeOne(card);
}

QList<DeckLinkCard> SimulatedDeckLink::cards() {
    QList<DeckLinkCard> all;
    std::lock_guard lock(mutex_);
    for (const auto& each : std::as_const(cards_)) all.append(each->card);
    return all;
}

Result<Ref<SimulatedDeckLinkCard>> SimulatedDeckLink::working(const DeckLinkCard& card) {
    std::lock_guard lock(mutex_);
    for (const auto& each : std::as_const(cards_)) {
        if (each->card.persistantID != card.persistantID || each->card.topologicalID != card.topologicalID) continue;
        if (const Error error = each->failure()) return error;
        return each;
    }
    return deckLinkError(QStringLiteral("The card is gone."));
}

Result<std::unique_ptr<DeckLinkInput>> SimulatedDeckLink::openInput(const DeckLinkCard& card,
                                                                    const DeckLinkCaptureSettings& settings,
                                                                    DeckLinkInput::Receiver receiver) {
    TRY(const auto found, working(card));
    std::lock_guard lock(found->mutex_);
    if (found->capture_) return deckLinkError(QStringLiteral("The input is in use."));
    found->capture_ = settings;
    found->receiver_ = std::move(receiver);
    return std::unique_ptr<DeckLinkInput>(new SimulatedDeckLinkCard::Input(found));
}

Result<std::unique_ptr<DeckLinkOutput>> SimulatedDeckLink::openOutput(const DeckLinkCard& card,
                                                                      const DeckLinkPlaybackSettings& settings) {
    TRY(const auto found, working(card));
    std::lock_guard lock(found->mutex_);
    if (found->playback_) return deckLinkError(QStringLiteral("The output is in use."));
    found->playback_ = settings;
    return std::unique_ptr<DeckLinkOutput>(new SimulatedDeckLinkCard::Output(found));
}

} // namespace vela
