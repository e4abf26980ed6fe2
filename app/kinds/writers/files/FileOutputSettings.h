#pragma once

#include "app/core/outputs/HYWriterOutputDestinationSettings.h"
#include "app/kinds/writers/files/HYRecordFilenameTokenizer.h"
#include "platform/data/FileLooks.h"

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
    // Of a file that is begun now.
    QString resolvedPath() const;
    void showRecordFolderInFinder() const;

    // -1: unknown. Stored every five seconds, and when the folder changes.
    Property<int64_t> bytesAvailableOnVolume{this, "bytesAvailableOnVolume", -1};
    virtual void triggerVolumeCheck();
    // Why no file can be begun in the folder; empty when one can. A folder that does not answer holds nobody up.
    Error folderProblem() const;
    // Looks afresh why no file can be begun. The default folder, which not every desktop has made, is made.
    Error prepareFolder();
    // With the folders above it. False when it can't be made now.
    bool makeFolder() const;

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
    // Measured now. -1 when the folder is not there.
    static int64_t queryBytesAvailable(const QString& folder);

private:
    Error accessProblem() const;
    QString fileInFolder() const { return folder() + "/file"; }
    bool providerHasVideo() const;
    QString videoName(const QString& programName) const;
    void tellDiagnostics() const;

    Timer targetVolumeCheckTimer_;
    Token locationToken_, filenameToken_;
};

} // namespace vela
