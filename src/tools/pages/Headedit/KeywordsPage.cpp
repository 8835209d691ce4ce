/*
 * Lets the user enter the page's three keywords and take them over from its Meta tag. The button
 * only emits metaWanted(); whoever has the page answers with takeMeta(), which fills the fields
 * and lists what can be dragged into them. The preview's place is merely provided here.
 */
#include "Headedit/KeywordsPage.h"
#include "Headedit/PagePreview.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUtils/CommaText.h"
#include "zqdlgs/TypedText.h"

namespace Headedit {

using namespace zqStSkinCtrls;

KeywordsPage::KeywordsPage()
    : m_fields(new Pagelists::KeywordFields(80)), m_meta(named("memKeywords", new QPlainTextEdit)), m_place(makePreviewPlace())
{
    connect(m_fields, &Pagelists::KeywordFields::edited, this, &KeywordsPage::edited);
    m_meta->setReadOnly(true);
    m_meta->setFixedHeight(68);
    m_meta->setPlaceholderText(tr("Keywords of the page's own Meta tag; drag them into the fields above"));
    m_get = named("btnGetKeywords", button(tr("Get Meta Keywords from page"), [this] { Q_EMIT metaWanted(); }));
    auto keywords = group(tr("Page keywords"), {row({grow(m_fields)}), column({m_meta, row({stretch, m_get, stretch})})});
    auto all = fill(column({keywords, grow(group(tr("Preview"), {grow(m_place)}))}));
    setLayout(all);
}

void KeywordsPage::setKeywords(const std::array<QString, 3> &keywords, bool editable)
{
    m_fields->setKeywords(keywords);
    m_fields->setEnabled(editable);
    m_get->setEnabled(editable);
    // What was fetched belongs to the page shown before.
    m_meta->clear();
}

void KeywordsPage::takeMeta(const QString &keywords)
{
    const QStringList found = zqUtils::SplitMetaKeywords(keywords);
    Pagelists::Keywords entered = m_fields->keywords();
    QStringList offered{keywords};
    // With a, b, c entered and b, x found, the fields become b, x, c. The replaced "a" is added to
    // the list; "b" isn't, as it is among those found. Fields beyond the number found keep their
    // keyword.
    for (size_t i = 0; i < entered.size() && qsizetype(i) < found.size(); ++i) {
        const QString own = std::exchange(entered[i], found[qsizetype(i)]);
        if (!own.isEmpty() && !found.contains(own, Qt::CaseInsensitive))
            offered += own; // it can be dragged back
    }
    zqdlgs::ShowStored(m_meta, offered.join(", "));
    m_fields->enter(entered);
}

} // namespace Headedit

#include "moc_KeywordsPage.cpp"
