#include "app/window/columns/MonitorViewController.h"

#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/core/show/Show.h"
#include "app/window/columns/MonitorView.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"

#include <QVBoxLayout>

namespace vela {

namespace {
const QString CollapsedKey = QStringLiteral("previewIsCollapsed");
}

QWidget* MonitorViewController::makeView(const QColor& background, int leastPictureWidth) {
    auto* view = new HYThemeView(background);
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(header_ = new HeaderStrip);
    column->addWidget(monitor_ = new MonitorView(leastPictureWidth), 1);
    header_->setClosed(false);
    QObject::connect(header_, &HeaderStrip::clicked, header_, [this] { setCollapsed(!isCollapsed()); });

    monitor_->setVideoSize(document()->videoSize());
    observations_.push_back(NotificationCenter::shared().observe(
        this, HYDocumentVideoSizeDidChangeNotification, document().get(), [this](Notification& notice) {
            monitor_->setVideoSize(notice.userInfo.value(HYDocumentVideoSizeKey).toSize());
        }));
    return view;
}

void MonitorViewController::cleanup() {
    observations_.clear();
    if (isViewLoaded()) monitor_->picture->updateRenderingEngine(nullptr);
}

MonitorView* MonitorViewController::monitor() {
    view();
    return monitor_;
}

HeaderStrip* MonitorViewController::header() {
    view();
    return header_;
}

bool MonitorViewController::isCollapsed() {
    return monitor()->isCollapsed();
}

void MonitorViewController::setCollapsed(bool collapsed, bool animated) {
    monitor()->setCollapsed(collapsed, animated);
    header_->setClosed(collapsed);
    didChangeCollapsed();
}

QVariantMap MonitorViewController::volatileStateDictionaryRepresentation() {
    return {{CollapsedKey, isCollapsed()}};
}

void MonitorViewController::restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state) {
    if (boolValue(state.value(CollapsedKey)) == true) setCollapsed(true, false);
}

} // namespace vela
