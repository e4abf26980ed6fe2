#pragma once

#include "platform/object/Result.h"

namespace vela {

// What the file holds. One that is missing is made, for its owner's eyes only, with a random text.
Result<QByteArray> secretAt(const QString& path);
// Tells nobody by its time how much was right.
bool isSameSecret(const QByteArray& given, const QByteArray& expected);

// Makes the ids of calls and knows them again. An id is random and signed, so none has to be kept, and the links in
// saved shows outlast a restart of the service.
class CallIDs {
public:
    explicit CallIDs(QByteArray secret) : secret_(std::move(secret)) {}
    // See `secretAt`.
    static Result<CallIDs> withSecretAt(const QString& path);

    QString create() const;
    bool knows(const QString& id) const;

private:
    QByteArray signedID(const QByteArray& random) const;

    QByteArray secret_;
};

} // namespace vela
