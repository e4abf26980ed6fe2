#pragma once

#include "libs/social/testplatforms/LocalPlatform.h"

namespace vela::testing {

// A user's pages, groups and live videos, with their comments and reactions. Lists of pages come one at a time. Ids
// that it does not know count as posts.
class LocalFacebook : public LocalPlatform {
public:
    struct Page {
        QString id, name;
        int likes = 0;
        QString accessToken; // given when it is added; needed to go live on it
    };
    struct LiveVideo {
        QString id, ownerID, title, description;
        QString status = "LIVE";
        int viewers = 0, secondsLeft = 14400;
        int ends = 0; // how often it was asked to end it
    };
    using LocalPlatform::LocalPlatform;

    // Answers it with its token. These two replace what has the id.
    Page setPage(Page page);
    void setLiveVideo(const LiveVideo& video);
    void addGroup(const QString& id, const QString& name, bool hasAppInstalled = true);
    // The live videos. Those that were created through the API are called "9001", "9002" …; the key is `keyOf(id)`.
    QList<LiveVideo> liveVideos() const;

    // To those who follow the object now, and to those who come back after they lost the connection.
    void postComment(const QString& objectID, const QString& author, const QString& text);
    void setReactions(const QString& objectID, const QMap<QString, int>& counts);
    // The open event streams of the object: 2 for each feed, after its first second.
    int followers(const QString& objectID) const;
    void dropFollowers();

private:
    void addPaths() override;
    void addStreamingPaths();
    Reply refusalOfToken() const override { return refusal(190, "Invalid OAuth access token."); }
    static Reply refusal(int code, const QString& message);
    Map objectNamed(const QString& id) const;
    Map videosOf(const QString& ownerID) const;
    Map pagesFrom(int first, const QString& token) const;
    Reply answerBatch(const Request& request) const;
    Reply createLiveVideo(const Request& request);
    Reply follow(const Request& request);
    void push(const QString& path, const QVariant& data);

    QMap<QString, Page> pages_;
    QMap<QString, LiveVideo> videos_;
    List groups_;
    QStringList groupsWithApp_;
    QMap<QString, QMap<QString, int>> reactions_;
    QMap<QString, QByteArrayList> events_;          // by the stream's path
    QMap<LocalServer::Client*, QString> followers_; // with that
    int createdVideos_ = 0;
};

} // namespace vela::testing
