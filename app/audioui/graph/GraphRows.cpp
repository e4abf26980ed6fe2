#include "graph/GraphRows.h"

#include "controls/HYTheme.h"
#include "controls/kit/Fonts.h"
#include "controls/views/HYThemeView.h"
#include "controls/views/NMDisclosureView.h"

namespace vela {

namespace {
constexpr int labelWidth = 96, indent = 18;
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
    name->setFixedWidth(std::max(labelWidth, name->sizeHint().width()));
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
    auto* place = new GraphRows;
    place->setContentsMargins(indent, 4, 0, 0);
    const auto show = [place, fill = std::move(fill)](bool isOpen) {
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
