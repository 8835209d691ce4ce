#pragma once
// Ed25519. Keys are their 32 bytes.
#include <QByteArray>

namespace platform {

bool isSignedBy(QByteArrayView message, QByteArrayView signature, QByteArrayView publicKey);

// For whoever publishes. Any 32 random bytes are a private key; both throw for another length.
QByteArray sign(QByteArrayView message, QByteArrayView privateKey);
QByteArray publicKeyOf(QByteArrayView privateKey);

} // namespace platform
