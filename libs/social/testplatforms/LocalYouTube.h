#pragma once

#include "libs/social/testplatforms/LocalPlatform.h"

namespace vela::testing {

// A channel's broadcasts with their streams, chats and viewers. Lists of broadcasts come in pages of two.
class LocalYouTube : public LocalPlatform {
public:
    struct Broadcast {
        QString id, title, description;
        QString status = "ready";
        QString boundStreamID; // its key is `keyOf(boundStreamID)`
        QString scheduledStartTime = "2030-01-01T18:00:00Z";
        bool isMadeForKids = false;
        int viewers = 0;
        int completions = 0;     // how often it was asked to complete it
        bool isStreamed = false; // whether a stream arrives
        bool hasAutoStop = false;
        QString privacy = "public";
    };
    using LocalPlatform::LocalPlatform;

    // Adds it, or replaces the one of its id.
    void setBroadcast(const Broadcast& broadcast);
    Broadcast broadcast(const QString& id) const;
    void removeBroadcast(const QString& id);
    // How many streams were created; they are called "stream1", "stream2" …
    int createdStreams() const;

    static QString chatOf(const QString& broadcastID) { return "chat-" + broadcastID; }
    void postChatMessage(const QString& broadcastID, const QString& author, const QString& text);
    // What a moderator does. A message's text is its ID, and an author's name that of the channel.
    void deleteChatMessage(const QString& broadcastID, const QString& text);
    void banFromChat(const QString& broadcastID, const QString& author);
    // What chat pages ask for; 0 at first.
    void setPollingInterval(int milliseconds);

private:
    void addPaths() override;
    void addStreamPaths();
    Reply refusalOfToken() const override { return refusal(401, "Invalid Credentials", "authError"); }
    static Reply refusal(int status, const QString& message, const QString& reason);
    Reply listBroadcasts(const Request& request) const;
    Reply listChat(const Request& request) const;
    Map streamResource(const QString& id) const;
    void addChatEvent(const QString& broadcastID, const QString& id, Map snippet, const Map& author);
    // Answers 404 without such a broadcast.
    Reply change(const QString& id, const std::function<void(Broadcast&)>& how);

    QMap<QString, Broadcast> broadcasts_;
    QMap<QString, List> chats_;
    int createdStreams_ = 0, pollingInterval_ = 0;
};

} // namespace vela::testing
