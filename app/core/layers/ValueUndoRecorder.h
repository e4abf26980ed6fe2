#pragma once

#include "app/core/undo/EditUndo.h"
#include "platform/threads/Queue.h"

#include <QSet>

namespace vela {

class HYQCPatchProxy;
class HYVideoLayer;
class HYVideoLayerSetting;

// Hears of every edit of a variant's values from its first render on, whichever way it is made, tells the layer, and
// makes steps of undo of them. Edits within 0.2 s of each other are one step. Main thread.
class ValueUndoRecorder : public Object {
public:
    explicit ValueUndoRecorder(const Ref<HYVideoLayerSetting>& setting) : setting_(setting) {}

    // All edits of that input between the two are a step of their own, however long they take, also of a variant that
    // was never drawn; none if the value is what it was. The first answers false without a value, or if it has begun.
    bool beginStep(const QString& inputKey);
    void endStep(const QString& inputKey);
    void withoutRecording(const QString& inputKey, const Block& edit);
    // The next edit begins another step.
    void finishStep() { steps_.finishStep(); }

protected:
    void setup() override;

private:
    void observeInputs(const Ref<HYQCPatchProxy>& proxy);
    void inputDidChange(const QString& inputKey, const Change& change);
    void didEdit(HYVideoLayer& layer, const QString& inputKey, const QVariant& before);

    const Weak<HYVideoLayerSetting> setting_;
    Token proxyToken_;
    std::vector<Token> inputTokens_; // exchanged under the variant's state lock
    EditUndo steps_{200};
    QVariantMap begun_; // inputs with a step that has begun, and their values from before
    QSet<QString> unrecorded_;
};

} // namespace vela
