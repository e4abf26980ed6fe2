#pragma once

#include <QDateTime>
#include <QLabel>

namespace vela {

// Tells how long ago a date was, and keeps that current. All labels share one timer.
class HYRelativeDateLabel : public QLabel {
    Q_OBJECT
public:
    explicit HYRelativeDateLabel(QWidget* parent = nullptr);
    ~HYRelativeDateLabel() override;
    void setDateValue(const QDateTime& date);
    QDateTime dateValue() const { return date_; }
    // By the transformer "HYCommentsDateValueTransformer"; no text from it leaves the label as it is.
    void refresh();

private:
    QDateTime date_;
};

} // namespace vela
