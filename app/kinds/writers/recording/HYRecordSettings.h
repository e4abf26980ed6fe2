#pragma once

#include "app/kinds/writers/encoders/HYAVEncoderSettings.h"
#include "app/kinds/writers/files/FileOutputSettings.h"
#include "app/kinds/writers/recording/FreeSpaceHistory.h"

namespace vela {

// What a recording holds and where it goes, and for how long the room there will last.
class HYRecordSettings : public FileOutputSettings {
public:
    using FileOutputSettings::FileOutputSettings;
    void cleanup() override;

    Property<Ref<HYAVEncoderSettings>> streamAdvancedSettings{this, "streamAdvancedSettings"};

    // Into which it records now, and whose room counts meanwhile: the chosen one may be gone.
    Property<QString> folderInUse{this, "folderInUse", {}, &HYRecordSettings::folderInUseDidChange};
    // By what the codec usually takes; or, from ten seconds after it was chosen, by how fast the disk fills.
    enum EstimationStrategy : int { Static = 0, Dynamic = 1 };
    Property<int> estimationStrategy{this, "estimationStrategy", Static, &HYRecordSettings::strategyDidChange};
    // Whole seconds; invalid without pictures, and when nobody can tell.
    Computed<MediaTime> estimatedTimeRemaining{
        this, "estimatedTimeRemaining", {"bytesAvailableOnVolume"}, [this] { return estimate(); }};

    bool hasAudio() const override;
    QString summary() const override;
    QString extension() const override;
    QString audioMixName() const override { return mixName({}); }
    QString fullAudioMixName() const { return mixName(QStringLiteral("Program Mix")); }

    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;
    const Fields& fields() const override;
    QString defaultRecordLocation() const override;
    QString defaultFilename() const override { return HYRecordFilenameTokenizer::defaultFilename(); }
    QString measuredFolder() const override { return folderInUse().isEmpty() ? folder() : folderInUse(); }
    void roomWasMeasured(int64_t bytes) override;

private:
    void folderInUseDidChange() { followFolder(); }
    void strategyDidChange();
    MediaTime estimate() const;
    MediaTime staticallyEstimatedTimeRemaining() const;
    QString mixName(const QString& programName) const;
    void restoreVideoSelection(const QString& selection);

    mutable std::mutex mutex_; // for the next two: the folder is measured while the show is still being read
    FreeSpaceHistory history_;
    QString historyOf_;
    std::atomic<double> validDynamicCheckTime_ = 0; // host seconds
    std::vector<Token> formatTokens_;
};

} // namespace vela
