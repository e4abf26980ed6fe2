#include "editors/inputs/TextEditUndo.h"

#include "layers/HYVideoLayerSetting.h"
#include "layers/ValueUndoRecorder.h"
#include "threads/Log.h"

#include <QEvent>
#include <QWidget>

namespace vela {

TextEditUndo::TextEditUndo(QWidget* control, const Ref<HYVideoLayerSetting>& setting, const QString& inputKey)
    : QObject(control), setting_(setting), index_(setting ? int(setting->inputKeys().indexOf(inputKey)) : -1) {
    control->installEventFilter(this);
}

void TextEditUndo::begin() {
    const auto setting = setting_.lock();
    if (isOpen_ || !setting) return;
    setting->valueUndo()->closeUndoGroup(); // what was changed right before is a step of its own
    isOpen_ = setting->valueUndo()->beginUndoGroupForInputKeyAtIndex(index_);
    if (!isOpen_) logMessage(QStringLiteral("view %1 had tag of %2").arg(parent()->objectName()).arg(index_));
}

void TextEditUndo::end() {
    const auto setting = setting_.lock();
    if (std::exchange(isOpen_, false) && setting && !setting->valueUndo()->endUndoGroupForInputKeyAtIndex(index_))
        logMessage(QStringLiteral("Group index %1 is invalid").arg(index_));
}

// Also for a menu, whose commands may save or close the show.
bool TextEditUndo::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::FocusOut || event->type() == QEvent::Hide) end();
    return false;
}

} // namespace vela
