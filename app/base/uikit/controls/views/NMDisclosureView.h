#pragma once

#include "platform/ui/Button.h"

#include <QGraphicsOpacityEffect>
#include <QVBoxLayout>
#include <QVariantAnimation>

namespace vela {

// The triangle with a title that opens and closes a group. Its state is on while the group is open; bind "value".
class NMDisclosureButton : public Button {
    Q_OBJECT
public:
    explicit NMDisclosureButton(const QString& title = {}, QWidget* parent = nullptr);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QVariantAnimation turning_; // of the triangle after a click, in degrees
};

// A header above a body that is built when the group is first opened, and seen only while it is open.
class NMDisclosureView : public QWidget {
    Q_OBJECT
public:
    NMDisclosureView(QWidget* header, std::function<QWidget*()> makeBody, QWidget* parent = nullptr);
    void setExpanded(bool expanded);
    bool isExpanded() const { return isExpanded_; }
    QWidget* body() const { return body_; }

private:
    const std::function<QWidget*()> makeBody_;
    QVBoxLayout* const column_;
    QGraphicsOpacityEffect* const dimming_;
    QWidget* body_ = nullptr;
    bool isExpanded_ = false;
};

} // namespace vela
