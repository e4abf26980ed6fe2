#pragma once

#include "app/core/show/RecordingNotification.h"
#include "app/kinds/writers/files/FileOutputDestination.h"
#include "app/kinds/writers/recording/HYRecordSettings.h"

namespace vela {

// Records the program, or one source, with one mix. Each start makes a new file, and never touches one that exists.
class HYFileWriterOutputDestination : public FileOutputDestination {
public:
    using FileOutputDestination::FileOutputDestination;
    Ref<HYRecordSettings> recordSettings() const { return std::static_pointer_cast<HYRecordSettings>(settings()); }

    void stopWithError(const Error& reason) override;
    bool isActive() const override { return delayedStart_.has_value() || FileOutputDestination::isActive(); }

    // Of the last recording that started.
    Property<QUrl> lastFileRecordingURL{this, "lastFileRecordingURL"};
    // How short of room the operator was last told that the disk is.
    enum TimeRemaining : unsigned { Plenty = 0, UnderThirtyMinutes = 1, UnderTenMinutes = 2 };
    Property<unsigned> timeRemainingStatus{this, "timeRemainingStatus", Plenty};

protected:
    void begin() override; // after the user's "MovieRecordingDelay"
    Ref<HYOutputDestinationSettings> makeSettings() override;
    void didJoinShow() override;
    void willLeaveShow() override;
    void cannotBegin(const Error& problem) override;

private:
    void startNow(int attempt = 1);
    Result<Ref<NMMOWriter>> recordWriter() const;
    Result<Ref<HYOutputDispatcher>> makeDispatcher();
    void recordingDidStart();
    void goOnAfter(const Error& reason, double duration = 0);
    void fileDidClose(const QVariantMap& told);
    void changeEstimation(HYRecordSettings::EstimationStrategy strategy);
    void estimatedTimeRemainingChanged(const MediaTime& estimate);

    std::optional<Timer> delayedStart_;
    QString otherFolder_; // of this run, as the chosen one is gone
    Token estimateToken_;
};

} // namespace vela
