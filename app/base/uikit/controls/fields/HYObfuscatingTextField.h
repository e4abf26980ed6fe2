#pragma once

#include "platform/object/Object.h"
#include "platform/ui/TextField.h"

class QAction;

namespace vela {

inline const QString HYObfuscateSensitiveData = QStringLiteral("HYObfuscateSensitiveData");

// Hides its text behind ten dots while the user default HYObfuscateSensitiveData is on. An eye in the field shows it.
class HYObfuscatingTextField : public TextField {
    Q_OBJECT
public:
    explicit HYObfuscatingTextField(QWidget* parent = nullptr);
    void toggleVisibility();
    bool isTextVisible() const { return isTextVisible_; }

protected:
    void paintEvent(QPaintEvent*) override;

private:
    void updateVisibility();
    QAction* const toggle_;
    bool isObfuscating_ = false, isTextVisible_ = false;
    Token token_;
};

} // namespace vela
