#pragma once

#include <QList>
#include <QWidget>
#include <optional>

namespace vela {

// A small graph of the last values of a series: a line with the area below it filled.
class HYGraphView : public QWidget {
    Q_OBJECT
public:
    explicit HYGraphView(QWidget* parent = nullptr);

    int numberOfDataPoints = 60; // at least 2
    // What reaches the upper edge; none fits the largest value.
    void setMaxValue(std::optional<double> maxValue);
    std::optional<double> maxValue() const { return maxValue_; }
    // The oldest first. Fewer values than points stand at the right, after zeros; of more, the first are shown.
    void updateWith(const QList<double>& values);

    // In parts of the width and the height, from the lower left.
    const QList<QPointF>& normalizedPoints() const { return normalizedPoints_; }
    QSize sizeHint() const override { return {200, 50}; }

protected:
    void paintEvent(QPaintEvent*) override;

private:
    std::optional<double> maxValue_;
    QList<QPointF> normalizedPoints_;
};

} // namespace vela
