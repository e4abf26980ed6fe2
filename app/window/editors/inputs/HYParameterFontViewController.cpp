#include "app/window/editors/inputs/HYParameterFontViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/fields/HYClickableTextField.h"
#include "app/base/uikit/controls/fields/HYColorWell.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/values/Transformers.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/window/editors/controls/FontPanel.h"
#include "app/window/editors/inputs/HYParameterNumberViewController.h"
#include "platform/ui/WindowController.h"

namespace vela {

constexpr int companionWidth = 48; // leaves the name its room

QString HYParameterFontViewController::companion(const QString& suffix) const {
    const QString other = key().chopped(HYProtocolSuffixTypeFontName.size()) + suffix;
    return renderer()->inputKeys().contains(other) ? other : QString();
}

QWidget* HYParameterFontViewController::loadView() {
    addAction("changeFontViaPanel:", [this](const ActionSender&) { changeFontViaPanel(); });
    FormRow* row = makeRow();
    row->add(makeNameButton());
    if (!companion(HYProtocolSuffixTypeOldFontSize).isEmpty()) { // a size that does not grow with the video
        QPalette colors = row->label()->palette();
        colors.setColor(QPalette::WindowText, themeFor(row).liveStateLiveShutdownColor);
        row->label()->setPalette(colors);
    }
    addSizeField(*row);
    addColorWell(*row);
    return row;
}

// Shows the name in its own font.
QWidget* HYParameterFontViewController::makeNameButton() {
    auto* button = new Button;
    button->setAction("changeFontViaPanel:", this);
    button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    tokens_.push_back(renderer()->observe(this, keyPathFor(key()), Initial | New, [button](const Change& change) {
        const QString name = change.newValue.toString();
        button->setTitle(name.isEmpty() ? QStringLiteral("Font…") : name);
        button->setToolTip(name);
        button->setFont(FontPanel::fontNamed(name, themeFont(Font::Text)));
    }));
    return button;
}

void HYParameterFontViewController::addSizeField(FormRow& row) {
    const QString plain = companion(HYProtocolSuffixTypeOldFontSize),
                  relative = companion(HYProtocolSuffixTypeFontSize);
    const auto show = input().document.lock();
    if (plain.isEmpty() && (relative.isEmpty() || !show)) return;
    auto* field = makeNumberField("0.##", {});
    field->setToolTip(QStringLiteral("Size"));
    row.add(field);
    field->setFixedWidth(companionWidth);
    if (!plain.isEmpty()) return bindField(field, {.continuous = false}, plain);
    bindField(field,
              {.transformer = HYOffsetAndScalingValueTransformer::transformerForSize(show->videoSize(), true),
               .continuous = false},
              relative);
}

void HYParameterFontViewController::addColorWell(FormRow& row) {
    const QString port = companion(HYProtocolSuffixTypeFontColor);
    if (port.isEmpty()) return;
    auto* well = new HYColorWell;
    well->setFixedWidth(companionWidth);
    row.add(well);
    bind(well, "value", {}, port);
    if (const auto tell = input().didChangeParameter)
        QObject::connect(well, &HYColorWell::colorPicked, [tell, port] { tell(port); });
}

void HYParameterFontViewController::changeFontViaPanel() {
    if (!renderer()) return;
    panel_ = new FontPanel(view(), renderer()->valueForInputKey(key()).toString());
    QObject::connect(panel_, &FontPanel::fontPicked, [weak = weakOf(this)](const QString& name) {
        const auto self = weak.lock();
        if (const auto edited = self ? self->renderer() : nullptr) edited->setInput({.value = name}, self->key());
    });
    // Below its button, so that the preview above shows each choice.
    const QRect below(view()->mapToGlobal(view()->rect().bottomLeft()), panel_->size());
    panel_->setGeometry(frameWithin(below, view()->screen()->availableGeometry()));
    panel_->show();
    panel_->activateWindow();
}

void HYParameterFontViewController::closePanel() {
    if (panel_) panel_->close();
}

void HYParameterFontViewController::detach() {
    closePanel();
    HYParameterViewController::detach();
}

} // namespace vela
