#include "app/window/toolbar/HYShowStatusViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/base/uikit/controls/kit/TroubleRows.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/Show.h"
#include "app/window/monitors/HYThermalThrottlingImageView.h"
#include "app/window/previews/HYPerformanceMeter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"
#include "platform/ui/Popover.h"
#include "platform/ui/SpokenNotice.h"

#include <QHBoxLayout>
#include <QPainter>
#include <cmath>

namespace vela {

namespace {

class HYShowStatusView : public QWidget {
protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(themeFor(this).wellColor);
        painter.drawRoundedRect(rect(), 2, 2);
    }
};

class TroubleList : public ViewController {
public:
    explicit TroubleList(const Ref<ShowTroubles>& troubles) : troubles_(troubles) {}

protected:
    QWidget* loadView() override {
        auto* view = new QWidget; // stays closed with its popover, whatever the rows do
        view->setFixedWidth(380);
        auto* column = new QVBoxLayout(view);
        column->setContentsMargins(0, 0, 0, 0);
        auto* rows = new TroubleRows(view);
        column->addWidget(rows);
        token_ = troubles_->shown.observe(
            this, [rows](const NamedTroubles& all) { show(all, *rows); }, New | Initial);
        return view;
    }

private:
    static void show(const NamedTroubles& all, TroubleRows& rows) {
        QList<Trouble> named;
        for (const NamedTrouble& one : all) {
            named.append(one.trouble);
            named.last().text = one.text();
        }
        rows.setTroubles(named);
    }

    const Ref<ShowTroubles> troubles_;
    Token token_;
};

} // namespace

QWidget* HYShowStatusViewController::loadView() {
    constexpr int margin = 12;
    showNameView_ = new Label({}, Font::Name);
    showNameView_->setObjectName("showNameView");
    showTimerView_ = new FigureLabel({}, Font::Clock);
    showTimerView_->setObjectName("showTimerView");
    renderPerformanceMeter_ = new HYPerformanceMeter;
    renderPerformanceMeter_->setFixedSize(renderPerformanceMeter_->sizeHint());

    auto* view = new HYShowStatusView;
    view->setFixedSize(220, 32);
    spoken_ = new SpokenNotice(view);
    auto* row = new QHBoxLayout(view);
    row->setContentsMargins(margin, 0, margin, 0);
    row->setSpacing(0);
    thermometer_ = new HYThermalThrottlingImageView;
    troubleSign_ = new Button; // in the place of the thermometer, whose warnings it tells, too
    troubleSign_->setObjectName("trouble");
    troubleSign_->setBordered(false);
    QObject::connect(troubleSign_, &Button::clicked, troubleSign_, [this] {
        const auto show = document_.lock();
        if (!show) return;
        troubleList_ = make<Popover>(make<TroubleList>(show->attachment<ShowTroubles>()));
        troubleList_->show(troubleSign_, Popover::Edge::Bottom);
    });
    for (QWidget* sign : {thermometer_, static_cast<QWidget*>(troubleSign_)}) {
        sign->setFixedWidth(renderPerformanceMeter_->width()); // keeps the text in the middle
        row->addWidget(sign);
    }
    for (QLabel* label : {showNameView_, showTimerView_}) {
        label->setAlignment(Qt::AlignCenter);
        row->addWidget(label, 1);
    }
    auto* monitorButton = new Button(QString(), "showRenderPerformanceMonitor:");
    monitorButton->setBordered(false);
    monitorButton->setFixedSize(renderPerformanceMeter_->size());
    monitorButton->setToolTip("How much of its time the program needs to draw");
    renderPerformanceMeter_->setParent(monitorButton);
    row->addWidget(monitorButton);
    return view;
}

void HYShowStatusViewController::viewDidLoad() {
    const auto show = document_.lock();
    renderPerformanceMeter_->setDelegate(show->programRenderingEngine);
    const auto follow = [this](Object& object, const char* key, void (HYShowStatusViewController::*update)()) {
        observations_.push_back(object.observe(this, key, Initial, [this, update](const Change&) {
            dispatch_async_to_main_if_needed([self = refOf(this), update] { (*self.*update)(); });
        }));
    };
    follow(*show, "displayName", &HYShowStatusViewController::updateTitle);
    follow(*show->showController->showMetadata, "title", &HYShowStatusViewController::updateTitle);
    follow(*show->showController, "showState", &HYShowStatusViewController::showStateDidChange);
    if (const auto troubles = show->attachment<ShowTroubles>())
        follow(*troubles, "shown", &HYShowStatusViewController::updateTroubles);
}

void HYShowStatusViewController::cleanup() {
    observations_.clear();
    showTimer_.cancel();
    if (isViewLoaded()) renderPerformanceMeter_->setDelegate(nullptr);
}

void HYShowStatusViewController::updateTitle() {
    if (const auto show = document_.lock())
        showNameView_->setText(show->showController->showMetadata->displayShowTitle());
}

void HYShowStatusViewController::updateTroubles() {
    const auto show = document_.lock();
    if (!show) return;
    const NamedTroubles all = show->attachment<ShowTroubles>()->shown();
    QStringList news;
    for (const NamedTrouble& one : all.without(std::exchange(told_, all))) news.append(one.text());
    if (!news.isEmpty()) spoken_->tell(news.join(u'\n'));
    troubleSign_->setToolTip(all.toolTip());
    if (!all.isEmpty()) {
        const HYTheme& theme = HYTheme::sharedTheme();
        const bool isError = all.first().trouble.weight == Trouble::Weight::Error;
        troubleSign_->setIcon(
            imageNamed("Warning", {}, isError ? theme.liveStateLiveColor : theme.liveStateLiveStartUpColor));
    } else if (troubleList_) {
        troubleList_->close();
    }
    troubleSign_->setVisible(!all.isEmpty());
    thermometer_->setVisible(all.isEmpty());
}

void HYShowStatusViewController::showStateDidChange() {
    const auto show = document_.lock();
    if (!show) return;
    const HYLiveState state = show->showController->showState();
    const bool isRunning = state != HYLiveState::Off;
    (isRunning ? showNameView_ : showTimerView_)->hide();
    (isRunning ? showTimerView_ : showNameView_)->show();
    QPalette colors = showTimerView_->palette();
    colors.setColor(QPalette::WindowText, HYTheme::sharedTheme().colorForLiveState(int(state)));
    showTimerView_->setPalette(colors);
    showTimer_ = isRunning ? Timer(Queue::main(), Seconds(0.1), [this] { updateShowTimer(); }) : Timer();
    updateShowTimer();
}

void HYShowStatusViewController::updateShowTimer() {
    const auto show = document_.lock();
    const bool isRunning = show && show->showController->showState() != HYLiveState::Off;
    showTimerView_->setText(isRunning ? clockText(show->showController->showTimer()) : "00:00:00");
}

QString HYShowStatusViewController::clockText(double seconds) {
    seconds = seconds > 0 ? std::min(seconds, 1e9) : 0;
    const int whole = int(seconds);
    const char separator = seconds - whole >= 0.5 ? ':' : ' ';
    return QString::asprintf("%02d%c%02d%c%02d", whole / 3600, separator, whole / 60 % 60, separator, whole % 60);
}

} // namespace vela
