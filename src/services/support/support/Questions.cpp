/*
 * Reads the support articles from a database into memory and answers look-ups and searches from
 * there. Load fills the list and the two name maps within one read transaction, so it has to come
 * before Find and Search, which only read them. Search gives ids, which Find turns back into
 * questions.
 */
#include "support/Questions.h"
#include "core/Coreinst.h"
#include "platform/database/Database.h"
#include "zqxml/Xml.h"
#include <QProcess>

namespace support {

using platform::Query;

void TSupportDM::Load()
{
    const auto product = query<core::IProductVariant>(core::PluginManager());
    platform::Database database = platform::openDatabase(product && product->Variant() == 2 ? "Support.zarazi.dll" : "Support.dll");
    platform::Transaction transaction(database, platform::Transaction::Read);
    // Files and links are stored by article, the list by question: this leads from an article id
    // to a position in Questions.
    QHash<int, qsizetype> byArticle;
    for (Query rows(transaction, "SELECT T.ID, S.ID, Q.ID, Q.QUESTION, A.ARTICLE, T.NAME, S.NAME, A.ID FROM THEMES T"
                                 " JOIN SUBTHEMES S ON S.THEME_ID = T.ID JOIN QUESTIONS Q ON Q.SUBTHEME_ID = S.ID"
                                 " JOIN ARTICLES A ON A.QUESTION_ID = Q.ID ORDER BY T.NAME, S.ID, Q.QUESTION"); rows.next();) {
        byArticle[rows.integer(7)] = Questions.size();
        Questions.append({rows.integer(0), rows.integer(1), rows.integer(2), rows.text(3), rows.text(4)});
        Subjects[rows.integer(0)] = rows.text(5);
        Topics[rows.integer(1)] = rows.text(6);
    }
    for (Query rows(transaction, "SELECT ARTICLE_ID, NAME, DATA FROM FILES"); rows.next();)
        Questions[byArticle[rows.integer(0)]].Files[rows.text(1).toLower()] = rows.bytes(2);
    for (Query rows(transaction, "SELECT ARTICLE_ID, HREF, LINK_QUESTION_ID FROM LINKS"); rows.next();)
        Questions[byArticle[rows.integer(0)]].Links[rows.text(1)] = rows.integer(2);
}

const TQuestion *TSupportDM::Find(int id) const
{
    // The pointer leads into Questions, so it holds only until that list changes.
    const auto found = std::ranges::find(Questions, id, &TQuestion::Id);
    return found == Questions.end() ? nullptr : &*found;
}

QList<int> TSupportDM::Search(const TSearch &search) const
{
    const QStringList words = QProcess::splitCommand(search.Text); // what stands in quotes is one
    // An exact phrase is one term with single spaces between its words. Blank text leaves no terms
    // and so no hits.
    const QStringList terms = search.ExactPhrase && !words.isEmpty() ? QStringList(words.join(u' ')) : words;
    QList<int> hits;
    const auto lookIn = [&](const std::function<QString(const TQuestion &)> &textOf) {
        // Terms come before questions in the order of hits: a question with the first word
        // precedes those that hold only the second.
        for (const QString &term : terms) {
            for (const TQuestion &question : Questions) {
                if (!hits.contains(question.Id) && textOf(question).contains(term, search.CaseSensitive ? Qt::CaseSensitive : Qt::CaseInsensitive))
                    hits += question.Id;
            }
        }
    };
    if (search.InQuestions)
        lookIn(&TQuestion::Text);
    // Only the text between the tags counts, and simplified() turns line breaks into spaces, so a
    // phrase may run over them.
    if (search.InAnswers)
        lookIn([](const TQuestion &question) { return zqxml::THtmlDocument::CreateFromMemory(question.Answer.toUtf8(), "utf-8").GetRootNode().GetContent().simplified(); });
    return hits;
}

} // namespace support
