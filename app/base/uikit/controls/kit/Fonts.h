#pragma once

#include <QFont>
#include <QLabel>

namespace vela {

// All the type that windows use.
enum class Font {
    Text,   // 12, also of controls
    Header, // 12 semibold
    Name,   // 13 medium
    Note,   // 11, for second lines too
    Live,   // 11 bold, on Live buttons
    Figure, // 15 medium
    Clock,  // 20 semibold
};
QFont themeFont(Font font);

enum class Tone { Primary, Secondary, Error };
QColor textColor(Tone tone);
void setTone(QWidget* label, Tone tone);

// One line of plain text that shortens where there is no room; its tool tip then has all.
class Label : public QLabel {
    Q_OBJECT
public:
    explicit Label(const QString& text = {}, Font font = Font::Text, Tone tone = Tone::Primary);
    // Names shorten at the end, which is the default, and paths in the middle.
    void setElideMode(Qt::TextElideMode mode);
    QSize minimumSizeHint() const override { return {0, QLabel::minimumSizeHint().height()}; }

protected:
    void paintEvent(QPaintEvent*) override;
    bool event(QEvent* event) override;

private:
    QString shownText() const;
    Qt::TextElideMode mode_ = Qt::ElideRight;
};

// Plain text that takes as many lines as it needs.
QLabel* wrappingLabel(const QString& text = {}, Font font = Font::Note, Tone tone = Tone::Secondary);

} // namespace vela
