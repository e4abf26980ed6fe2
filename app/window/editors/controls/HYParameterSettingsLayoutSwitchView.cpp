#include "app/window/editors/controls/HYParameterSettingsLayoutSwitchView.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "platform/ui/Button.h"
#include "platform/ui/Desktop.h"

#include <QVBoxLayout>

namespace vela {

HYParameterSettingsLayoutSwitchView::HYParameterSettingsLayoutSwitchView(QWidget* parent)
    : QWidget(parent), strip_(new HeaderStrip) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(strip_);
    helpButton_ = strip_->addButton("Help", {}, QStringLiteral("Help"));
    switchButton_ = strip_->addButton("SwitchLayout", {}, {});
    connect(helpButton_, &Button::clicked, this, &HYParameterSettingsLayoutSwitchView::showHelp);
    connect(switchButton_, &Button::clicked, this, &HYParameterSettingsLayoutSwitchView::switchLayout);
    setTitle({});
    setHelpURL({});
    setShowsSidePreview(false);
}

void HYParameterSettingsLayoutSwitchView::setTitle(const QString& title) {
    title_ = title.isEmpty() ? QStringLiteral("No title") : title;
    strip_->titleLabel()->setText(title_);
}

void HYParameterSettingsLayoutSwitchView::setHelpURL(const QUrl& url) {
    helpURL_ = url;
    helpButton_->setVisible(!url.isEmpty());
}

void HYParameterSettingsLayoutSwitchView::setShowsSidePreview(bool showsSidePreview) {
    switchButton_->setToolTip(showsSidePreview ? "Show top preview" : "Show side preview");
}

void HYParameterSettingsLayoutSwitchView::switchLayout() {
    if (didSwitchLayout) didSwitchLayout();
}

void HYParameterSettingsLayoutSwitchView::showHelp() {
    if (!helpURL_.isEmpty() && openURL(helpURL_))
        HYDiagnostics::shared().reportEventWithName("Help", {{"URL", helpURL_.toString()}});
}

} // namespace vela
