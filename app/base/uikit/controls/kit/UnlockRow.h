#pragma once

#include "app/base/uikit/controls/kit/WarningRow.h"
#include "platform/object/Result.h"

namespace vela {

class Button;
class Form;
class FormRow;

// Tells that something is missing that lies among the user's secrets, and why. While it is locked, a button has the
// user asked for it.
class UnlockRow : public WarningRow {
public:
    explicit UnlockRow(const QString& missing, QWidget* parent = nullptr);
    // Hides the row when there is none.
    void setObstacle(const Error& obstacle);

private:
    const QString missing_;
    Button* const unlock_;
};

// The row follows the key, which holds the error.
FormRow& addUnlockRow(Form& form, const QString& missing, const QString& key);

} // namespace vela
