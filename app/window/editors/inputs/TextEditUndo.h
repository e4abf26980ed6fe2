#pragma once

#include "platform/object/Object.h"

#include <QObject>

namespace vela {

class HYVideoLayerSetting;

// Makes one step of undo of all that is typed into a control, from `begin` until `end`, the control loses the keyboard,
// the user clicks or gives a command, or either goes. It belongs to the control, and does nothing without a variant.
class TextEditUndo : public QObject {
public:
    TextEditUndo(QWidget* control, const Ref<HYVideoLayerSetting>& setting, const QString& inputKey);
    ~TextEditUndo() override { end(); }

    // Before each change; only the first counts.
    void begin();
    void end();

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    const Weak<HYVideoLayerSetting> setting_;
    const QString inputKey_;
    bool isOpen_ = false;
};

} // namespace vela
