#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <QSet>

namespace vela {

class HYQCPatchProxy;
class HYUndoManager;
class HYVideoLayerSetting;

// Hears of every edit of a variant's values from its first render on, whichever way it is made, tells the layer, and
// makes a step of undo of it. Edits within 0.2 s of each other are one step. Main thread.
class ValueUndoRecorder : public Object {
public:
    explicit ValueUndoRecorder(const Ref<HYVideoLayerSetting>& setting) : setting_(setting) {}
    ~ValueUndoRecorder() override { closeUndoGroup(); }

    // All edits of that input between the two are one step, however long they take: for text fields. The index is that
    // among the input keys. False without such an input, a value or a beginning.
    bool beginUndoGroupForInputKeyAtIndex(int index);
    bool endUndoGroupForInputKeyAtIndex(int index);
    void suspendUndoForInputKey(const QString& key);
    void resumeUndoForInputKey(const QString& key);
    bool undoSuspendedForInputKey(const QString& key) const { return undoSuspensions_.contains(key); }
    void withoutRecording(const QString& key, const Block& edit);
    // Ends the step that still waits for further edits, if there is one.
    void closeUndoGroup();

protected:
    void setup() override;

private:
    void observeInputs(const Ref<HYQCPatchProxy>& proxy);
    void inputDidChange(const QString& key, const Change& change);
    void keepGroupOpen(const Ref<HYUndoManager>& manager);
    void registerValue(const QString& key, const QVariant& value);
    void restoreValue(const QString& key, const QVariant& value);

    const Weak<HYVideoLayerSetting> setting_;
    Token proxyToken_;
    std::vector<Token> inputTokens_; // exchanged under the variant's state lock
    QSet<QString> undoSuspensions_;
    QVariantMap undoOldValues_;
    // Held while a group is open, since the show hands out none while it is saved.
    Ref<HYUndoManager> groupingManager_;
    Timer closeUndoGroupTimer_;
};

} // namespace vela
