#pragma once

#include <QIcon>
#include <QWidget>

namespace vela {

// A plain area in one colour.
class HYThemeView : public QWidget {
    Q_OBJECT
public:
    explicit HYThemeView(const QColor& backgroundColor = {}, QWidget* parent = nullptr);
    void setBackgroundColor(const QColor& color);
    QColor backgroundColor() const { return backgroundColor_; }

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QColor backgroundColor_;
};

// The bar above a part of a window, with a line that sets it off at the top and at the right.
class HYThemeHeaderView : public HYThemeView {
    Q_OBJECT
public:
    explicit HYThemeHeaderView(QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent*) override;
};

// A picture that fills its place, cropped to its proportions, in the colour of a live state.
class HYThemeIconView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;
    void setImage(const QIcon& image);
    void setLiveState(int liveState);
    int liveState() const { return liveState_; }
    void setCornerRadius(double radius); // nobody calls it yet

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QIcon image_;
    int liveState_ = -1; // none given yet: the picture as it is
    double cornerRadius_ = 0;
};

} // namespace vela
