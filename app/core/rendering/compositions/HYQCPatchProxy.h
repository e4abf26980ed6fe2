#pragma once

#include "platform/composition/CompositionRenderer.h"
#include "platform/object/Object.h"

#include <QHash>
#include <deque>
#include <vector>

namespace vela {

// Stands between the live instance of a composition and all threads but the one that renders it. Each port is a key of
// this object. A value written to an input can be read back at once and reaches the composition with the next render;
// outputs are those of the last render. Nobody ever waits for a frame.
//
// Observers of inputs are called on the main thread, with the value from before each change, and what was changed from
// elsewhere is so for them, too (`ChangesFromElsewhere`). Observers of outputs are called on the render thread and must
// not wait for anything.
class HYQCPatchProxy : public Object {
public:
    explicit HYQCPatchProxy(const CompositionRenderer& renderer);

    // From any thread.
    QVariant inputValue(const QString& key) const;
    QVariant outputValue(const QString& key) const;
    // An invalid value clears the input. False for what is no input, and after `detach`: then nobody will see the value
    // but those who ask here. The composition gets one that `waits` after `takeWaitingValues`, with all others.
    bool setValue(const QVariant& value, const QString& inputKey, bool waits = false);
    void takeWaitingValues();

    // Right before and right after each render, by the thread that renders.
    void setInputValuesForNextRenderCycle(CompositionRenderer& renderer);
    void updateOutputValues(const CompositionRenderer& renderer);
    // For that thread: whether its last render was the first one with an edit that was made at this machine.
    bool hasRenderedEdit() const { return hasRenderedEdit_; }
    // The instance goes. Values stay as they are.
    void detach();

    // "port" and "port.value" are the same.
    bool hasKey(const QString& key) const override;
    QVariant valueForUndefinedKey(const QString& key) const override;
    bool setValueForUndefinedKey(const QString& key, const QVariant& value) override;
    QStringList keyPathsAffecting(const QString& key) const override;

private:
    struct Port {
        QString key; // fixed, as the type
        PortType type;
        QVariant value;
        QVariant next = {}; // for the next render, if it is queued
        bool isQueued = false;
    };
    struct InputChange {
        QString key;
        QVariant before, now;
        bool isFromElsewhere = false, isOvertaking = false;
    };
    QString portKey(const QString& key) const;
    void enqueue(int input); // with the mutex held
    void announceInputChanges();

    QHash<QString, int> inputIndexes_, outputIndexes_; // fixed
    std::vector<std::pair<int, QVariant>> taken_;      // by the render thread, for this frame
    bool hasRenderedEdit_ = false;                     // likewise

    mutable std::mutex mutex_; // the innermost lock: nobody is called with it held
    std::vector<Port> inputs_, outputs_;
    std::vector<int> queue_;              // inputs to be set, in the order of their first writing
    std::vector<int> waiting_;            // inputs that were written, and are not to be set yet
    std::deque<InputChange> unannounced_; // in the order of writing
    bool isAnnouncementDue_ = false;      // the main thread has been asked to announce
    bool isEdited_ = false;               // since the last render
    bool isWaitingEdited_ = false;        // likewise, by what waits
    bool isDetached_ = false;
};

} // namespace vela
