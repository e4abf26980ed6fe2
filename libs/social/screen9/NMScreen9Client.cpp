#include "libs/social/screen9/NMScreen9Client.h"

#include "libs/social/SharedClient.h"

#include <QRegularExpression>

namespace vela {

namespace {

SharedClient<NMScreen9Client> sharedClient;

// The id stands somewhere in the path, but "1" is not the channel of "/channels/12".
bool isEventOf(const NMScreen9Event& event, const NMScreen9LiveChannel& channel) {
    return event.channelPath.contains(
        QRegularExpression("(?<![[:alnum:]])" + QRegularExpression::escape(channel.id) + "(?![[:alnum:]])"));
}

NMScreen9Client::Channels withTheirEvents(NMScreen9Client::Channels channels, const NMScreen9Client::Events& events) {
    for (const auto& channel : std::as_const(channels))
        for (const NMScreen9Event& event : events)
            if (isEventOf(event, *channel)) channel->events.append(event);
    channels.removeIf([](const auto& channel) { return channel->events.isEmpty(); });
    return channels;
}

} // namespace

NMScreen9Client NMScreen9Client::shared() {
    return sharedClient.get();
}

void NMScreen9Client::configure(const ApiUrlSource& apiUrl) {
    sharedClient.configure("NMScreen9Client", apiUrl);
}

void NMScreen9Client::fetchItems(const QString& path, const HttpHeaders& authHeader,
                                 SocialCompletion<QList<QVariantMap>> done) const {
    getJSON(path, std::nullopt, authHeader, [done](const std::optional<QVariant>& json, const Error&) {
        const auto items = objectsOf(memberAt(json.value_or(QVariant()), {"items"}));
        done(items, items ? Error() : socialError(NMSocialNetworkingJSONError::noDictionaryProvided));
    });
}

void NMScreen9Client::fetchEventList(const QString& path, const HttpHeaders& authHeader,
                                     SocialCompletion<Events> done) const {
    fetchItems(path, authHeader, [done](const auto& items, const Error& error) {
        if (!items) return done(std::nullopt, error);
        Events events;
        for (const QVariantMap& item : *items)
            if (const auto event = NMScreen9Event::parse(item)) events.append(*event);
        done(events, {});
    });
}

void NMScreen9Client::fetchLiveChannelList(const QString& path, const QString& accountId, const HttpHeaders& authHeader,
                                           SocialCompletion<Channels> done) const {
    fetchItems(path, authHeader, [=, client = *this](const auto& items, const Error& error) {
        if (!items) return done(std::nullopt, error);
        Channels channels;
        for (const QVariantMap& item : *items)
            if (const auto channel = NMScreen9LiveChannel::parse(item)) channels.append(channel);
        if (channels.isEmpty()) return done(channels, {});
        client.fetchEventList(percentEncoded(accountId) + "/live/events", authHeader,
                              [=](const std::optional<Events>& events, const Error& error) {
                                  events ? done(withTheirEvents(channels, *events), {}) : done(std::nullopt, error);
                              });
    });
}

} // namespace vela
