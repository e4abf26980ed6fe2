#include "app/window/editors/ParameterGroupView.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/layers/AttributeClipboard.h"
#include "app/core/layers/HYVideoLayer.h"
#include "platform/ui/Menu.h"

#include <QContextMenuEvent>
#include <QVBoxLayout>

namespace vela {

ParameterGroupView::ParameterGroupView(const QString& name, const QStringList& inputKeys,
                                       const Ref<HYVideoLayerSetting>& setting)
    : name_(name), inputKeys_(inputKeys), setting_(setting), strip_(new HeaderStrip(name)), body_(new FormGround) {
    auto* rows = new QVBoxLayout(body_);
    rows->setContentsMargins(Form::margin, Form::groupSpacing, Form::margin, Form::groupSpacing);
    rows->setSpacing(Form::rowSpacing);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(strip_);
    column->addWidget(body_);

    strip_->setClosed(false);
    connect(strip_, &HeaderStrip::clicked, this, [this] {
        setExpanded(!isExpanded_);
        Q_EMIT toggled();
    });
}

void ParameterGroupView::addRow(QWidget* row) {
    body_->layout()->addWidget(row);
}

void ParameterGroupView::setExpanded(bool isExpanded) {
    isExpanded_ = isExpanded;
    strip_->setClosed(!isExpanded);
    body_->setVisible(isExpanded);
}

Menu* ParameterGroupView::makeContextMenu() {
    auto* menu = new Menu({}, this);
    const auto add = [&](const char* title, bool isEnabled, std::function<void(HYVideoLayerSetting&)> action) {
        MenuItem* item = menu->addItem(QString(title).arg(name_));
        item->setEnabled(isEnabled);
        item->setHandler([weak = setting_, action](MenuItem&) {
            if (const auto setting = weak.lock(); setting && setting->layer()) action(*setting);
        });
    };
    const auto setting = setting_.lock();
    const auto layer = setting ? setting->layer() : nullptr;
    const bool canPaste = layer && canPasteAttributesFromPastboard(*setting);

    add("Copy %1 Attributes", bool(layer),
        [this](HYVideoLayerSetting& from) { copyAttributesToPasteboard(from, inputKeys_, name_); });
    menu->addSeparator();
    add("Paste %1 Attributes", canPaste,
        [this](HYVideoLayerSetting& to) { pasteAttributesFromPastboard(to, inputKeys_); });
    add("Paste %1 Attributes To All Layer Variants", canPaste && layer->settings().size() > 1,
        [this](HYVideoLayerSetting& one) {
            for (const auto& to : one.layer()->settings()) pasteAttributesFromPastboard(*to, inputKeys_);
        });
    return menu;
}

void ParameterGroupView::contextMenuEvent(QContextMenuEvent* event) {
    Menu* menu = makeContextMenu();
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->popup(event->globalPos());
}

} // namespace vela
