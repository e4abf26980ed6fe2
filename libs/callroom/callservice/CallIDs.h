#pragma once

#include "object/Result.h"

namespace vela {

// Makes the ids of calls and knows them again. An id is random and signed, so none has to be kept, and the links in
// saved shows outlast a restart of the service.
class CallIDs {
public:
    explicit CallIDs(QByteArray secret) : secret_(std::move(secret)) {}
    // A file that is missing is made, for its owner's eyes only.
    static Result<CallIDs> withSecretAt(const QString& path);

    QString create() const;
    bool knows(const QString& id) const;

private:
    QByteArray signedID(const QByteArray& random) const;

    QByteArray secret_;
};

} // namespace vela
