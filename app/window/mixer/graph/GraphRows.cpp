#include "app/window/mixer/graph/GraphRows.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/base/uikit/controls/views/NMDisclosureView.h"

namespace vela {

namespace {
constexpr int indent = 14;
}

GraphRows::GraphRows() {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(2);
    column->setAlignment(Qt::AlignTop);
}

void GraphRows::addRow(const QString& label, const QString& value, Style style) {
    const Font font = style == Style::Headline ? Font::Name : style == Style::Small ? Font::Note : Font::Text;
    auto* name = new Label(label, font, Tone::Secondary);
    name->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    name->setFixedWidth(std::max(labelWidth_, name->sizeHint().width()));
    labels_.append(name);
    if (name->width() > labelWidth_)
        for (QWidget* each : labels_) each->setFixedWidth(name->width());
    labelWidth_ = name->width();
    auto* text = new Label(value, font);
    text->setElideMode(Qt::ElideMiddle);
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    row->addWidget(name);
    row->addWidget(text, 1);
    static_cast<QVBoxLayout*>(layout())->addLayout(row);
}

void GraphRows::addHeadline(const QString& text) {
    layout()->addWidget(new Label(text, Font::Header));
}

void GraphRows::addGap() {
    static_cast<QVBoxLayout*>(layout())->addSpacing(10);
}

void GraphRows::addDivider() {
    auto* line = new HYThemeView(HYTheme::sharedTheme().wellColor);
    line->setFixedHeight(1);
    addGap();
    layout()->addWidget(line);
    addGap();
}

void GraphRows::addGroup(const QString& title, bool isExpanded, std::function<void(GraphRows&)> fill) {
    auto* header = new NMDisclosureButton(title);
    header->setObjectName(title);
    header->setFont(themeFont(Font::Header));
    header->setForegroundRole(QPalette::WindowText);
    auto* place = new GraphRows;
    place->setContentsMargins(indent, 4, 0, 0);
    const auto show = [header, place, fill = std::move(fill)](bool isOpen) {
        setTone(header, isOpen ? Tone::Primary : Tone::Secondary);
        delete place->findChild<QWidget*>({}, Qt::FindDirectChildrenOnly);
        place->setVisible(isOpen);
        if (!isOpen) return;
        auto* body = new GraphRows;
        fill(*body);
        place->layout()->addWidget(body);
    };
    connect(header, &Button::clicked, place, [header, show] { show(header->state() == ControlState::On); });
    static_cast<QVBoxLayout*>(layout())->addWidget(header, 0, Qt::AlignLeft);
    layout()->addWidget(place);
    header->setState(isExpanded);
    show(isExpanded);
}

} // namespace vela
