#include "editors/inputs/HYParameterFontViewController.h"

#include "controls/HYTheme.h"
#include "controls/fields/HYClickableTextField.h"
#include "controls/kit/Fonts.h"
#include "controls/kit/Form.h"
#include "controls/values/Transformers.h"
#include "editors/controls/FontPanel.h"
#include "editors/controls/HYColorWell.h"
#include "editors/inputs/HYParameterNumberViewController.h"
#include "rendering/compositions/HYProtocolRenderer.h"
#include "rendering/compositions/PortProtocol.h"
#include "show/Show.h"

#include <QVBoxLayout>

namespace vela {

QString HYParameterFontViewController::companion(const QString& suffix) const {
    const QString other = key().chopped(HYProtocolSuffixTypeFontName.size()) + suffix;
    return renderer()->inputKeys().contains(other) ? other : QString();
}

QWidget* HYParameterFontViewController::loadView() {
    auto* button = new Button(QStringLiteral("Font…"));
    button->setAction("changeFontViaPanel:", this);
    addAction("changeFontViaPanel:", [this](const ActionSender&) { changeFontViaPanel(); });
    FormRow* first = makeRow();
    first->add(makeNameField()).add(button);
    if (!companion(HYProtocolSuffixTypeOldFontSize).isEmpty()) { // a size that does not grow with the video
        QPalette colors = first->label()->palette();
        colors.setColor(QPalette::WindowText, themeFor(first).liveStateLiveShutdownColor);
        first->label()->setPalette(colors);
    }

    FormRow* second = makeRow({});
    addSizeField(*second);
    addColorWell(*second);

    auto* both = new QWidget;
    auto* column = new QVBoxLayout(both);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(Form::rowSpacing);
    column->addWidget(first);
    column->addWidget(second);
    second->setHidden(!second->control());
    return both;
}

// Shows the name in its own font and colour, unless that is too dark to be read here.
QWidget* HYParameterFontViewController::makeNameField() {
    auto* name = new Label;
    name->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    bind(name, "value");
    tokens_.push_back(renderer()->observe(this, keyPathFor(key()), Initial | New, [name](const Change& change) {
        name->setFont(FontPanel::fontNamed(change.newValue.toString(), themeFont(Font::Text)));
    }));
    if (const QString port = companion(HYProtocolSuffixTypeFontColor); !port.isEmpty()) {
        const auto readable = [](const QVariant& value) {
            const QColor color = value.value<QColor>().rgb();
            return QVariant(qGray(color.rgb()) > 140 ? color : textColor(Tone::Primary));
        };
        bind(name, "textColor", {.transformer = ValueTransformer{readable, {}}}, port);
    }
    return name;
}

void HYParameterFontViewController::addSizeField(FormRow& row) {
    const QString plain = companion(HYProtocolSuffixTypeOldFontSize),
                  relative = companion(HYProtocolSuffixTypeFontSize);
    const auto show = input().document.lock();
    if (plain.isEmpty() && (relative.isEmpty() || !show)) return;
    auto* field = makeNumberField(row, "0.##", {});
    field->setToolTip(QStringLiteral("Size"));
    row.add(field);
    if (!plain.isEmpty()) return bindField(field, {}, plain);
    bindField(field, {.transformer = HYOffsetAndScalingValueTransformer::transformerForSize(show->videoSize(), true)},
              relative);
}

void HYParameterFontViewController::addColorWell(FormRow& row) {
    const QString port = companion(HYProtocolSuffixTypeFontColor);
    if (port.isEmpty()) return;
    auto* well = new HYColorWell;
    well->setFixedWidth(FormRow::numberWidth);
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
        if (const auto edited = self ? self->renderer() : nullptr) edited->setValue(name, self->key());
    });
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
