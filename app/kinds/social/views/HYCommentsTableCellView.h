#pragma once

#include "app/kinds/social/comments/HYComment.h"

#include <QTextLayout>
#include <QWidget>

namespace vela {

class Button;
class HYRelativeDateLabel;
class HYThemeLiveButton;

// One comment, for good: picture, author, age and text, with its star and its Live button. What strangers wrote is
// painted as plain text, and never given to anything that could take it for markup.
class HYCommentsTableCellView : public QWidget {
public:
    static constexpr int leastHeight = 50;
    using SwitchLive = std::function<void(const Ref<HYComment>&)>;
    HYCommentsTableCellView(Ref<HYComment> comment, SwitchLive switchLive, QWidget* parent = nullptr);

    const Ref<HYComment> comment;
    static int heightOf(const HYComment& comment, int width);
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override { return heightOf(*comment, width); }

protected:
    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent*) override;
    void paintEvent(QPaintEvent*) override;

private:
    void updateCell();
    void paintPicture(QPainter& painter) const;

    Button* const starButton_;
    HYThemeLiveButton* const liveButton_;
    HYRelativeDateLabel* const dateLabel_;
    QTextLayout text_;
    std::vector<Token> observers_;
};

// "just now", "5 min ago", "3 h 5 min ago"; empty for no date.
QString relativeDateText(const QDateTime& date, const QDateTime& now = QDateTime::currentDateTimeUtc());

} // namespace vela
