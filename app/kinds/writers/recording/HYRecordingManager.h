#pragma once

#include "app/core/show/LastRecording.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

#include <QFile>
#include <QHash>
#include <QSocketNotifier>
#include <QUrl>

namespace vela {

// The recordings that any show has finished, newest first. Kept in the user's defaults. One that went on in a new file
// is a single entry, with the URL of the last. One that was cut off by the end of the program is completed and listed
// at the next launch, or when its disk is back. Main thread.
class HYRecordingManager : public Object {
    ListProperty<QUrl> recordings_{this, "arrangedObjects"};

public:
    static HYRecordingManager& sharedManager();

    // The recordings, but for those whose files were gone at launch.
    const ListProperty<QUrl>& arrangedObjects = recordings_;
    // All files of an entry, in order of time.
    QList<QUrl> filesOf(const QUrl& entry) const;
    // With what HYFileWriterOutputDestinationDidStopNotification tells.
    void addEntry(const QVariantMap& told);
    // Told by whoever records. What has begun and not ended is looked for later.
    void recordingDidBegin(const QUrl& url);
    void recordingDidMove(const QUrl& from, const QUrl& to); // by somebody else, before its end
    // One whose disk has failed is not whole, and is completed when that is back.
    void recordingDidEnd(const QUrl& url, bool isWhole = true);
    void removeEntry(const QUrl& url) { recordings_.removeOne(url); }
    void removeAllEntries() { recordings_.clear(); }
    // All its files. The entry of one that can't be moved stays.
    Result<void> moveRecordingToTrash(const QUrl& url);

protected:
    void setup() override;

private:
    bool isListed(const QUrl& file) const;
    void forgetFile(const QUrl& file);
    void listDidChange();
    void store() const;
    void completeCutOffRecordings();

    LastRecording last_;
    QHash<QUrl, QList<QUrl>> earlier_; // files of an entry
    Token changeToken_, recordingDidEndObserver_, recordingDidMoveObserver_;
    const Queue cutOff_{QStringLiteral("CutOffRecordings"), Queue::Serial, Queue::Quality::Utility};
    QFile mounts_{QStringLiteral("/proc/self/mountinfo")}; // the system tells whoever has it open of each change
    std::unique_ptr<QSocketNotifier> mountsChanged_;
};

} // namespace vela
