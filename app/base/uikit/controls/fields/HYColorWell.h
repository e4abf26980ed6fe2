#pragma once

#include "platform/object/Object.h"
#include "platform/ui/Button.h"

#include <QColor>

namespace vela {

class ColorPicker;
class Popover;

// Shows a colour, and at a click a popover in which the user picks another. Bound as "value" it hands on a QColor.
class HYColorWell : public Button {
    Q_OBJECT
public:
    explicit HYColorWell(QWidget* parent = nullptr);
    ~HYColorWell() override;

    void setColor(const QColor& color);
    const QColor& color() const { return color_; }
    // Whether its popover is open.
    bool isActive() const;

    QSize sizeHint() const override { return {44, 24}; }

Q_SIGNALS:
    // At each change by the user.
    void colorPicked(const QColor& color);

protected:
    void paintEvent(QPaintEvent*) override;

private:
    void showPicker();

    QColor color_ = Qt::black;
    Ref<Popover> popover_;
    QPointer<ColorPicker> picker_;
};

} // namespace vela
