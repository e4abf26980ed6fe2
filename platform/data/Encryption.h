#pragma once

#include <QByteArray>
#include <optional>

namespace vela {

constexpr int encryptionKeySize = 32;

// Bytes that nobody can guess; empty when the system has none.
QByteArray randomBytes(int count);

// Encrypts with AES-256-GCM. The result begins with `kind`, which tells what it is. Empty on failure.
QByteArray encrypted(const QByteArray& text, const QByteArray& key, const QByteArray& kind);
// Reads what `encrypted` made. None for another key or kind, or when a single bit has changed.
std::optional<QByteArray> decrypted(const QByteArray& data, const QByteArray& key, const QByteArray& kind);

} // namespace vela
