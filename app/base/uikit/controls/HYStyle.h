#pragma once

#include <QPointer>
#include <QProxyStyle>

namespace vela {

// Draws the toolkit's own controls as flat as the themed ones, in the colours of the palette.
class HYStyle : public QProxyStyle {
    Q_OBJECT
public:
    HYStyle();

    // A field on which this property is true gets a red line.
    static constexpr char hasErrorProperty[] = "velaHasError";

    using QProxyStyle::polish;
    void polish(QWidget* widget) override;
    bool eventFilter(QObject* control, QEvent* event) override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override;
    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                            const QWidget* widget) const override;
    QRect subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                         const QWidget* widget) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                           const QWidget* widget) const override;
    QRect subElementRect(SubElement part, const QStyleOption* option, const QWidget* widget) const override;
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override;
    QIcon standardIcon(StandardPixmap which, const QStyleOption* option, const QWidget* widget) const override;
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* answer) const override;

private:
    QPointer<QObject> clickedControl_; // until a click elsewhere in its window
};

} // namespace vela
