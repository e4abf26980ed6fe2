#pragma once

#include <QVariantAnimation>
#include <QWidget>
#include <functional>

class QLabel;

namespace vela {

class HYRenderingEngineView;

// The picture at the top of a column, as large as fits in the show's proportions. It can be folded away, have a frame,
// and carry a text that tells what would be seen there.
class MonitorView : public QWidget {
public:
    // Open, it is never lower than a picture of `leastWidth`.
    explicit MonitorView(int leastWidth, QWidget* parent = nullptr);

    HYRenderingEngineView* const picture;

    void setVideoSize(QSize size);
    // Empty for none.
    void setInfoText(const QString& text);
    QString infoText() const;
    // An invalid colour for none.
    void setFrameColor(const QColor& color);

    bool isCollapsed() const { return isCollapsed_; }
    void setCollapsed(bool collapsed, bool animated);
    // From 0 when it is folded away to 1.
    double openness() const { return openness_; }
    // While it is open. Upright pictures get no more than 4:3 would.
    int naturalHeight(int width) const;
    int leastHeight() const;
    // Any of the three above may have changed.
    std::function<void()> didChangeHeight;

protected:
    void resizeEvent(QResizeEvent*) override { fitPicture(); }
    void paintEvent(QPaintEvent*) override;

private:
    void fitPicture();
    void setOpenness(double openness);

    const int leastWidth_;
    QLabel* const info_;
    QSize videoSize_{16, 9};
    QColor frameColor_;
    QVariantAnimation folding_;
    double openness_ = 1;
    bool isCollapsed_ = false;
};

} // namespace vela
