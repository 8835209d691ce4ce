#pragma once
// The report of a page as a spider reads it: the words of its parts without the stop words, with the keywords marked.
#include "Gradecore/CompareThread.h"
#include "Gradecore/HtmlAnalyzer.h"

namespace Gradecore {

// The words as markup, those of keyword n on the colour SE_KWRDn_CLR. Whole keywords come first; unless it is to be exact, their
// single words are marked as well.
QString SuperColorKW(const QStringList &words, const QList<QStringList> &keywords, bool exact);

class TSEViewThread : public TCompareThread
{
public:
    TSEViewThread();

    bool HighlightKeywords = false, ExactMatch = true;

protected:
    void Analyse() override;
    void FillReport(Gradecommon::TWideTemplateParser &parser) override;
    QString ReportTitle() const override;

private:
    enum Part { ViewTitle, ViewMetaKeywords, ViewMetaDescription, ViewBody, ViewLinks, ViewImages, ViewURL, PartCount }; // bits of ViewFlags
    bool shows(Part part) const { return Engine.ViewFlags >> part & 1; }
    QStringList wordsOf(const QString &text) const;
    QString seText(const QString &text) const;

    TStopWords m_stopWords;
    QStringList m_phrases; // the marked keywords
    QList<QStringList> m_marked; // their words
    std::array<QString, PartCount> m_texts; // markup, as the pairs' texts
    TSEViewResults m_links, m_images;
};

} // namespace Gradecore
