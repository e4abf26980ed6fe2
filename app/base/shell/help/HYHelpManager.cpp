#include "app/base/shell/help/HYHelpManager.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/help/GuideWindow.h"
#include "app/base/shell/help/HelpTopics.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "libs/networking/OnlineDefaultsKeys.h"
#include "platform/threads/Log.h"
#include "platform/ui/Desktop.h"

#include <algorithm>

namespace vela {

namespace {

QString guidePageFor(const QString& topic) {
    const auto* end = helpTopics + helpTopicCount;
    const auto* known = std::find_if(helpTopics, end, [&](const HelpTopic& each) { return topic == each.key; });
    return known == end ? QString() : QString(known->guide);
}

} // namespace

HYHelpManager& HYHelpManager::sharedManager() {
    static HYHelpManager manager;
    return manager;
}

HYHelpManager::HYHelpManager() {
    for (int i = 0; i < helpTopicCount; ++i) topicSubURLs.insert(helpTopics[i].key, helpTopics[i].address);
}

QString HYHelpManager::urlStringForHelpTopic(const QString& topic) const {
    const QString address = topicSubURLs.value(topic);
    if (address.isEmpty()) logMessage(QStringLiteral("missing help topic url for %1, check topicSubURLs!").arg(topic));
    return processOnlineHelpURLString(address);
}

QUrl HYHelpManager::urlForHelpTopic(const QString& topic) const {
    return QUrl(urlStringForHelpTopic(topic));
}

QString HYHelpManager::processOnlineHelpURLString(const QString& text) {
    const std::pair<QString, QString> bases[] = {
        {"<NMConnectBaseURL>", NMConnectBaseURLKey},
        {"<NMOnlineHelpBaseURL>", "OnlineHelpBaseURLv5"},
        {"<NMOnlineHelpBaseURLV6>", "OnlineHelpBaseURLv6"},
    };
    QString result = text;
    for (const auto& [placeholder, key] : bases) {
        if (!result.contains(placeholder)) continue;
        const QString base = NMOnlineDefaults::sharedOnlineDefaults().objectForKey(key).toString();
        if (base.isEmpty()) return {};
        result.replace(placeholder, base);
    }
    return result;
}

void HYHelpManager::openPage(const QUrl& page, const QString& guidePage) {
    if (page.isEmpty()) return GuideWindow::shared().showGuide(guidePage);
    if (openURL(page)) HYDiagnostics::shared().reportEventWithName("Help", {{"URL", page.toString()}});
}

bool HYHelpManager::hasHelpForTopic(const QString& topic) const {
    return !guidePageFor(topic).isEmpty() || !processOnlineHelpURLString(topicSubURLs.value(topic)).isEmpty();
}

void HYHelpManager::openOnlineHelpForTopic(const QString& topic) const {
    const QString page = guidePageFor(topic);
    openPage(urlForHelpTopic(topic), page.isEmpty() ? QStringLiteral("docs/guide.md") : page);
}

void HYHelpManager::provideOnlineHelpFor(int provider) const {
    static const QHash<int, QString> topics{
        {1, "HYHTConnectAccountSettings"}, {2, "HYHTYouTubeSettings"},       {3, "HYHTTwitchSettings"},
        {4, "HYHTFacebookSettings"},       {5, "HYHTTwitterSettings"},       {6, "HYHTInstagramSettings"},
        {7, "HYHTPeriscopeSettings"},      {8, "HYHTBoxCastSettings"},       {10, "HYHTScreen9AccountSettings"},
        {11, "HYHTZoomAccountSettings"},   {13, "HYHTVimeoAccountSettings"},
    };
    if (topics.contains(provider)) openOnlineHelpForTopic(topics[provider]);
}

} // namespace vela
