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

    void deviceDidDisappear(const QString& name) override;

protected:
    Result<Ref<HYOutputDispatcher>> dispatcherForRun() override;
    QVariantMap usageAtStart() const override;
    Ref<HYOutputDestinationSettings> makeSettings() override;
    void didJoinShow() override;
    void willLeaveShow() override;

private:
    Ref<NMMOWriter> playoutWriter() const; // null without a card

    Token cardWatch_;
};

} // namespace vela
