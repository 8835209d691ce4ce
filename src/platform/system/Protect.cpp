/*
 * Encrypts secrets with AES-256-GCM and decrypts them again, under a random key that lies in a
 * file of the user's configuration folder. protect makes that key when there is none; unprotect
 * only reads it and gives nothing without it. Both rely on the same layout: the format byte, the
 * nonce, the tag, then the encrypted text.
 */
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/LockFile.h"
#include "platform/system/Registry.h"
#include <QFileInfo>
#include <QStandardPaths>
#include <memory>
#include <openssl/evp.h>
#include <openssl/rand.h>

namespace platform {

namespace {

constexpr int KeySize = 32, NonceSize = 12, TagSize = 16;
constexpr char Format = 1; // first byte of what is stored

QByteArray randomBytes(int size)
{
    QByteArray bytes(size, Qt::Uninitialized);
    if (RAND_bytes(reinterpret_cast<unsigned char *>(bytes.data()), size) != 1)
        throw Exception(tr("The system gives no random numbers"));
    return bytes;
}

// It lies apart from the program folder, which users copy, back up and send to support.
QString keyFile()
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + QStringLiteral("/sorvane/key");
}

QByteArray readKey() // empty: there is none yet
{
    const QString path = keyFile();
    // The size is 0 for a missing file and also for one that another process has just made and not
    // yet filled, so both count as no key yet.
    const QByteArray key = QFileInfo(path).size() ? readFile(path) : QByteArray();
    // OpenSSL takes 32 bytes from the bare pointer and isn't told the length; a shorter key would
    // be read past its end.
    if (!key.isEmpty() && key.size() != KeySize)
        throw Exception(tr("The key file %1 is damaged").arg(path));
    return key;
}

// Of two processes that make it at once the first one wins.
QByteArray readOrMakeKey()
{
    if (const QByteArray key = readKey(); !key.isEmpty())
        return key;
    LockFile making(keyFile()); // makes it, still empty and for this user's eyes only
    making.lock();
    // Asked again under the lock: another process may have written its key since the first look,
    // and to replace that would make what it has encrypted unreadable.
    QByteArray key = readKey();
    if (key.isEmpty())
        writeFile(keyFile(), key = randomBytes(KeySize));
    return key;
}

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

const unsigned char *raw(const QByteArray &bytes)
{
    return reinterpret_cast<const unsigned char *>(bytes.constData());
}

} // namespace

QByteArray protect(const QByteArray &secret)
{
    // Each call needs a fresh nonce, as GCM breaks down when one is used twice with the same key.
    const QByteArray key = readOrMakeKey(), nonce = randomBytes(NonceSize);
    QByteArray text(secret.size(), Qt::Uninitialized), tag(TagSize, Qt::Uninitialized);
    auto *out = reinterpret_cast<unsigned char *>(text.data());
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int length = 0;
    // GCM gives a text exactly as long as the secret, so no room for padding is needed. The tag
    // can be fetched only after the final step.
    if (EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, raw(key), raw(nonce)) != 1
        || EVP_EncryptUpdate(cipher.get(), out, &length, raw(secret), int(secret.size())) != 1
        || EVP_EncryptFinal_ex(cipher.get(), out + length, &length) != 1
        || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, TagSize, tag.data()) != 1)
        throw Exception(tr("Cannot encrypt"));
    return Format + nonce + tag + text;
}

std::optional<QByteArray> unprotect(const QByteArray &stored)
{
    // An empty secret gives 1 + 12 + 16 = 29 bytes, the least that can be whole.
    if (stored.size() < 1 + NonceSize + TagSize || stored[0] != Format)
        return {};
    const QByteArray key = readKey(), nonce = stored.mid(1, NonceSize), text = stored.mid(1 + NonceSize + TagSize);
    if (key.isEmpty())
        return {};
    QByteArray tag = stored.mid(1 + NonceSize, TagSize), secret(text.size(), Qt::Uninitialized);
    auto *out = reinterpret_cast<unsigned char *>(secret.data());
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int length = 0;
    // The tag must be set before the final step, which compares it. Until that succeeds the
    // decrypted bytes prove nothing, so a failure gives none of them away.
    if (EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, raw(key), raw(nonce)) != 1
        || EVP_DecryptUpdate(cipher.get(), out, &length, raw(text), int(text.size())) != 1
        || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, TagSize, tag.data()) != 1
        || EVP_DecryptFinal_ex(cipher.get(), out + length, &length) != 1)
        return {};
    return secret;
}

} // namespace platform
