#pragma once

#include <QWidget>

class QHBoxLayout;
class QLabel;

namespace vela {

class Button;

// Tells of trouble below the head of what it concerns. It wraps and is never cut; without a message it is hidden.
class WarningRow : public QWidget {
    Q_OBJECT
public:
    enum class Kind { Warning, Error };
    explicit WarningRow(QWidget* parent = nullptr);

    void setMessage(Kind kind, const QString& message, const QString& recovery = {});
    void clear() { setMessage(Kind::Warning, {}); }
    // Shows the cross.
    void setCanBeAcknowledged(bool can);
    // A control of the owner's, before the cross.
    void addWidget(QWidget* widget);

Q_SIGNALS:
    void acknowledged();

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QHBoxLayout* const row_;
    QLabel *const message_, *const recovery_;
    Button* const cross_;
    Kind kind_ = Kind::Warning;
};

} // namespace vela
