#include "app/base/uikit/controls/kit/Fonts.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "platform/ui/ToolTips.h"

#include <QHelpEvent>
#include <QPainter>

namespace vela {

namespace {

QFont inter(int size, QFont::Weight weight = QFont::Normal) {
    QFont font(QStringLiteral("Inter"));
    font.setPixelSize(size);
    font.setWeight(weight);
    font.setHintingPreference(QFont::PreferVerticalHinting);
    return font;
}

void dress(QLabel& label, Font font, Tone tone) {
    label.setTextFormat(Qt::PlainText);
    label.setFont(themeFont(font));
    if (tone != Tone::Primary) setTone(&label, tone);
}

} // namespace

QFont themeFont(Font font) {
    switch (font) {
    case Font::Header:
        return inter(12, QFont::DemiBold);
    case Font::Name:
        return inter(13, QFont::Medium);
    case Font::Note:
        return inter(11);
    case Font::Live:
        return inter(11, QFont::Bold);
    case Font::Figure:
        return inter(15, QFont::Medium);
    case Font::Clock:
        return inter(20, QFont::DemiBold);
    case Font::Text:
        break;
    }
    return inter(12);
}

QColor textColor(Tone tone) {
    const HYTheme& theme = HYTheme::sharedTheme();
    if (tone == Tone::Primary) return theme.foregroundColor;
    return tone == Tone::Secondary ? theme.secondaryTextColor : theme.errorTextColor;
}

void setTone(QWidget* label, Tone tone) {
    QPalette palette = label->palette();
    for (auto group : {QPalette::Active, QPalette::Inactive})
        for (auto role : {label->foregroundRole(), QPalette::Text}) // the role that it has once it stands in a list
            palette.setColor(group, role, textColor(tone));
    label->setPalette(palette);
}

Label::Label(const QString& text, Font font, Tone tone) : QLabel(text) {
    dress(*this, font, tone);
}

void Label::setElideMode(Qt::TextElideMode mode) {
    mode_ = mode;
    update();
}

QString Label::shownText() const {
    // One pixel more, since the size that the label asks for is rounded down.
    return fontMetrics().elidedText(text(), mode_, contentsRect().width() + 1);
}

void Label::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setPen(palette().color(foregroundRole()));
    painter.drawText(contentsRect(), int(alignment()) | Qt::TextSingleLine | Qt::TextDontClip, shownText());
}

bool Label::event(QEvent* event) {
    if (event->type() != QEvent::ToolTip || !toolTip().isEmpty() || shownText() == text()) return QLabel::event(event);
    showToolTip(static_cast<QHelpEvent*>(event)->globalPos(), text(), *this);
    return true;
}

QLabel* wrappingLabel(const QString& text, Font font, Tone tone) {
    auto* label = new QLabel(text);
    dress(*label, font, tone);
    label->setWordWrap(true);
    label->setMinimumWidth(1); // a long word widens no column
    return label;
}

} // namespace vela
