#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/views/Fading.h"
#include "app/base/uikit/controls/views/NMDisclosureView.h"
#include "platform/threads/MainThread.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vela {

namespace {

// A line of text that can be pressed, and shortens where there is no room.
class SummaryButton : public Button {
public:
    using Button::Button;

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setFont(themeFont(Font::Note));
        painter.setPen(textColor(isHighlighted() ? Tone::Secondary : Tone::Primary));
        painter.drawText(rect(), Qt::AlignVCenter, painter.fontMetrics().elidedText(title(), Qt::ElideRight, width()));
        drawFocusRing(painter, 3);
    }
};

} // namespace

void HYExpandableViewController::tellSize(const QSize& size, bool animated) {
    if (auto delegate = sizeChangedDelegate.lock()) delegate->viewControllerDidChangeSize(*this, size, animated);
}

void HYHeightCollapsibleViewController::setExpanded(bool expanded) {
    QWidget* view = this->view();
    const QSize before = view->size();
    if (expanded && isCollapsed_) {
        view->setMinimumHeight(leastHeight_);
        view->setMaximumHeight(mostHeight_);
    } else if (!expanded && !isCollapsed_) {
        leastHeight_ = view->minimumHeight();
        mostHeight_ = view->maximumHeight();
        view->setFixedHeight(0);
    }
    isCollapsed_ = !expanded;
    tellSize(before, true);
}

HYSettingsWithAdvancedSectionViewController::HYSettingsWithAdvancedSectionViewController() {
    addAction("discloseAdvancedSettings:", [this](const ActionSender&) { discloseAdvancedSettings(); });
}

QWidget* HYSettingsWithAdvancedSectionViewController::makeAdvancedSection(QWidget* advancedSettings,
                                                                          QWidget* helpButton) {
    auto* triangle = new NMDisclosureButton;
    triangle->setIsToggle(false);
    triangle->setAction("discloseAdvancedSettings:");
    auto* summary = new SummaryButton(QString(), "discloseAdvancedSettings:");
    advancedSettingsDisclosureButton = triangle;
    advancedSettingsSummaryButton = summary;
    advancedSettingsView = advancedSettings;

    auto* section = new QWidget;
    auto* column = new QVBoxLayout(section);
    column->setContentsMargins(0, 0, 0, 0);
    auto* line = new QHBoxLayout;
    line->setSpacing(2);
    line->addWidget(triangle);
    summary->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed); // a long one widens no column
    line->addWidget(summary, 1);
    if (helpButton) line->addWidget(helpButton);
    column->addLayout(line);
    column->addWidget(advancedSettings);
    return section;
}

void HYSettingsWithAdvancedSectionViewController::viewDidLoad() {
    HYHeightCollapsibleViewController::viewDidLoad();
    isAdvancedVisible_ = false;
    updateViewDimensions();
    updateAdvancedSettingsSummaryTitle();
    tellSize(view()->size(), false);
}

void HYSettingsWithAdvancedSectionViewController::discloseAdvancedSettings() {
    isAdvancedVisible_ = !isAdvancedVisible_;
    updateViewDimensions();
    tellSize(view()->size(), true);
}

void HYSettingsWithAdvancedSectionViewController::updateViewDimensions() {
    if (advancedSettingsDisclosureButton) advancedSettingsDisclosureButton->setState(isAdvancedVisible_);
    if (!advancedSettingsView) return;
    advancedSettingsView->setVisible(isAdvancedVisible_);
    if (isAdvancedVisible_) fadeIn(advancedSettingsView, 250);
}

QString HYSettingsWithAdvancedSectionViewController::advancedSettingsSummary() const {
    return QStringLiteral("Advanced Settings");
}

void HYSettingsWithAdvancedSectionViewController::updateAdvancedSettingsSummaryTitle() {
    dispatch_async_to_main_if_needed([weak = weakOf(this)] {
        auto self = weak.lock();
        if (self && self->advancedSettingsSummaryButton)
            self->advancedSettingsSummaryButton->setTitle(self->advancedSettingsSummary());
    });
}

} // namespace vela
