#include "app/base/shell/windows/NMProgressController.h"

#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Labels.h"
#include "platform/ui/windows/Stacking.h"

#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>

namespace vela {

namespace {
constexpr int steps = 1000; // of the bar, whose values are whole numbers
constexpr int width = 420, margin = 20;

// Keeps each text on one line, whatever the names in it: the window keeps its size while the texts change.
QString oneLine(const QLabel& label, const QString& text) {
    return label.fontMetrics().elidedText(text, Qt::ElideMiddle, width - 2 * margin);
}
} // namespace

NMProgressController& NMProgressController::sharedController() {
    static auto& controller = *new Ref<NMProgressController>(make<NMProgressController>());
    return *controller;
}

QWidget* NMProgressController::loadWindow() {
    auto* window = new QWidget;
    window->setWindowTitle("velaCast");
    titleTextField_ = new QLabel;
    QFont bold = titleTextField_->font();
    bold.setBold(true);
    titleTextField_->setFont(bold);
    progressBar_ = new QProgressBar;
    progressBar_->setRange(0, steps);
    progressBar_->setTextVisible(false);
    progressTextField_ = new QLabel;
    progressTextField_->setTextFormat(Qt::PlainText);
    auto* column = new QVBoxLayout(window);
    column->setContentsMargins(margin, 18, margin, 18);
    column->setSpacing(10);
    for (QWidget* part : std::initializer_list<QWidget*>{titleTextField_, progressBar_, progressTextField_})
        column->addWidget(part);
    titleTextField_->setTextFormat(Qt::PlainText);
    titleTextField_->setWordWrap(true);
    cancelButton_ = new QPushButton("Cancel");
    cancelButton_->setShortcut(Qt::Key_Escape);
    cancelButton_->hide();
    QObject::connect(cancelButton_, &QPushButton::clicked, window, [window] { window->close(); });
    column->addWidget(cancelButton_, 0, Qt::AlignRight);
    window->setFixedWidth(width);
    return window;
}

void NMProgressController::setup(const QString& title, const QString& text, double value, bool showsTitle) {
    window();
    titleTextField_->setText(breakable(title));
    titleTextField_->setVisible(showsTitle);
    progressTextField_->setText(oneLine(*progressTextField_, text));
    window()->adjustSize();
    setProgress(value);
}

void NMProgressController::beginProgressSheet(const QString& title, const QString& text, double initialValue,
                                              QWidget* forWindow) {
    const bool isSheet = forWindow && forWindow->isVisible();
    setup(title, text, initialValue, isSheet);
    if (!hasDisplay()) return;
    if (!isSheet) return showByItself();
    beginSheet(forWindow);
    showNow();
}

void NMProgressController::beginProgress(const QString& title, const QString& text, double initialValue) {
    setup(title, text, initialValue, true);
    if (hasDisplay()) showByItself();
}

void NMProgressController::showByItself() {
    if (!isVisible()) {
        keepInFront(window());
        const QuietOpening leavesKeyboard;
        showWindow();
    }
    showNow();
}

void NMProgressController::letCancel(std::function<void()> cancel) {
    window();
    cancel_ = std::move(cancel);
    cancelButton_->setVisible(cancel_ != nullptr);
    window()->adjustSize();
}

// Whoever closes it wants what it is about to end.
bool NMProgressController::windowShouldClose() {
    if (!isEnding_ && cancel_) Queue::main().async(std::exchange(cancel_, {}));
    return isEnding_;
}

// The main thread may be busy with what the progress is about, so nothing waits for the event loop.
void NMProgressController::showNow() {
    if (isVisible()) window()->repaint();
}

void NMProgressController::endProgress() {
    dispatch_async_to_main_if_needed([this] {
        if (!isWindowLoaded()) return;
        progressTextField_->clear();
        endSheet(SheetAccepted);
        isEnding_ = true;
        close();
        isEnding_ = false;
        letCancel({});
    });
}

void NMProgressController::incrementProgressByValue(double amount) {
    dispatch_async_to_main_if_needed(
        [this, amount] { setProgress(std::max(0.0, std::min(value_ + amount, maximumProgress()))); });
}

void NMProgressController::incrementProgressWithText(const QString& text) {
    incrementProgress();
    updateProgressText(text);
}

void NMProgressController::updateProgressText(const QString& text) {
    if (text.isNull()) return;
    dispatch_async_to_main_if_needed([this, text] {
        window();
        const QString line = oneLine(*progressTextField_, text);
        if (line == progressTextField_->text()) return;
        progressTextField_->setText(line);
        showNow();
    });
}

void NMProgressController::setProgress(double value) {
    dispatch_async_to_main_if_needed([this, value] {
        window();
        value_ = value;
        const int step = maximum_ > 0 ? int(std::clamp(value / maximum_, 0.0, 1.0) * steps) : 0;
        if (step == progressBar_->value()) return;
        progressBar_->setValue(step);
        showNow();
    });
}

void NMProgressController::setMaximumProgress(double maximum) {
    dispatch_async_to_main_if_needed([this, maximum] {
        maximum_ = maximum;
        setProgress(value_);
    });
}

} // namespace vela
