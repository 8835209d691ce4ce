#include "Headedit/KeywordsPage.h"
#include "Headedit/PagePreview.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QDropEvent>
#include <QMimeData>

namespace Headedit {

using namespace zqStSkinCtrls;

// A keyword that is dropped here takes the place of the old one.
class KeywordEdit : public QLineEdit
{
    void dropEvent(QDropEvent *event) override
    {
        setText(event->mimeData()->text().trimmed());
        event->setDropAction(Qt::CopyAction);
        event->accept();
        Q_EMIT editingFinished();
    }
};

KeywordsPage::KeywordsPage() : m_meta(named("memKeywords", new QPlainTextEdit)), m_place(makePreviewPlace())
{
    const QString captions[] = {tr("Keyword 1 (required)"), tr("Keyword 2 (optional)"), tr("Keyword 3 (optional)")};
    auto line = row({});
    for (size_t i = 0; i < m_fields.size(); ++i) {
        m_fields[i] = new KeywordEdit;
        m_fields[i]->setObjectName(QString("dbedKeyword%1").arg(i + 1));
        m_fields[i]->setMaxLength(80);
        connect(m_fields[i], &QLineEdit::editingFinished, this, &KeywordsPage::tell);
        grow(field(captions[i], m_fields[i])).addTo(*line);
    }
    m_meta->setReadOnly(true);
    m_meta->setFixedHeight(68);
    m_meta->setPlaceholderText(tr("Keywords of the page's own Meta tag; drag them into the fields above"));
    m_get = named("btnGetKeywords", button(tr("Get Meta Keywords from page"), [this] { Q_EMIT metaWanted(); }));
    auto keywords = group(tr("Page keywords"), {line, column({m_meta, row({stretch, m_get, stretch})})});
    auto all = column({keywords, grow(group(tr("Preview"), {grow(m_place)}))});
    all->setContentsMargins({});
    setLayout(all);
}

void KeywordsPage::setKeywords(const std::array<QString, 3> &keywords, bool editable)
{
    m_told = keywords;
    for (size_t i = 0; i < m_fields.size(); ++i) {
        m_fields[i]->setText(keywords[i]);
        m_fields[i]->setEnabled(editable);
    }
    m_get->setEnabled(editable);
    m_meta->clear();
}

void KeywordsPage::takeMeta(const QString &keywords)
{
    m_meta->setPlainText(keywords);
    const QStringList parts = keywords.split(',');
    for (size_t i = 0; !keywords.isEmpty() && i < m_fields.size() && i < size_t(parts.size()); ++i)
        m_fields[i]->setText(parts[qsizetype(i)]);
    tell();
}

void KeywordsPage::tell()
{
    std::array<QString, 3> keywords;
    std::ranges::transform(m_fields, keywords.begin(), &QLineEdit::text);
    if (keywords != std::exchange(m_told, keywords))
        Q_EMIT edited(keywords);
}

} // namespace Headedit

#include "moc_KeywordsPage.cpp"
