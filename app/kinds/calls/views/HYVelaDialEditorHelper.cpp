#include "app/kinds/calls/views/HYVelaDialEditorHelper.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/fields/HYColorWell.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/UnlockRow.h"
#include "app/core/show/Show.h"
#include "app/kinds/calls/CallPageSkin.h"
#include "app/kinds/calls/CallServiceLogin.h"
#include "platform/data/Files.h"
#include "platform/data/UserDefaults.h"
#include "platform/graphics/PictureFile.h"
#include "platform/threads/Queue.h"
#include "platform/ui/FilePanels.h"

#include <QPainter>
#include <QPlainTextEdit>

namespace vela {

namespace {

// The head of the page, roughly as guests see it.
class SkinPreview : public QWidget {
public:
    explicit SkinPreview(const Ref<CallPageSkin>& skin) : skin_(skin) { setFixedHeight(140); }

private:
    void paintEvent(QPaintEvent*) override {
        constexpr int inset = 20, headHeight = 48, gap = 14;
        QPainter painter(this);
        painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
        painter.setPen(QPen(palette().color(QPalette::Shadow)));
        painter.setBrush(skin_->valueForKey("backgroundColor").value<QColor>());
        painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), 5, 5);

        const QImage logo = strangersPicture(skin_->valueForKey("logo").toByteArray());
        const QSize logoSize =
            logo.size().scaled(logo.size().boundedTo({width() / 3, headHeight}), Qt::KeepAspectRatio);
        const int logoRoom = logo.isNull() ? 0 : logoSize.width() + gap;
        painter.setFont(themeFont(Font::Clock));
        QString title = skin_->valueForKey("title").toString();
        title = painter.fontMetrics().elidedText(title.isEmpty() ? "velaDial" : title, Qt::ElideRight,
                                                 width() - 2 * inset - logoRoom);
        const int left = (width() - logoRoom - painter.fontMetrics().horizontalAdvance(title)) / 2;
        painter.drawImage(QRect(QPoint(left, inset + (headHeight - logoSize.height()) / 2), logoSize), logo);
        painter.setPen(skin_->valueForKey("textColor").value<QColor>());
        painter.drawText(QRect(left + logoRoom, inset, width(), headHeight), Qt::AlignVCenter, title);
        painter.setFont(themeFont(Font::Name));
        painter.drawText(rect().adjusted(inset, inset + headHeight + gap, -inset, -gap),
                         Qt::AlignHCenter | Qt::TextWordWrap, skin_->valueForKey("welcomeText").toString());
    }

    const Ref<CallPageSkin> skin_;
};

class HYShowVelaDialSettingsViewController : public ViewController {
public:
    explicit HYShowVelaDialSettingsViewController(const Ref<CallPageSkin>& skin) : skin_(skin) {
        addAction("chooseLogo:", [this](const ActionSender&) { chooseLogo(); });
        addAction("removeLogo:", [this](const ActionSender&) { skin_->setLogo({}); });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Preferences);
        form.bindTo(skin_);
        auto* preview = new SkinPreview(skin_);
        form.wide(preview).follow("velaDialUIEditorPropertyList", [preview](const QVariant&) { preview->update(); });
        form.gap();
        form.text("Title:", "title", "velaDial");
        auto* welcome = new QPlainTextEdit;
        welcome->setFixedHeight(4 * welcome->fontMetrics().lineSpacing());
        welcome->setTabChangesFocus(true);
        QObject::connect(welcome, &QPlainTextEdit::textChanged, welcome, [skin = skin_, welcome] {
            if (skin->valueForKey("welcomeText").toString() != welcome->toPlainText())
                skin->setValueForKey("welcomeText", welcome->toPlainText());
        });
        form.row("Welcome text:", welcome).follow("welcomeText", [welcome](const QVariant& text) {
            if (text.toString() != welcome->toPlainText()) welcome->setPlainText(text.toString());
        });
        logoRow_ = &form.row("Logo:").addButton("Choose…", "chooseLogo:").addButton("Remove", "removeLogo:");
        logoRow_->follow("logo", [remove = logoRow_->control()](const QVariant& logo) {
            remove->setEnabled(!logo.toByteArray().isEmpty());
        });
        form.row("Background:", new HYColorWell, "backgroundColor");
        form.row("Text:", new HYColorWell, "textColor");
        form.line();
        form.bindTo(refOf(&UserDefaults::standard()));
        form.text("Call service:", CallServiceURLKey, "https://")
            .note("The address at which you and your guests reach velacast-calls. It holds for all shows.");
        form.bindTo(CallServiceLogin::shared());
        form.text("Password:", "password")
            .note("If the service wants one.")
            .control<QLineEdit>()
            ->setEchoMode(QLineEdit::Password);
        addUnlockRow(form, "The password can't be read or stored.", "obstacle");
        form.help(HYHelpButton::createWithHelpTopic("HYHTVelaDialUISettings"));
        return form.view();
    }

    void chooseLogo() {
        OpenPanel panel;
        panel.allowedTypes = {"png", "jpg", "jpeg", "svg", "webp"};
        panel.begin(view(), [weak = Weak<CallPageSkin>(skin_), row = QPointer(logoRow_)](const QStringList& chosen) {
            if (chosen.isEmpty()) return;
            Queue::global(Queue::Quality::UserInitiated).async([weak, row, path = chosen.first()] {
                const QImage logo = strangersPicture(readFile(path).valueOr({}));
                Queue::main().async([weak, row, logo] {
                    if (row) row->setError(logo.isNull() ? "The file is no picture that can be read." : "");
                    if (const auto skin = weak.lock(); skin && !logo.isNull()) skin->setLogo(logo);
                });
            });
        });
    }

    const Ref<CallPageSkin> skin_;
    FormRow* logoRow_ = nullptr;
};

} // namespace

Ref<ViewController> HYVelaDialEditorHelper::getView(const Ref<Show>& delegate) {
    return make<HYShowVelaDialSettingsViewController>(delegate->attachment<CallPageSkin>());
}

} // namespace vela
