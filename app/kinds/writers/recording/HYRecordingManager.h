#pragma once

#include "platform/object/Property.h"

#include <QUrl>

namespace vela {

// The recordings that any show has finished, newest first. Kept in the user's defaults. Main thread.
class HYRecordingManager : public Object {
    ListProperty<QUrl> recordings_{this, "arrangedObjects"};

public:
    static HYRecordingManager& sharedManager();

    // Those whose files were gone at launch are left out.
    const ListProperty<QUrl>& arrangedObjects = recordings_;
    void removeEntry(const QUrl& url) { recordings_.removeOne(url); }
    void removeAllEntries() { recordings_.clear(); }
    // The entry of a file that can't be moved stays.
    Result<void> moveRecordingToTrash(const QUrl& url);

protected:
    void setup() override;

private:
    void store() const;

    Token changeToken_, recordingDidEndObserver_, recordingDidMoveObserver_;
};

} // namespace vela
