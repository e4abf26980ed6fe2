#pragma once

#include "platform/object/Property.h"
#include "platform/object/Result.h"
#include "platform/threads/Queue.h"

#include <future>

namespace vela {

class Secrets;

// The one password of remote control. It is set on the main thread and read on any. The place where secrets are kept
// may be slow, so it is read and written on a queue, and observers may be called there.
class HYHTTPSecurityProvider : public Object {
public:
    static HYHTTPSecurityProvider& shared();
    // For quitting: waits until what the shared one was given is stored.
    static void finishWriting();
    explicit HYHTTPSecurityProvider(Secrets& secrets) : secrets_(secrets) {}

    // A null text for none. Assigning stores it; an empty text leaves no password.
    Property<QString> password{this, "password", {}, &HYHTTPSecurityProvider::admitPassword};
    // SHA-256 in lower-case hexadecimal digits; null without a password.
    Computed<QString> hashedPassword{this, "hashedPassword", {"password"}, [this] { return hash(); }};
    Computed<bool> hasPassword{this, "hasPassword", {"password"}, [this] { return !password().isNull(); }};
    // Everybody may ask. False while it is unknown whether there is a password.
    Computed<bool> isOpen{this, "isOpen", {"password", "storageFailure"}, [this] { return !isProtected(); }};
    // For the user: why the password could not be read, or the last one not be stored. Empty when all is well.
    Property<Error> storageFailure{this, "storageFailure"};

    // Whether requests need a password. While it is unknown whether there is one, or a new one is on its way, they do,
    // and none is valid.
    bool isProtected() const { return !isKnown() || hasPassword(); }
    bool isKnown() const { return !isUnknown_ && !isMakingUp_; }
    // For the moment in which the user first lets others in. One that is there, or may be, stays.
    void makeUpPassword();
    // Compare a password in the same time, however near the guess is.
    bool passwordIsValid(const QString& hash) const;
    bool plainPasswordIsValid(const QByteArray& utf8) const;

    // Gives the first reading a moment to end.
    void waitUntilRead() const;
    // Reads or stores again if that has failed. It does so by itself too, and when locked secrets can be read.
    void retry();
    // Waits for what is being read or stored, after one more try.
    void synchronize();

protected:
    void setup() override;

private:
    QString admitPassword(QString value);
    QString hash() const;
    // On the queue.
    void readStoredPassword();
    void storePassword();
    Result<QByteArray> getStoredPassword() const;
    bool storeNewPassword(const QString& text);
    bool deleteStoredPassword();
    void catchUp();
    void didFail(const char* what, const Error& error);

    Secrets& secrets_;
    const Queue queue_{QStringLiteral("HYHTTPSecurityProvider")};
    std::promise<void> firstReading_;
    const std::shared_future<void> isRead_ = firstReading_.get_future();
    std::atomic<bool> isUnknown_ = true, isMakingUp_ = false, wasAssigned_ = false;
    Token passwordToken_, secretsToken_;
    // Of the queue.
    std::optional<QString> unstored_;
    Timer retryTimer_;
};

} // namespace vela
