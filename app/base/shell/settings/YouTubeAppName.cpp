#include "app/base/shell/settings/YouTubeAppName.h"

#include "libs/networking/NMOnlineDefaults.h"
#include "platform/data/UserDefaults.h"

namespace vela {

QString resolveYouTubeAppName() {
    const UserDefaults& defaults = UserDefaults::standard();
    const auto text = [&](const char* key) { return defaults.value(key).toString(); };
    if (!text("HYYouTubeAppIdentifier").isEmpty() && !text("HYYouTubeClientSecret").isEmpty())
        return QStringLiteral("customAppIdentifier");
    QString name = text("HYYouTubeAppName");
    if (name.isEmpty()) name = NMOnlineDefaults::sharedOnlineDefaults().objectForKey("HYYouTubeAppName2020").toString();
    if (name.isEmpty()) name = QStringLiteral("velaCast2019b");
    return name == u"velaCast" || name == u"velaCast2019b" ? name : QStringLiteral("Unknown: %1").arg(name);
}

} // namespace vela
