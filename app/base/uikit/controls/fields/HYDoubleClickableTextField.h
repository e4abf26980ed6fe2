#pragma once

#include "platform/ui/TextField.h"

namespace vela {

// A label that a double click makes editable, for renaming in place. Return, Escape and leaving it end that.
class HYDoubleClickableTextField : public TextField {
    Q_OBJECT
public:
    explicit HYDoubleClickableTextField(QWidget* parent = nullptr);
    void beginEditing();
    QSize sizeHint() const override;

protected:
    bool event(QEvent*) override;
    void mouseDoubleClickEvent(QMouseEvent*) override;

private:
    void endEditing();
};

} // namespace vela
