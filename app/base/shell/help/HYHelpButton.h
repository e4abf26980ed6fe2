#pragma once

#include "platform/ui/Button.h"

#include <QUrl>

namespace vela {

// Opens a page of the online help.
class HYHelpButton : public Button {
public:
    static HYHelpButton* createWithHelpURL(const QUrl& url, const QSize& size = {20, 20});
    static HYHelpButton* createWithHelpTopic(const QString& topic, const QSize& size = {20, 20});
    static HYHelpButton* createConfiguredHelpButton(const QSize& size);

    // The address is opened when there are both.
    QUrl helpURL;
    QString helpTopic;

    void buttonPressed();

private:
    HYHelpButton();
};

} // namespace vela
