#pragma once
// The rules that say what a page's results are.
#include "JXSEJobCmn/Records.h"
#include "JXSEPars/Page.h"

namespace JXSEPars {

class ResultRules
{
public:
    [[nodiscard]] bool add(const QString &rule, const QString &kind, const QString &value); // false: no rule of these
    bool hasNatural() const;
    QList<JXSEJobCmn::TSEResult> read(Page &page) const; // in the order of the page

private:
    struct Box
    {
        char kind;
        Finder finder;
    };
    struct Field
    {
        QString name;
        char kind; // 0: of all kinds
        Path path;
    };
    QList<JXSEJobCmn::TSEResult> readSource(Page &page) const;
    QList<JXSEJobCmn::TSEResult> readElements(Page &page) const;
    JXSEJobCmn::TSEResult result(Page &page, zqxml::TXmlNode box, char kind) const;
    QString unwrapped(const QString &link, const Page &page) const;

    std::vector<Box> m_boxes;
    std::vector<Field> m_fields;
    std::vector<Path> m_skipped;
    std::optional<Expression> m_target, m_hidden;
};

// Whether a natural one holds half of the phrase's words, of one or two words any.
bool mayAnswer(const QList<JXSEJobCmn::TSEResult> &results, const QString &phrase);
// Whether these are the natural results of the page before once more, give or take one.
bool repeats(const QList<JXSEJobCmn::TSEResult> &results, const QList<JXSEJobCmn::TSEResult> &before);

} // namespace JXSEPars
