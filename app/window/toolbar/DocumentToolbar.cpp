#include "app/window/toolbar/DocumentToolbar.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/buttons/HYThemeShowStateButton.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/controls/windows/HYBadgedToolbarItem.h"
#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/window/toolbar/HYShowStatusViewController.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Images.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vela {

namespace {

// Has a face only while it is on, or under the pointer.
class ToolbarButton : public Button {
public:
    ToolbarButton(const QString& image, const QString& title, const QString& action) : Button(title, action) {
        setObjectName(action);
        setIcon(imageNamed(image));
        setIconSize({14, 14});
        setFixedHeight(28);
    }

protected:
    void paintEvent(QPaintEvent*) override {
        const HYTheme& theme = themeFor(this);
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        const bool isOn = state() == ControlState::On || isHighlighted();
        if (isOn || (underMouse() && isEnabled())) {
            painter.setPen(Qt::NoPen);
            painter.setBrush(isOn ? theme.sourceRepositoryCellColorSelected : theme.sourceRepositoryCellColor);
            painter.drawRoundedRect(rect(), 4, 4);
        }
        const QColor color = palette().color(QPalette::ButtonText);
        drawContent(painter, rect(), color, color);
        drawFocusRing(painter, 4);
    }
};

// Both sides of the toolbar are equally wide, so that what stands between them is in the middle.
QWidget* side(std::initializer_list<QWidget*> buttons, Qt::Alignment alignment) {
    auto* view = new QWidget;
    view->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    auto* row = new QHBoxLayout(view);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(4);
    for (QWidget* button : buttons) row->addWidget(button);
    row->insertStretch(alignment == Qt::AlignLeft ? -1 : 0, 1);
    return view;
}

} // namespace

DocumentToolbar::DocumentToolbar(const Ref<Show>& document)
    : showStatusViewController(make<HYShowStatusViewController>(document)), document_(document) {}

QWidget* DocumentToolbar::loadView() {
    newsItem_ = new HYBadgedToolbarItem(new ToolbarButton("Info", "News", "newsButtonClicked:"));
    auto* bar = new Toolbar;
    bar->setFixedHeight(48);
    auto* row = static_cast<QHBoxLayout*>(bar->layout());
    row->setContentsMargins(8, 0, 8, 3);
    row->setSpacing(8);
    row->addWidget(side({new ToolbarButton("List", "Sources", "toggleSourceRepository:"),
                         new ToolbarButton("Grid", "Multiview", "toggleMultiView:"),
                         new ToolbarButton("VideoPopUpIcon", "Multiview Panel", "toggleMultiViewWindow:")},
                        Qt::AlignLeft),
                   1);
    row->addWidget(makeShowButton());
    addChild(showStatusViewController);
    row->addWidget(showStatusViewController->view());
    // The news come by themselves, and move no other button from here.
    row->addWidget(side({newsItem_, new ToolbarButton("PlayoutIcon", "Devices", "showRemoteDeviceSetup:"),
                         new ToolbarButton("PreferencesRemoteIcon", "Remote Control", "showRemoteButtonClicked:"),
                         new ToolbarButton("Gear", "Show Settings", "showShowSettings:")},
                        Qt::AlignRight),
                   1);
    newsItem_->hide();
    return bar;
}

QWidget* DocumentToolbar::makeShowButton() {
    auto* button = new HYThemeShowStateButton("startShowButtonClicked:");
    button->setObjectName(button->action());
    button->setContextMenuDelegate(weakOf(this));
    auto* item = new ToolbarItem(button);
    button->setToolbarItem(item);
    if (const auto document = std::dynamic_pointer_cast<HYDocument>(document_.lock()))
        button->setShowController(document->commands());
    return item;
}

Button* DocumentToolbar::button(const QString& action) {
    return view()->findChild<Button*>(action);
}

void DocumentToolbar::showNewsButton(unsigned unreadCount) {
    view();
    if (unreadCount)
        newsItem_->setBadgeImage(createBadgeCounterImage(unreadCount, QColor::fromRgbF(0.86f, 0.315f, 0.316f)));
    newsItem_->setVisible(unreadCount > 0);
}

Menu* DocumentToolbar::buttonWithContextMenu(Button&, Menu* menu, QContextMenuEvent&) {
    const auto show = document_.lock();
    if (!show) return menu;
    for (const auto& [verb, action] : {std::pair("Start", "setLive"), {"Stop", "setOff"}, {"Toggle", "toggleLive"}}) {
        const QString url = httpUrlForEndpoint(apiEndpointForDocument(show->identifier()) + '/' + action);
        menu->addItem(QStringLiteral("Copy %1 Show API Endpoint").arg(verb))->setHandler([url](MenuItem&) {
            copyToClipboard(url);
        });
    }
    return menu;
}

void DocumentToolbar::cleanup() {
    showStatusViewController->cleanup();
    if (isViewLoaded()) view()->findChild<HYThemeShowStateButton*>()->setShowController(nullptr);
}

} // namespace vela
