#pragma once
#include <QIODevice>

namespace jxFactory {

// From the source's position to its end, to the destination, which is read and written at any place while this runs.
void Pack(QIODevice &source, QIODevice &destination, int level = 1); // 0 fast, 2 small
void Unpack(QIODevice &source, QIODevice &destination);
bool CheckSignature(QIODevice &stream); // whether something packed begins here

// Encrypted data inside another stream. The cipher is the weak one that the stored format prescribes.
class TzqEncryptedStreamAdapter : public QIODevice
{
public:
    enum Region { Existing, New };
    // The region begins at the stream's position.
    TzqEncryptedStreamAdapter(QIODevice &stream, const QByteArray &passPhrase, Region region);
    qint64 size() const override { return m_size; }
    qint64 end() const; // where the region ends in the stream

private:
    qint64 readData(char *data, qint64 size) override;
    qint64 writeData(const char *data, qint64 size) override;
    void apply(char *data, qint64 size) const;

    QIODevice &m_stream;
    qint64 m_start;
    qint32 m_size = 0;
    QByteArray m_key; // what a block is combined with; each block begins anew
};

} // namespace jxFactory
