#pragma once

#include "app/core/outputs/HYWriterOutputDestinationSettings.h"
#include "app/kinds/writers/files/FolderState.h"
#include "app/kinds/writers/files/HYRecordFilenameTokenizer.h"

namespace vela {

// The settings of an output that writes files: into which folder, under which names, and how much room is left there.
class FileOutputSettings : public HYWriterOutputDestinationSettings, public HYRecordFilenameTokenizerDelegate {
public:
    using HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings;
    void cleanup() override;

    Property<QString> recordLocation{this, "recordLocation"}; // may begin with "~"
    Property<QString> recordFilename{this, "recordFilename"}; // with tokens
    const HYRecordFilenameTokenizer filenameTokenizer{*this};
    QString folder() const;
    // The path of a file that is begun now.
    QString resolvedPathIn(const QString& folder) const;
    // The same for whoever writes it.
    Result<Granted<QString>> grantedPathIn(const QString& folder) const;
    void showRecordFolderInFinder() const;

    // -1: unknown. Told anew every five seconds, and when the folder changes.
    Property<int64_t> bytesAvailableOnVolume{this, "bytesAvailableOnVolume", -1};
    // Why no file can be begun in the folder, as far as is known; empty when one can.
    Error folderProblem() const;
    // Whether the folder is made when it is needed. So is the usual one, which not every desktop has, and any other
    // right in the user's: in another language the usual one of a show has another name.
    bool makesFolder() const;

    Computed<bool> hasVideo{this, "hasVideo", {"videoProvider.providerType"}, [this] { return providerHasVideo(); }};
    bool ready() const override;
    Trouble missing() const override;
    QList<Reach> reaches() const override;
    void updateWithApiRepresentation(const QVariantMap& attributes) override;
    QStringList keyPathsAffecting(const QString& key) const override;

    QString fileName() const override { return context()->name(); }
    QString title() const override { return context()->showTitle(); }
    QString videoSourceName() const override { return videoName({}); }
    QString fullVideoSourceName() const { return videoName(QStringLiteral("Program Output")); }

protected:
    void setup() override;
    virtual QString defaultRecordLocation() const = 0;
    virtual QString defaultFilename() const = 0;
    // With what remote control is told about the two.
    static Fields locationAndFilename(const QString& aboutLocation, const QString& aboutFilename);
    // The folder, and then these.
    QString summaryWith(QStringList parts) const;
    // Whose room counts.
    virtual QString measuredFolder() const { return folder(); }
    virtual void roomWasMeasured(int64_t bytes) { bytesAvailableOnVolume = bytes; }
    void followFolder();

private:
    bool isUsual(const QString& folder) const;
    Reach reachOf(const QString& folder) const;
    bool providerHasVideo() const;
    QString videoName(const QString& programName) const;
    void tellDiagnostics() const;

    Property<Ref<FolderState>> chosenFolder_{this, "chosenFolder"}, measuredFolder_{this, "measuredFolder"};
    Token roomToken_, locationToken_, filenameToken_;
};

} // namespace vela
