#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/kinds/writers/playout/HYPlayoutSettings.h"

namespace vela {

// Plays the program, or one source, and a mix out on a DeckLink card. It stops when the card goes, and does not start
// again by itself.
class HYPlayoutWriterOutputDestination : public HYWriterOutputDestination, public HYPlayoutSettingsDelegate {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;
    Ref<HYPlayoutSettings> playoutSettings() const { return std::static_pointer_cast<HYPlayoutSettings>(settings()); }

    void stopWithError(const Error& reason) override;

    void deviceDidDisappear(const QString& name) override;

protected:
    void begin() override;
    Ref<HYOutputDestinationSettings> makeSettings() override;
    void didJoinShow() override;
    void willLeaveShow() override;

private:
    Ref<NMMOWriter> playoutWriter() const; // null without a card
    Result<Ref<HYOutputDispatcher>> makeDispatcher() const;
    void playoutDidStart();

    Token cardWatch_;
};

} // namespace vela
