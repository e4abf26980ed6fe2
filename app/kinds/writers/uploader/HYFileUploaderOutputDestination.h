#pragma once

#include "app/core/outputs/HYOutputDestination.h"
#include "app/kinds/writers/uploader/HYFileUploaderSettings.h"

namespace vela {

// Uploads the recording that ended last, once for each start. It is live while it does.
class HYFileUploaderOutputDestination : public HYOutputDestination {
public:
    using HYOutputDestination::HYOutputDestination;
    Ref<HYFileUploaderSettings> fileUploaderSettings() const;

    void stopWithError(const Error& reason) override;
    QString defaultTitle() const override { return kind().name; }
    QString errorRecoveryMessage() const override;
    bool isVideoContentProducer() const override { return false; }

protected:
    void begin() override;
    Ref<HYOutputDestinationSettings> makeSettings() override;
    std::optional<HYLiveState> runningState() const override;

private:
    void uploadDidEnd(const Error& error);
};

} // namespace vela
