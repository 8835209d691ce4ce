/*
 * Offers two ways to give keywords: three single fields in a row, and a plain box for a
 * comma-separated list. Leaving a field, or dropping text on it, leads to tell(), which compares
 * all three texts with those last reported in m_told and emits edited() only for a difference.
 * setKeywords() moves m_told along and so reports nothing.
 */
#include "Pagelists/KeywordFields.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqUtils/Csv.h"
#include <QDropEvent>
#include <QMimeData>
#include <QScopeGuard>

namespace Pagelists {

using namespace zqStSkinCtrls;

// A keyword that is dropped here takes the place of the old one.
class KeywordEdit : public QLineEdit
{
    void dropEvent(QDropEvent *event) override
    {
        // setText() emits neither textEdited nor editingFinished, hence the explicit signal below.
        setText(event->mimeData()->text().simplified());
        event->setDropAction(Qt::CopyAction);
        event->accept();
        Q_EMIT editingFinished();
    }
};

class KeywordList : public QPlainTextEdit
{
    void insertFromMimeData(const QMimeData *source) override
    {
        const QString text = source->text().remove(u'\r');
        // Lines "red" and "blue" count as a list; "a, b" above "c" does not, as its commas already
        // part the keywords.
        const bool isList = text.contains(u'\n') && (text.contains(u'\t') || !text.contains(u',')); // beside them a table may have "1,200"
        QString pasted = isList ? zqUtils::PastedTexts(text, zqUtils::Texts::Phrases).split(u'\n', Qt::SkipEmptyParts).join(u", ") : text;
        if (text.contains(u'\n')) // a competitor's keywords or visitors' searches: as "<?=" or "{{" the page's server would run what follows
            pasted.remove(u'<').remove(u'{');
        insertPlainText(pasted);
        ensureCursorVisible();
    }
};

KeywordFields::KeywordFields(int longest)
{
    const QString captions[] = {tr("Keyword 1 (required)"), tr("Keyword 2 (optional)"), tr("Keyword 3 (optional)")};
    auto line = fill(row({}));
    for (size_t i = 0; i < m_fields.size(); ++i) {
        m_fields[i] = new KeywordEdit;
        m_fields[i]->setObjectName(QString("dbedKeyword%1").arg(i + 1));
        m_fields[i]->setMaxLength(longest);
        connect(m_fields[i], &QLineEdit::editingFinished, this, &KeywordFields::tell);
        // setText() below does not emit textEdited, so this does not call itself. Three cells a,
        // b, c pasted into the second field put a and b into fields 2 and 3; c has no field left.
        connect(m_fields[i], &QLineEdit::textEdited, this, [this, i](const QString &text) {
            const QStringList cells = text.split(u'\t'); // as pasted from a table's row
            for (qsizetype k = 0; cells.size() > 1 && k < std::min<qsizetype>(cells.size(), m_fields.size() - i); ++k)
                m_fields[i + k]->setText(cells[k].trimmed());
        });
        grow(field(captions[i], m_fields[i])).addTo(*line);
    }
    setLayout(line);
}

void KeywordFields::setKeywords(const Keywords &keywords)
{
    m_told = keywords;
    for (size_t i = 0; i < m_fields.size(); ++i)
        m_fields[i]->setText(keywords[i]);
}

void KeywordFields::enter(const Keywords &keywords)
{
    // setKeywords() overwrites m_told, which would hide the change from tell().
    const Keywords stored = m_told;
    setKeywords(keywords);
    m_told = stored;
    tell();
}

Keywords KeywordFields::keywords() const
{
    Keywords texts;
    std::ranges::transform(m_fields, texts.begin(), &QLineEdit::text);
    return texts;
}

void KeywordFields::tell()
{
    // m_told changes before the signal, so a tell() from within a slot finds no difference and
    // does not emit again.
    const Keywords now = keywords(), before = std::exchange(m_told, now);
    auto again = qScopeGuard([&] { m_told = before; }); // after a failure
    if (now != before)
        Q_EMIT edited(now);
    again.dismiss();
}

QPlainTextEdit *keywordList()
{
    return new KeywordList;
}

} // namespace Pagelists

#include "moc_KeywordFields.cpp"
