#pragma once

#include "platform/vendors/decklink/DeckLinkDriver.h"

typedef struct _GstCaps GstCaps;
typedef struct _GstStructure GstStructure;

namespace vela {

// The cards of this machine through GStreamer's plug-in, which opens the driver that the user has installed. It tells
// neither the driver's version nor which connections and keyers a card has, and knows no capture groups.
class GStreamerDeckLink : public DeckLinkDriver {
public:
    // The error says what is missing. Without the driver GStreamer is not even started.
    static Result<std::shared_ptr<DeckLinkDriver>> load();

    // Gets each of the plug-in's elements with its properties, and answers what is to take its place. For tests.
    using Substitution = std::function<QString(const QString& element)>;
    explicit GStreamerDeckLink(Substitution substitution = std::identity()) : substitution_(std::move(substitution)) {}

    // The plug-in lists a card up to four times, as "Video/Source/Hardware" and so on. Adds what one entry tells.
    static void addEntry(QList<DeckLinkCard>& cards, const QString& deviceClass, const GstStructure* properties,
                         const GstCaps* caps);

    QString APIVersion() const override { return QStringLiteral("current"); }
    Result<std::unique_ptr<DeckLinkInput>> openInput(const DeckLinkCard& card, const DeckLinkCaptureSettings& settings,
                                                     DeckLinkInput::Receiver receiver) override;
    Result<std::unique_ptr<DeckLinkOutput>> openOutput(const DeckLinkCard& card,
                                                       const DeckLinkPlaybackSettings& settings) override;

private:
    QList<DeckLinkCard> cards() override;
    QString element(const char* name, const DeckLinkCard& card, const QString& properties) const;

    const Substitution substitution_;
};

} // namespace vela
