#include "app/window/editors/inputs/PlainEditors.h"

#include "app/base/uikit/controls/fields/HYClickableTextField.h"
#include "app/base/uikit/controls/fields/HYColorWell.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/panes/HYUserInfoViewController.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/window/editors/inputs/TextEditUndo.h"
#include "platform/composition/Port.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/windows/Stacking.h"

#include <QHBoxLayout>
#include <QMenu>
#include <QPlainTextEdit>

namespace vela {

QWidget* HYParameterStringViewController::loadView() {
    auto* field = new HYTextFieldWithContextMenu;
    if (masksText()) field->setEchoMode(QLineEdit::Password);
    addRemoteControlMenu(field);
    bindField(field);
    return &makeRow()->add(field);
}

// ---- Several lines

namespace {

class MultiLineView : public QPlainTextEdit {
public:
    std::function<void(QMenu&)> addToMenu;

    QSize sizeHint() const override { return {100, 4 * fontMetrics().lineSpacing() + 12}; }
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void contextMenuEvent(QContextMenuEvent* event) override {
        QMenu* menu = createStandardContextMenu();
        menu->setAttribute(Qt::WA_DeleteOnClose);
        addToMenu(*menu);
        menu->popup(event->globalPos());
    }
};

} // namespace

QWidget* HYParameterMultiLineViewController::loadView() {
    auto* text = new MultiLineView;
    text->setTabChangesFocus(true);
    text->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    text->setAccessibleName(label());
    text->addToMenu = [weak = weakOf(this)](QMenu& menu) {
        if (const auto self = weak.lock()) self->addRemoteControlItems(menu, self->label());
    };
    bindText(text);

    Button* expand = symbolButton("FullscreenIcon", {}, QStringLiteral("Edit in a window"));
    expand->setAction("showTextEditor:", this);
    addAction("showTextEditor:", [this](const ActionSender&) { showTextEditor(); });

    auto* both = new QWidget;
    auto* line = new QHBoxLayout(both);
    line->setContentsMargins(0, 0, 0, 0);
    line->setSpacing(4);
    line->addWidget(text);
    line->addWidget(expand, 0, Qt::AlignTop);
    return &makeRow()->add(both);
}

void HYParameterMultiLineViewController::bindText(QPlainTextEdit* text) {
    // Connected before the binding, which writes.
    QObject::connect(text, &QPlainTextEdit::textChanged, groupUndoOfTyping(text), &TextEditUndo::begin);
    bind(text, "value");
}

void HYParameterMultiLineViewController::showTextEditor() {
    if (!renderer()) return;
    static Weak<HYParameterMultiLineViewController> lastOpened;
    if (const auto other = std::exchange(lastOpened, weakOf(this)).lock()) other->closeTextEditor();
    const QString title = QStringLiteral("%1 - %2").arg(groupNameFromInputKey(key()), label());
    textEditor_ = make<HYMultilineTextEditorWindowController>(renderer(), keyPathFor(key()), title);
    textEditor_->window()->setParent(view()->window(), Qt::Window);
    keepAboveParent(textEditor_->window());
    bindText(textEditor_->textView);
    textEditor_->showWindow();
}

void HYParameterMultiLineViewController::closeTextEditor() {
    if (const auto open = std::exchange(textEditor_, nullptr)) open->close();
}

void HYParameterMultiLineViewController::detach() {
    closeTextEditor();
    HYParameterViewController::detach();
}

// ---- Choices and colours

QWidget* HYParameterIndexViewController::loadView() {
    auto* popUp = new PopUpButton;
    int tag = 0;
    for (const QString& title : portAttribute(PortAttributeMenuItemsKey).toStringList())
        title == u"-" ? popUp->addSeparatorItem() : popUp->addItem(title, {}, tag++);
    bind(popUp, "selectedTag", {.nullValue = -1}); // no value would find a separator
    return &makeRow()->add(popUp);
}

QWidget* HYParameterColorViewController::loadView() {
    auto* well = new HYColorWell;
    well->setFixedWidth(FormRow::numberWidth);
    bind(well, "value");
    return &makeRow()->add(well);
}

} // namespace vela
