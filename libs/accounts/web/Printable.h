#pragma once

#include <QVariant>

namespace vela {

// What a server sent, as one line for a log or an error text. Hidden are the values of keys that name a token, secret,
// password, key or code (but for numbers), the query of every address, and the path of those that are streamed to.
// JSON and forms inside of texts are looked into. What is long is cut.
QString printable(const QVariant& json);
// Makes a body printable in the same way, whatever it is.
QString printableBody(const QByteArray& body);

} // namespace vela
