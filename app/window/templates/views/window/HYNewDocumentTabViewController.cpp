#include "app/window/templates/views/window/HYNewDocumentTabViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/window/templates/views/picker/HYDocumentTemplatePickerViewController.h"
#include "app/window/templates/views/recents/HYRecentDocumentViewController.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/SegmentedControl.h"

#include <QStackedWidget>
#include <QVBoxLayout>

namespace vela {

namespace {
const QString TabKey = QStringLiteral("HYNewDocumentTabViewControllerTabViewItemTypeKey");
constexpr int StripHeight = 32, SegmentWidth = 96;
} // namespace

QWidget* HYNewDocumentTabViewController::loadView() {
    const HYTheme& theme = HYTheme::sharedTheme();
    tabViewSegmentedControl_ = new SegmentedControl;
    tabView_ = new QStackedWidget;
    templateViewController_ = make<HYDocumentTemplatePickerViewController>();
    const std::pair<QString, Ref<ViewController>> tabs[] = {{"Template", templateViewController_},
                                                            {"Recents", make<HYRecentDocumentViewController>()}};
    for (const auto& [label, controller] : tabs) {
        tabViewSegmentedControl_->addSegment(label, {}, 0, SegmentWidth);
        addChild(controller);
        tabView_->addWidget(controller->view());
    }
    QObject::connect(tabViewSegmentedControl_, &SegmentedControl::pressed, tabView_,
                     [this](int index) { selectTab(index); });
    selectTab(UserDefaults::standard().value(TabKey).toInt() == 1 ? 1 : 0);
    forcedTemplateSelectionDidChangeObserver_ = NotificationCenter::shared().observe(
        this, ForcedTemplateSelectionDidChange, nullptr, [this](Notification&) { selectTab(0); });

    auto* strip = new HYThemeView(theme.windowFrameBackgroundColor);
    strip->setFixedHeight(StripHeight - 1);
    (new QVBoxLayout(strip))->addWidget(tabViewSegmentedControl_, 0, Qt::AlignCenter);
    strip->layout()->setContentsMargins(0, 0, 0, 0);
    auto* view = new HYThemeView(theme.wellColor); // shows as the line below the strip
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(1);
    column->addWidget(strip);
    column->addWidget(tabView_, 1);
    return view;
}

void HYNewDocumentTabViewController::selectTab(int index) {
    tabViewSegmentedControl_->selectExactlyThisSegment(index);
    tabView_->setCurrentIndex(index);
    UserDefaults::standard().setValue(TabKey, index);
}

} // namespace vela
