#pragma once
// XML documents as the blocks of a request or an answer.
#include "Sessionxml/Wire.h"
#include "zqxml/Xml.h"

namespace Sessionxml {

class TXmlBlocks
{
public:
    using Block = std::pair<QString, zqxml::TXmlDocument>;

    void Add(const QString &name, const zqxml::TXmlDocument &document) { m_blocks.append({name, document}); }
    zqxml::TXmlDocument Find(const QString &name) const; // in any letter case; false when there is none
    const QList<Block> &All() const { return m_blocks; }

    QString Encode() const;             // "BLOCKS=a,b&a_DATA=…"
    void Decode(const TAnswer &answer); // adds all that it lists; throws, and adds none, when one is missing or damaged

private:
    QList<Block> m_blocks;
};

QString EncodeBlock(const zqxml::TXmlDocument &document, const QString &name);
QString EncodeDataBlock(const zqxml::TXmlDocument &document); // a whole request of the block "data", without "data_v_crc"

QByteArray PackedXml(const zqxml::TXmlDocument &document); // for storing; TXmlDocument::CreateFromDoc() reads it

} // namespace Sessionxml
