#pragma once

#include <QIcon>
#include <QWidget>

class QPainterPath;

namespace vela {

// A row of buttons that belong together.
class SegmentedControl : public QWidget {
    Q_OBJECT
public:
    enum class Tracking { SelectOne, SelectAny };

    explicit SegmentedControl(Tracking tracking = Tracking::SelectOne, QWidget* parent = nullptr);

    // Answers its index. The width 0 fits the content.
    int addSegment(const QString& title, const QIcon& image = {}, int tag = 0, int width = 0);
    int segmentCount() const { return int(segments_.size()); }
    void setSegmentToolTip(int segment, const QString& text);
    // The background of the segment while it is selected.
    void setSelectedColor(int segment, const QColor& color);
    // Shown weakly although it can be pressed.
    void setDimmed(int segment, bool dimmed);
    QRect rectOf(int segment) const;

    bool isSelected(int segment) const;
    void setSelected(int segment, bool selected);
    // The first selected segment, or -1.
    int selectedSegment() const;
    void deselectAll();
    // Selects that segment alone; none for an index that does not exist.
    void selectExactlyThisSegment(int segment);
    // The last segment with the tag, or -1.
    int indexOfSegmentWithTag(int tag) const;
    int tagOf(int segment) const;

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

Q_SIGNALS:
    // By the user.
    void pressed(int segment);

protected:
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent*) override;
    void mouseMoveEvent(QMouseEvent*) override;
    void mouseReleaseEvent(QMouseEvent*) override;
    void focusInEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent*) override;
    bool event(QEvent*) override;

private:
    struct Segment {
        QString title, toolTip;
        QIcon image;
        QColor selectedColor;
        int tag = 0, width = 0;
        bool isSelected = false, isDimmed = false;
    };
    int widthOf(const Segment& segment) const;
    int segmentAt(const QPoint& place) const;
    void press(int segment);
    void describeFocused();
    void drawSegment(QPainter& painter, const QPainterPath& shape, int index) const;

    const Tracking tracking_;
    QList<Segment> segments_;
    int pressed_ = -1, focused_ = 0; // of the mouse, of the keyboard
    bool isInside_ = false;
};

} // namespace vela
