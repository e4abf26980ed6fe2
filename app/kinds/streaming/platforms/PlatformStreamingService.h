#pragma once

#include "app/kinds/streaming/services/HYStreamingService.h"
#include "libs/accounts/web/Refusal.h"
#include "platform/threads/Queue.h"

#include <QSet>
#include <optional>
#include <source_location>

namespace vela {

// What the services of all platforms share. Their work is done on the main thread. Preparations and ends take turns, so
// a stop during a start ends the broadcast that the start is about to create.
//
// Each start asks the platform for server and key: they are not undone, and the key is never saved.
class PlatformStreamingService : public HYStreamingService {
public:
    using Prepared = std::function<void(bool isPrepared)>;
    using Ended = std::function<void(const Error&)>;
    using Place = std::source_location;
    struct Kind {
        QString name, sortKey;
        QString word; // ends the identifier while there is no user name
    };

    PlatformStreamingService(Ref<NMAccount> account, Kind kind);
    void cleanup() override; // ends a broadcast that was prepared, and not streamed to

    QString name() const final { return kind_.name; }
    QString sortKey() const final { return kind_.sortKey; }
    QString identifier() const final;
    QList<Reach> reaches() const final { return reachesOfAccount(); }
    // Of what the user has chosen to stream to, also while the platform doesn't offer it. Nothing else takes its place.
    Property<QString> chosenTitle{this, "chosenTitle"};
    // Why the platform offers nothing, or not what was chosen, as a sentence; empty when nobody knows more.
    Property<QString> obstacle{this, "obstacle"};
    Trouble missing() const final;
    bool awaitsAnswer() const final;
    QStringList keyPathsAffecting(const QString& key) const override;
    QVariantMap dictionaryRepresentation() const override;
    void restoreWithDictionary(const QVariantMap& dictionary) override;
    QVariantMap privacySensitiveDictionaryRepresentation() const final;

    void prepareForStreamingAutomaticReconnect(bool isReconnect, Ended done) final;
    void endStreamWithPendingReconnect(bool isReconnectPending, Ended done) final;

    // Before it looks again for a choice that it hasn't found. Each is twice as long as the one before, up to that
    // before the last look, or up to the third while a start waits. Tests don't wait for so long.
    static inline Seconds firstPause{5};

    // ---- For the services and their helpers

    // A completion for a request, to be called once, on any thread. The handler runs on the main queue; until then the
    // service lives and is loading.
    template <typename Handler> auto whenAnswered(Handler handler) {
        startLoading();
        return [self = refOf(this), handler](auto... answer) {
            Queue::main().async([=] {
                handler(answer...);
                self->stopLoading();
            });
        };
    }
    // The same for a request that keeps the next start waiting. When the time is over the handler gets `otherwise`, and
    // the answer is ignored; the platform may still do what it was asked.
    template <typename Handler, typename... Values>
    auto whenAnsweredWithin(Seconds patience, Handler handler, Values... otherwise) {
        const auto waiting = std::make_shared<std::optional<Handler>>(std::move(handler));
        const auto answer = [waiting](const auto&... values) {
            if (const auto first = std::exchange(*waiting, std::nullopt)) (*first)(values...);
        };
        Queue::main().after(patience, [weak = weakOf(this), waiting, answer, otherwise...] {
            const auto self = weak.lock();
            if (!self || !*waiting) return;
            self->log(self->name() + " does not answer");
            answer(otherwise...);
        });
        return whenAnswered(answer);
    }
    // A start shows one alert at most, as do all attempts to get one lost connection back; and each line is logged
    // once.
    bool mayAlert();
    void log(const QString& line, Place place = Place::current());
    void logProgress(const QString& line, Place place = Place::current()) const;
    void report(const Error& error); // also to the output whose start it has spoiled
    // All three, for a request that failed: "The … has encountered an error while <doing>. (Code …)".
    void tellFailure(const QString& service, const QString& doing, const QString& line, const Error& error,
                     Place place = Place::current());
    // Tells why the platform has refused `what` the user wants, in its own words and with what can be done.
    void tellRefusal(const QString& what, const Refusal& refusal, Place place = Place::current());
    // Tells of a refusal that nobody has asked for, so once. Of a refused token the account tells by itself.
    void noteRefusal(const QString& what, const Refusal& refusal, Place place = Place::current());
    // For the error of a client of `libs/social`; nothing for one that is no refusal.
    void noteRefusal(const QString& what, const Error& error, Place place = Place::current());
    QString accessToken() const; // empty without one

protected:
    void setup() override;
    bool isSetByUser() const final { return false; }

    // For another choice than before. Sets the title, which stands for it also when the platform's is empty.
    void rememberChoice(const QString& title, const QString& identifier);

    // Whether it could begin but for an answer that has not come.
    virtual bool lacksAnswer() const;
    virtual void prepare(bool isReconnect, Prepared done) = 0;
    // The connection is lost, and another will be tried.
    virtual void pause() {}
    // The last call for each start, also for one that failed.
    virtual void end(Ended done) { done({}); }
    // Whether the stream has been connected since the start.
    bool hasRun() const { return hasRun_; }
    // Whether the output still wants the stream that is being prepared.
    bool isWanted() const { return isStarted_; }

    // Begins when all that was begun before has called `finishTurn`. The next start and the end of the program wait.
    void takeTurn(Block work);
    void finishTurn();
    // From any thread. Not run once the service is gone or cleaned up.
    void soon(Block work);
    // After each look at what the platform offers, with what has gone wrong. Looks again for as long as an outage
    // lasts, and a few times while the user's choice isn't there.
    void didLook(const Error& error, bool isOutage, Block again);
    bool isSilent() const { return isSilent_; } // since the last look
    // The choice won't come back, for that reason.
    void giveUpLooking(const QString& reason);
    // Runs the handler soon, and after each change of an account of this platform. Never for a placeholder.
    void followAccount(Block handler);

private:
    void accountsDidChange();

    const Kind kind_;
    Token streamingToken_, accountToken_, accountsToken_, signInToken_;
    QList<Block> turns_; // the first is under way
    QSet<QString> logged_;
    Error failure_;  // of the last preparation
    int misses_ = 0; // looks in a row that did not find the user's choice
    int looks_ = 0;  // all of them: only the last one leads to another
    bool isStarted_ = false, isPreparing_ = false, hasAlerted_ = false, hasRun_ = false, isSilent_ = false;
    std::atomic<bool> isCleanedUp_ = false;
};

} // namespace vela
