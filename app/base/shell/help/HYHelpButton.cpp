#include "app/base/shell/help/HYHelpButton.h"

#include "app/base/shell/help/HYHelpManager.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Images.h"

namespace vela {

HYHelpButton::HYHelpButton() : Button(imageNamed("Help")) {
    setBordered(false);
    setToolTip(QStringLiteral("Open the online help"));
    setAccessibleName(QStringLiteral("Help"));
    connect(this, &QAbstractButton::clicked, this, &HYHelpButton::buttonPressed);
}

HYHelpButton* HYHelpButton::createConfiguredHelpButton(const QSize& size) {
    auto* button = new HYHelpButton;
    button->setFixedSize(size);
    return button;
}

HYHelpButton* HYHelpButton::createWithHelpURL(const QUrl& url, const QSize& size) {
    auto* button = createConfiguredHelpButton(size);
    button->helpURL = url;
    return button;
}

HYHelpButton* HYHelpButton::createWithHelpTopic(const QString& topic, const QSize& size) {
    auto* button = createConfiguredHelpButton(size);
    button->helpTopic = topic;
    return button;
}

void HYHelpButton::buttonPressed() {
    if (!helpURL.isEmpty())
        openURL(helpURL);
    else if (!helpTopic.isEmpty())
        HYHelpManager::sharedManager().openOnlineHelpForTopic(helpTopic);
}

} // namespace vela
