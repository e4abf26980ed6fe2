#include "platform/ui/Alert.h"

#include "platform/threads/Log.h"
#include "platform/ui/AlertForEscape.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"
#include "platform/ui/Labels.h"
#include "platform/ui/LaterAnswers.h"
#include "platform/ui/pictures/PictureWindow.h"
#include "platform/ui/windows/OperatorsWindow.h"
#include "platform/ui/windows/Stacking.h"

#include <QApplication>
#include <QCheckBox>
#include <QDialog>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QStyle>
#include <QWindow>

namespace vela {

namespace {

constexpr char closesByEscape[] = "velaClosesByEscape";

Alert::Answerer& answerer() {
    static Alert::Answerer answerer;
    return answerer;
}

QIcon styleIcon(Alert::Style style) {
    const auto which = style == Alert::Critical        ? QStyle::SP_MessageBoxCritical
                       : style == Alert::Informational ? QStyle::SP_MessageBoxInformation
                                                       : QStyle::SP_MessageBoxWarning;
    return QApplication::style()->standardIcon(which);
}

// What is too long for the screen scrolls.
QWidget* scrollingWhenLong(QLabel* label, int leastWidth) {
    const int width = std::max(leastWidth, label->sizeHint().width());
    const int most = label->screen()->availableSize().height() / 2;
    if (label->heightForWidth(width) <= most) {
        label->setMinimumWidth(width);
        return label;
    }
    auto* scroll = new QScrollArea;
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setWidgetResizable(true);
    scroll->setMinimumWidth(width);
    scroll->setWidget(label);
    scroll->setFixedHeight(most);
    return scroll;
}

} // namespace

// The window of an alert: icon at the left, texts, accessory and buttons beside it.
class Alert::Dialog : public QDialog {
public:
    Dialog(const Alert& alert, QWidget* parent)
        : QDialog(parent), response(FirstButton + alert.harmlessIndex()), cancel_(alert.cancelIndex()) {
        const QWidget* below = parent ? mainWindowOf(parent) : nullptr; // it may lie over that of another show, too
        setWindowTitle(below ? below->windowTitle() : QApplication::applicationDisplayName());
        if (below) connect(below, &QWidget::windowTitleChanged, this, &QWidget::setWindowTitle);
        setObjectName("alert");
        setProperty(closesByEscape, cancel_ >= 0);
        auto* icon = new QLabel;
        icon->setPixmap((alert.icon.isNull() ? styleIcon(alert.style) : alert.icon).pixmap(48, 48));
        auto* message = new QLabel(breakable(alert.messageText));
        message->setObjectName("alertMessage");
        QFont bold = message->font();
        bold.setBold(true);
        message->setFont(bold);
        auto* texts = new QVBoxLayout;
        texts->setSpacing(8);
        constexpr int textWidth = 360;
        for (QLabel* label : {message, new QLabel(breakable(alert.informativeText))}) {
            label->setWordWrap(true);
            label->setTextFormat(Qt::PlainText);
            label->setVisible(!label->text().isEmpty());
            texts->addWidget(scrollingWhenLong(label, textWidth));
        }
        if (alert.accessoryView) texts->addWidget(alert.accessoryView);
        if (alert.showsSuppressionButton) {
            suppression = new QCheckBox(alert.suppressionTitle.isEmpty() ? tr("Do not show this message again")
                                                                         : alert.suppressionTitle);
            suppression->setChecked(alert.isSuppressed);
            texts->addWidget(suppression);
        }
        texts->addStretch();
        texts->addSpacing(8);
        texts->addLayout(makeButtons(alert));

        auto* layout = new QHBoxLayout(this);
        layout->setContentsMargins(20, 20, 20, 16);
        layout->setSpacing(16);
        layout->addWidget(icon, 0, Qt::AlignTop);
        layout->addLayout(texts, 1);
        const int width = layout->totalSizeHint().width(); // else tall ones would be cut to a part of the screen
        setFixedSize(width, layout->totalHeightForWidth(width));
        if (QWidget* first = alert.accessoryView ? alert.accessoryView.data() : defaultButton_) first->setFocus();
    }

    // For one that holds up no window. It leaves those that are open in sight.
    void placeBesideOthers() {
        parentWidget() ? adjustPosition(parentWidget()) : placeNewWindow(this);
        constexpr QPoint step(32, 48); // shows the title and the first line of the other
        for (const QWidget* other : QApplication::topLevelWidgets())
            if (other != this && other->isVisible() && dynamic_cast<const Dialog*>(other) &&
                frameGeometry().intersects(other->frameGeometry()))
                move(frameWithin({other->pos() + step, size()}, screen()->availableGeometry()).topLeft());
    }

    int response; // that which changes nothing, until a button is pressed: the application may quit meanwhile
    bool isUnanswered = true;
    QCheckBox* suppression = nullptr;

    void choose(int button) {
        response = FirstButton + button;
        isUnanswered = false;
        accept();
    }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() != Qt::Key_Escape) return QDialog::keyPressEvent(event);
        if (cancel_ >= 0) choose(cancel_);
    }
    void reject() override { // the window's own close button
        if (cancel_ >= 0)
            choose(cancel_);
        else
            QDialog::reject();
    }

private:
    // The first button stands rightmost.
    QLayout* makeButtons(const Alert& alert) {
        auto* row = new QHBoxLayout;
        if (alert.help) {
            auto* help = new Button(imageNamed("Help"));
            help->setBordered(false);
            help->setToolTip(tr("Open the online help"));
            connect(help, &Button::clicked, this, alert.help);
            row->addWidget(help);
        }
        row->addStretch();
        const QStringList titles = alert.buttons.isEmpty() ? QStringList(tr("OK")) : alert.buttons;
        const bool hasDefault = alert.defaultIndex() >= 0 && alert.defaultIndex() < titles.size();
        for (int i = titles.size() - 1; i >= 0; --i) {
            auto* button = new QPushButton(QString(titles[i]).replace(u'&', "&&"));
            button->setAutoDefault(hasDefault); // Return presses the one that the user went to with Tab
            button->setDefault(i == alert.defaultIndex());
            if (button->isDefault()) defaultButton_ = button;
            connect(button, &QPushButton::clicked, this, [this, i] { choose(i); });
            row->addWidget(button);
        }
        return row;
    }

    const int cancel_;
    QWidget* defaultButton_ = nullptr;
};

Alert Alert::forError(const Error& error) {
    Alert alert(error.localizedDescription(), error.localizedRecoverySuggestion());
    if (alert.informativeText.isEmpty() && !error.userInfo().value(ErrorDescriptionKey).toString().isEmpty())
        alert.informativeText = error.localizedFailureReason();
    const QStringList options = error.localizedRecoveryOptions();
    if (!options.isEmpty()) alert.buttons = options;
    return alert;
}

void Alert::setDefaultButtonIndex(int defaultIndex, int cancelIndex) {
    defaultButton = defaultIndex;
    cancelButton = cancelIndex == defaultIndex ? -1 : cancelIndex;
}

int Alert::defaultIndex() const {
    return defaultButton.value_or(0);
}

int Alert::cancelIndex() const {
    if (cancelButton) return *cancelButton < buttons.size() ? *cancelButton : -1;
    if (buttons.size() <= 1) return 0;
    return int(buttons.indexOf(QStringLiteral("Cancel")));
}

int Alert::harmlessIndex() const {
    if (cancelIndex() >= 0) return cancelIndex();
    const int last = std::max(0, int(buttons.size()) - 1);
    // Who leaves Escape without a button offers the harmless one to Return.
    return cancelButton && defaultIndex() >= 0 ? std::min(defaultIndex(), last) : last;
}

std::optional<int> Alert::answered() {
    std::optional<int> response = answerer() ? answerer()(*this) : std::nullopt;
    if (response || hasDisplay()) return response;
    const int index = harmlessIndex();
    velaLog(LogGeneral, 1,
            QStringLiteral("Without a display, \"%1\" was answered \"%2\". %3")
                .arg(messageText, buttons.value(index, QStringLiteral("OK")), informativeText));
    return FirstButton + index;
}

void Alert::show(std::function<void(int)> answered) {
    beginSheet(windowInUse(), [answered = std::move(answered)](int response, bool) {
        if (answered) answered(response);
    });
}

int Alert::runModal() {
    if (auto response = answered()) {
        delete accessoryView; // as with its window
        return *response;
    }
    const QPointer<Dialog> dialog = new Dialog(*this, windowInUse());
    dialog->setWindowModality(Qt::WindowModal);
    if (!dialog->parentWidget()) keepInFront(dialog, false);
    const int unchanged = dialog->response;
    dialog->exec();
    isUnanswered = !dialog || dialog->isUnanswered;
    if (!dialog) return unchanged; // its window has gone meanwhile, and took it along
    if (dialog->suppression) isSuppressed = dialog->suppression->isChecked();
    const int response = dialog->response;
    delete dialog;
    return response;
}

QWidget* Alert::beginSheet(QWidget* window, std::function<void(int, bool)> handler) {
    const std::optional<int> answer = answered();
    auto* dialog = new Dialog(*this, window);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    whenOver(dialog, [dialog, handler = std::move(handler), unchanged = dialog->response](bool isFinished) {
        if (!isFinished) return handler(unchanged, false);
        handler(dialog->response, dialog->suppression && dialog->suppression->isChecked());
    });
    if (answer) {
        answerLater(dialog, [=] { dialog->choose(*answer - FirstButton); });
        return dialog;
    }
    if (window && holdsUp) {
        openSheet(dialog);
        return dialog;
    }
    window ? dialog->setAttribute(Qt::WA_ShowWithoutActivating) : keepInFront(dialog);
    dialog->placeBesideOthers();
    dialog->show();
    dialog->raise(); // window managers put what comes without the keyboard behind the window that has it
    return dialog;
}

void Alert::withdraw(const QPointer<QWidget>& shown) {
    if (!shown) return;
    shown->disconnect();
    shown->hide();
    shown->deleteLater();
}

// Desktops hide a window with the one that it belongs to.
static bool isMinimized(const QWindow* window) {
    return window && (window->windowStates() & Qt::WindowMinimized || isMinimized(window->transientParent()));
}

QWidget* alertForEscape() {
    const auto windows = QGuiApplication::topLevelWindows();
    for (auto each = windows.rbegin(); each != windows.rend(); ++each) {
        QWidget* window = (*each)->isVisible() && !isMinimized(*each) ? QWidget::find((*each)->winId()) : nullptr;
        const bool isMeant = window && !window->isModal() && window->property(closesByEscape).toBool();
        // One below a picture can't be seen, and who has only that screen must get out.
        if (isMeant && !PictureWindow::isCovered(screenOf(window))) return window;
    }
    return nullptr;
}

Alert::Answerer Alert::setAnswerer(Answerer newAnswerer) {
    return std::exchange(answerer(), std::move(newAnswerer));
}

namespace {
std::optional<bool>& displayOverride() {
    static std::optional<bool> value;
    return value;
}
} // namespace

bool hasDisplay() {
    const QString platform = QGuiApplication::platformName();
    return displayOverride().value_or(platform != "offscreen" && platform != "minimal");
}

void setHasDisplay(bool has) {
    displayOverride() = has;
}

} // namespace vela
