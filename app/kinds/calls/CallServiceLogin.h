#pragma once

#include "platform/data/Secrets.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

namespace vela {

// The user default with the address of the call service.
inline const QString CallServiceURLKey = QStringLiteral("velaDialDebugBackendURL");

// The address of the user's call service, and the password that it may want of those who make calls. That is kept among
// the user's secrets. Main thread.
class CallServiceLogin : public Object {
public:
    explicit CallServiceLogin(Secrets& secrets = Secrets::shared()) : secrets_(secrets) {}
    static const Ref<CallServiceLogin>& shared();

    QString address() const;
    // Assigned, if only to what it was, whenever it has been read for another address.
    Property<QString> password{this, "password"};
    // Why it could not be read, or what was typed not be stored; empty when all is well.
    Property<Error> obstacle{this, "obstacle"};
    // False while it is being read.
    bool isKnown() const { return isKnown_; }

protected:
    void setup() override;

private:
    void read();
    void store(const QString& text);

    Secrets& secrets_;
    const Queue queue_{QStringLiteral("CallServiceLogin")}; // reads and writes the password
    std::vector<Token> observations_;
    bool isKnown_ = false;
    bool isTaking_ = false; // what was read
    bool isTyped_ = false;  // since then
};

} // namespace vela
