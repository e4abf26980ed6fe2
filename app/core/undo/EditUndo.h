#pragma once

#include "platform/object/Object.h"

#include <QElapsedTimer>
#include <QVariant>

namespace vela {

class DocumentUndo;

// Makes steps of undo of edits that follow each other quickly, as in a drag or while somebody types: those of one thing
// are one step until a second has passed without any. Main thread.
class EditUndo {
public:
    // Gives the thing a state, and answers the one that it had. It finds the thing anew each time, since that may have
    // been deleted and come back.
    using Exchange = std::function<QVariant(const QVariant& state)>;

    // Right after the edit of the thing of that name, which had the state `before`.
    void didEdit(const Ref<DocumentUndo>& undo, const QString& thing, const QVariant& before, const Exchange& exchange,
                 const QString& actionName);

private:
    QString thing_;
    std::shared_ptr<bool> isOpen_; // until the step is undone
    QElapsedTimer sinceEdit_;
};

} // namespace vela
