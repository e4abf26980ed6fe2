#pragma once

#include "app/base/files/HYFileReference.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/base/AwaitedSource.h"
#include "app/core/sources/base/LayerClock.h"
#include "platform/threads/Queue.h"

namespace vela {

// The base of sources that play a file of the show's media store. It saves the file with the show, takes it along when
// the source is copied, offers its path to remote control, and keeps the icons in line with it.
class HYFileReferenceSource : public AudibleSource, public FirstPictureOnDemand {
public:
    using AudibleSource::AudibleSource;

    Property<Ref<HYFileReference>> fileReference{this, "fileReference"}; // may be null
    // For a source that is made from the file: it is named after it, too.
    void setupWithFileReference(const Ref<HYFileReference>& file);
    // The types of files that the kind plays, for choosing another one.
    virtual QStringList fileTypes() const { return {}; }
    // Whether the source can go on with another file. One that can't must not be assigned: the show could not open with
    // it.
    virtual bool canShowFile(const Ref<HYFileReference>&) const { return true; }
    // Asks the disk. Empty without a file.
    QString fileSizeDescriptionString() const;
    // Whether it is in trouble without the file.
    virtual bool needsFile() const { return true; }
    // After each assignment; called by hand it reads the file again. Overrides call this first.
    virtual void fileReferenceDidChange();

    void updateQuicklookInformation() override;
    // Fails when the store does not know the file that is named.
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    QVariantMap pasteboardPropertyList() const override;
    bool isEquivalentToDictionaryRepresentation(const QVariantMap& dictionary) const override;
    void determineSavingDependencies(QVariantMap& dependencies) const override;
    QMap<QString, QString> undoablePropertiesAndActionNames() const override;

    static void addSourceParameterDescriptions(QVariantList& descriptions);
    void addSourceSpecificAPIData(QVariantMap& attributes) const override;
    void updateWithAPIData(const QVariantMap& attributes) override;

    bool bringFirstPicture() override;
    void holdFirstPicture(bool holds) override;
    bool holdsFirstPicture() const override { return holds_ > 0; }
    void wasTaken() override;

    // For undo, "fileReference.referenceMode" is one key as well as a path.
    QVariant valueForUndefinedKey(const QString& key) const override;
    bool setValueForUndefinedKey(const QString& key, const QVariant& value) override;

protected:
    void setup() override;
    virtual void fileReferenceWillChange() {}
    void didDeactivate() override;
    // Whether it has something of the file to show. While somebody shows it, it goes on with that.
    virtual bool hasRead() const { return false; }
    // The file was away, and is there again: it may be another one.
    virtual void fileIsBack() { fileReferenceDidChange(); }
    // Remote control has sent the path of the file that it has, perhaps only as it was read.
    virtual void fileWasNamedAgain() {}
    // For a source that can't go on without the file, which doesn't answer: it counts as away.
    void waitForFile() { awayFile_ = fileReference(); }
    // Later, on the main thread, unless the source has been cleaned up by then.
    void onMainQueue(std::function<void()> block);
    // True for the first who comes with that layer time; never while the source holds its first picture.
    bool advanceLastRenderTime(double time) { return !holdsFirstPicture() && clock_.advance(time); }
    static Error restoreError(const QString& reason);

private:
    void fileStatusDidChange();

    Token fileObservation_, statusObservation_, copyObservation_, tallyObservation_;
    std::atomic<Weak<HYFileReference>> awayFile_;
    LayerClock clock_;
    std::atomic<int> holds_ = 0;
};

} // namespace vela
