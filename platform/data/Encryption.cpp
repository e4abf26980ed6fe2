#include "platform/data/Encryption.h"

#include <memory>
#include <openssl/evp.h>
#include <openssl/rand.h>

namespace vela {

namespace {

// Behind the kind stand a number used once, a seal over everything, and the text.
constexpr int nonceSize = 12, sealSize = 16;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

const unsigned char* bytes(const QByteArray& data) {
    return reinterpret_cast<const unsigned char*>(data.constData());
}
unsigned char* bytes(QByteArray& data) {
    return reinterpret_cast<unsigned char*>(data.data());
}

} // namespace

QByteArray randomBytes(int count) {
    QByteArray result(count, Qt::Uninitialized);
    return RAND_bytes(bytes(result), count) == 1 ? result : QByteArray();
}

QByteArray encrypted(const QByteArray& text, const QByteArray& key, const QByteArray& kind) {
    const QByteArray nonce = randomBytes(nonceSize);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    QByteArray output(text.size(), Qt::Uninitialized), seal(sealSize, Qt::Uninitialized);
    int length = 0;
    const bool isDone = key.size() == encryptionKeySize && !nonce.isEmpty() && cipher &&
                        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce)) == 1 &&
                        EVP_EncryptUpdate(cipher.get(), nullptr, &length, bytes(kind), int(kind.size())) == 1 &&
                        EVP_EncryptUpdate(cipher.get(), bytes(output), &length, bytes(text), int(text.size())) == 1 &&
                        EVP_EncryptFinal_ex(cipher.get(), bytes(output) + length, &length) == 1 &&
                        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, sealSize, bytes(seal)) == 1;
    return isDone ? kind + nonce + seal + output : QByteArray();
}

std::optional<QByteArray> decrypted(const QByteArray& data, const QByteArray& key, const QByteArray& kind) {
    const qsizetype start = kind.size() + nonceSize + sealSize;
    if (!data.startsWith(kind) || data.size() < start) return std::nullopt;
    const QByteArray nonce = data.mid(kind.size(), nonceSize), input = data.mid(start);
    QByteArray seal = data.mid(kind.size() + nonceSize, sealSize), output(input.size(), Qt::Uninitialized);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int length = 0;
    const bool isDone = key.size() == encryptionKeySize && cipher &&
                        EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce)) == 1 &&
                        EVP_DecryptUpdate(cipher.get(), nullptr, &length, bytes(kind), int(kind.size())) == 1 &&
                        EVP_DecryptUpdate(cipher.get(), bytes(output), &length, bytes(input), int(input.size())) == 1 &&
                        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, sealSize, bytes(seal)) == 1 &&
                        EVP_DecryptFinal_ex(cipher.get(), bytes(output) + length, &length) == 1;
    return isDone ? std::optional(output) : std::nullopt;
}

} // namespace vela
