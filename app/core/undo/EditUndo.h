#pragma once

#include "platform/object/Object.h"

#include <QElapsedTimer>
#include <QVariant>

namespace vela {

class DocumentUndo;

// Makes steps of undo of edits that follow each other quickly, as in a drag. Main thread.
class EditUndo {
public:
    // Edits are one step as long as less than `pause` milliseconds lie between them, and the show was not saved
    // meanwhile. Another thing joins for a time of its own.
    explicit EditUndo(int pause) : EditUndo(pause, pause) {}
    EditUndo(int pause, int pauseBetweenThings) : pause_(pause), pauseBetweenThings_(pauseBetweenThings) {}

    // Gives a thing a state, and answers the one that it had. It finds the thing anew each time, since that may have
    // been deleted and come back. No two things of a show have the same name.
    using Exchange = std::function<QVariant(const QString& thing, const QVariant& state)>;

    // Right after the edit of the thing of that name, which had the state `before`.
    void didEdit(const Ref<DocumentUndo>& undo, const QString& thing, const QVariant& before, const Exchange& exchange,
                 const QString& actionName);
    // The next edit begins another step.
    void finishStep() { step_.reset(); }

private:
    struct Step;
    static void registerStep(DocumentUndo& undo, const std::shared_ptr<Step>& step, const Exchange& exchange,
                             const QString& actionName);

    const int pause_, pauseBetweenThings_;
    std::shared_ptr<Step> step_; // the last one
    QElapsedTimer sinceEdit_;
    Token saves_;
};

} // namespace vela
