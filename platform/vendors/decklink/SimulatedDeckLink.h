#pragma once

#include "platform/object/Property.h"
#include "platform/vendors/decklink/DeckLinkDriver.h"

namespace vela {

// A card whose input gives what it is fed, and whose output notes what it is given. Each side has one user at a time.
class SimulatedDeckLinkCard : public Object {
public:
    explicit SimulatedDeckLinkCard(DeckLinkCard card) : card(std::move(card)) {}
    const DeckLinkCard card;

    // While it is set, neither side opens, and those that are open end with it.
    Property<QString> fault{this, "fault"};
    // Stops the output's clock at that time.
    Property<std::optional<double>> outputTime{this, "outputTime"};

    // How the card was opened for each side; none while that side is closed.
    std::optional<DeckLinkCaptureSettings> captureSettings() const;
    std::optional<DeckLinkPlaybackSettings> playbackSettings() const;
    // Stamped with the host time of its capture. Lost while the input is closed.
    void feed(const std::shared_ptr<SampleBuffer>& sample);
    // What was scheduled since the last call.
    QList<SampleBufferRef> takeScheduled();

private:
    friend class SimulatedDeckLink;
    class Input;
    class Output;
    Error failure() const;

    mutable std::mutex mutex_;
    std::optional<DeckLinkCaptureSettings> capture_;
    std::optional<DeckLinkPlaybackSettings> playback_;
    DeckLinkInput::Receiver receiver_;
    QList<SampleBufferRef> scheduled_;
};

// A driver for tests, with cards that can be plugged in.
class SimulatedDeckLink : public DeckLinkDriver {
public:
    explicit SimulatedDeckLink(QString version = QStringLiteral("12.0")) : version_(std::move(version)) {}
    // Plugs in a card that can do everything.
    Ref<SimulatedDeckLinkCard> plugIn(const QString& name, int64_t persistantID, int32_t topologicalID = 0);
    void unplug(const Ref<SimulatedDeckLinkCard>& card);

    QString APIVersion() const override { return version_; }
    Result<std::unique_ptr<DeckLinkInput>> openInput(const DeckLinkCard& card, const DeckLinkCaptureSettings& settings,
                                                     DeckLinkInput::Receiver receiver) override;
    Result<std::unique_ptr<DeckLinkOutput>> openOutput(const DeckLinkCard& card,
                                                       const DeckLinkPlaybackSettings& settings) override;

private:
    QList<DeckLinkCard> cards() override;
    Result<Ref<SimulatedDeckLinkCard>> working(const DeckLinkCard& card);

    const QString version_;
    std::mutex mutex_;
    QList<Ref<SimulatedDeckLinkCard>> cards_;
};

} // namespace vela
