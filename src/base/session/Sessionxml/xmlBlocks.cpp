/*
 * Turns named XML documents into the blocks of a command and back. Encode() lists the names in
 * BLOCKS and appends a block for each; Decode() follows the same list in an answer and has
 * readBlock() check, unpack and parse each one. Data that can't be read end in an ESessionError
 * with ssNetworkError.
 */
#include "Sessionxml/xmlBlocks.h"
#include "framework/contracts/Session.h"
#include "platform/objects/Text.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/Gzip.h"

namespace Sessionxml {

using zqxml::TXmlDocument;

TXmlDocument TXmlBlocks::Find(const QString &name) const
{
    for (const auto &[own, document] : m_blocks) {
        if (own.compare(name, Qt::CaseInsensitive) == 0)
            return document;
    }
    return {};
}

QString TXmlBlocks::Encode() const
{
    QStringList names, texts;
    for (const auto &[name, document] : m_blocks) {
        names += name;
        texts += EncodeBlock(document, name);
    }
    return "BLOCKS=" + names.join(u',') + u'&' + texts.join(u'&');
}

static TXmlDocument readBlock(const TAnswer &answer, const QString &name)
{
    const auto damaged = [&](const QString &why) {
        return zqVaxoCtrls::ESessionError(zqVaxoCtrls::ssNetworkError, tr("The Datacenter's answer cannot be read (%1): %2").arg(name, why));
    };
    // The field stands at the start of a line, since one block's name may end another's.
    const QByteArray field = name.toUtf8() + "_DATA";
    // In an answer the markers read DATA whatever the block's name, so the search for them must
    // begin at the block's own field. For "stat" the line break in front passes over
    // "monstat_DATA".
    const qsizetype start = answer.Text().startsWith(field) ? 0 : answer.Text().indexOf('\n' + field);
    const auto data = start < 0 ? std::nullopt : answer.Block("DATA", answer.Value(name + "_crc"), "mime", start);
    if (!data)
        throw damaged(tr("its data are missing or damaged."));
    const QByteArray xml = zqUtils::Gunzip(*data, MaxAnswerSize);
    // 1F 8B opens gzip data, so this also turns down XML that was packed twice, whose second
    // unpacking would escape the limit.
    if (xml.size() > MaxAnswerSize || xml.startsWith("\x1f\x8b")) // the parser would unpack once more
        throw damaged(tr("it is too large."));
    try {
        return TXmlDocument::CreateFromDoc(xml);
    } catch (const Exception &error) {
        // The parser's message may quote the document, so it is masked before it becomes part of
        // the error.
        throw damaged(QString::fromUtf8(WithoutSecrets(error.text().toUtf8())));
    }
}

void TXmlBlocks::Decode(const TAnswer &answer)
{
    QStringList names = zqUtils::SplitCommaText(answer.Value("BLOCKS"));
    names.removeAll(QString());
    names.removeDuplicates();
    // Collected apart, so that a damaged block leaves m_blocks as it was. New blocks go behind
    // those already there, and Find() returns the first of a name.
    QList<Block> read;
    for (const QString &name : std::as_const(names))
        read.append({name, readBlock(answer, name)});
    m_blocks += read;
}

QString EncodeBlock(const TXmlDocument &document, const QString &name)
{
    const QByteArray xml = document.SaveToDoc();
    // The XML itself is passed along too, which adds its own checksum beside that of the Base64
    // text.
    return RequestBlock(name, xml.toBase64(), xml);
}

QString EncodeDataBlock(const TXmlDocument &document)
{
    return "BLOCKS=data&" + RequestBlock("data", document.SaveToDoc().toBase64());
}

QByteArray PackedXml(const TXmlDocument &document)
{
    return document.SaveToDoc(6);
}

} // namespace Sessionxml
