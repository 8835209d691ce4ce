/*
 * Builds the settings panels for the three kinds of report and turns their state into comparison
 * jobs. load puts a page's stored options into the controls, and a user's change goes back through
 * PageSheet::change. makeJob assembles the thread object from the page and the controls, or
 * returns null when something it needs is absent. The check boxes and radio buttons connected here
 * report clicked rather than toggled, so loading a page doesn't count as editing it.
 */
#include "Pagegrader/AnalysisTabs.h"
#include "Gradecore/AdviceCompare.h"
#include "Gradecore/DensityCompare.h"
#include "Gradecore/SEView.h"
#include "Pagegrader/CheckBoxes.h"
#include "Pagegrader/CompareChoice.h"
#include "Pagegrader/DensitySettDlg.h"
#include "platform/objects/Text.h"
#include "zqctrls/ATCheckedComboBox.h"
#include <QMessageBox>

namespace Pagegrader {

using namespace Gradecore;
using namespace zqStSkinCtrls;

void AnalysisSettings::setContent(const QList<LayoutItem> &items)
{
    setLayout(fill(column({group({}, items)})));
}

// Returns a null pointer so that makeJob can warn and give up in one statement: nullptr_t converts
// to an empty unique_ptr.
std::nullptr_t AnalysisSettings::refuse(const QString &why)
{
    QMessageBox::warning(this, "Sorvane", why);
    return nullptr;
}

namespace {

constexpr int RankCount = 10, MostRanks = 5;

QStringList rankNames()
{
    return {tr("1st rank"), tr("2nd rank"), tr("3rd rank"), tr("4th rank"), tr("5th rank"),
            tr("6th rank"), tr("7th rank"), tr("8th rank"), tr("9th rank"), tr("10th rank")};
}

QLayout *section(const QString &title, const QList<LayoutItem> &items)
{
    return column(QList<LayoutItem>{styled("bold", new QLabel(title))} + items, 4);
}

// Converts between the checked ranks and the bit mask stored with a page, in which bit 0 is the
// first rank.
class TWideATCheckedComboBox : public zqctrls::TATCheckedComboBox
{
public:
    TWideATCheckedComboBox()
    {
        for (const QString &name : rankNames())
            AddChecked(name);
    }
    int mask() const
    {
        // The bit above the last rank is set whatever is checked: ranks 1 and 3 give 1024 + 1 + 4
        // = 1029.
        int mask = 1 << RankCount;
        for (int i = 0; i < RankCount; ++i)
            mask |= IsChecked(i) << i;
        return mask;
    }
    void setMask(int mask)
    {
        // Blocked, so that filling in a page isn't taken for the user's clicks.
        const QSignalBlocker quiet(this);
        CheckAll(false);
        // The count grows as the loop goes, so of a mask with more than five ranks the five lowest
        // stay; the extra bit at 10 isn't reached.
        for (int i = 0; i < RankCount; ++i)
            SetCheck(i, mask >> i & 1 && GetCheckedCount() < MostRanks);
    }

private:
    // Turns "1st rank,3rd rank" into the shorter "1st, 3rd".
    QString caption() const override { return GetText().remove(tr(" rank")).replace(u',', ", "); }
};

// Offers keywords, a comparison and the off-page options for the advice report; theme analysis
// depends on off-page analysis.
class AdviceSettings : public AnalysisSettings
{
public:
    AdviceSettings(PageSheet &pages, const Engines &engines);
    void load(const TPageRow &page) override;
    std::unique_ptr<TCompareThread> makeJob(const TPageRow &page) override;

private:
    MaskBoxes m_keywords;
    TWideATCheckedComboBox *m_ranks = named("ReportConfCompLeadCheckedCombo", new TWideATCheckedComboBox);
    CompareChoice *m_compare = new CompareChoice("ReportConf", tr("Compare to Google top-ranked sites:"), m_ranks);
    QCheckBox *m_offPage = named("cbxAnalyseODP", new QCheckBox(tr("Analyze off-the-page factors influencing your rankings")));
    QCheckBox *m_theme = named("ThemeAnalyzeCB", new QCheckBox(tr("Analyze page theme")));
};

AdviceSettings::AdviceSettings(PageSheet &pages, const Engines &engines) : AnalysisSettings(pages, engines)
{
    QList<LayoutItem> keywords;
    for (int i = 0; i < 3; ++i) {
        keywords += m_keywords.add(i, QString("ReportConfKey%1TBXCheckBox").arg(i + 1), {});
        // Ignored lets the box be narrower than its text, so that a long keyword doesn't widen the
        // panel.
        m_keywords.box(i)->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    }
    m_offPage->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    m_ranks->setAccessibleName(tr("Ranks"));
    setContent({section(tr("Keywords"), keywords), section(tr("Compare"), {m_compare}),
                column({enables(m_offPage, {m_theme}), row({space(24), grow(m_theme)})}, 4)});

    // Bit 3 lies just above the three keywords; with the first and third checked the stored value
    // is 5 + 8 = 13.
    m_keywords.OnChange = [this](int mask) { m_pages.change([&](TPageRow &page) { page.AdviceKeywords = mask | 8; }); };
    connect(m_compare, &CompareChoice::changed, this,
            [this](const TComparison &chosen) { m_pages.change([&](TPageRow &page) { page.AdviceComparison = chosen; }); });
    // A sixth check is undone and isn't stored; up to five, the whole mask is written.
    connect(m_ranks, &zqctrls::TATCheckedComboBox::CheckClick, this, [this](int index) {
        if (m_ranks->GetCheckedCount() > MostRanks)
            m_ranks->SetCheck(index, false);
        else
            m_pages.change([this](TPageRow &page) { page.AdviceRanks = m_ranks->mask(); });
    });
    connect(m_offPage, &QCheckBox::clicked, this, [this](bool on) { m_pages.change([&](TPageRow &page) { page.OffPage = on; }); });
    connect(m_theme, &QCheckBox::clicked, this, [this](bool on) { m_pages.change([&](TPageRow &page) { page.Theme = on; }); });
    connect(&pages, &PageSheet::leaving, m_compare, &CompareChoice::takeAddress);
}

void AdviceSettings::load(const TPageRow &page)
{
    // Collects a bit for each keyword that isn't blank, which makes 5 when the second alone is
    // blank.
    int usable = 0;
    for (int i = 0; i < 3; ++i) {
        QString keyword = page.Keywords[size_t(i)].trimmed();
        usable |= !keyword.isEmpty() << i;
        // The leading tag makes Qt treat the tip as rich text, which wraps; the keyword is escaped
        // so that it still shows as typed.
        m_keywords.box(i)->setToolTip(keyword.isEmpty() ? QString() : "<p>" + keyword.toHtmlEscaped());
        // Qt takes a single ampersand in a label as a shortcut mark, so it is doubled: "R&D"
        // becomes "R&&D".
        m_keywords.box(i)->setText(keyword.isEmpty() ? tr("Keyword %1").arg(i + 1) : keyword.replace(u'&', "&&"));
    }
    m_keywords.setMask(page.AdviceKeywords, usable);
    m_compare->load(page.AdviceComparison, !engine(page.AdviceEngine).IsGeneral());
    m_ranks->setMask(page.AdviceRanks);
    // For a local page both boxes are shown unchecked while the stored values stay, since
    // setChecked doesn't send clicked.
    const bool onTheWeb = !m_pages.isLocal();
    m_offPage->setEnabled(onTheWeb);
    m_offPage->setChecked(onTheWeb && page.OffPage);
    m_theme->setChecked(onTheWeb && page.Theme);
}

// Asks first whether the page has a keyword at all, then takes those that the boxes select. The
// options come from the controls, the engine from the page.
std::unique_ptr<TCompareThread> AdviceSettings::makeJob(const TPageRow &page)
{
    if (page.keywords().isEmpty()) {
        return refuse(tr("Keywords not specified to run optimization analysis for this page.\r\nPlease go to 'Setup' tab and specify "
                         "keywords for the given page."));
    }
    auto job = std::make_unique<TAdviceCompareThread>();
    job->KeywordList = page.keywords(m_keywords.mask());
    job->Engine = engine(page.AdviceEngine);
    job->OffPageAnalysis = m_offPage->isChecked();
    // The theme box can stay checked while off-page analysis is off, so both must hold.
    job->ThemeAnalysis = job->OffPageAnalysis && m_theme->isChecked();
    if (!m_compare->readCompetitor(job->CompetitorUrl))
        return nullptr;
    if (m_compare->type() == ctRanked) {
        // Positions start at 0 and ranks at 1: boxes 0 and 4 give ranks 1 and 5.
        for (int i = 0; i < RankCount; ++i) {
            if (m_ranks->IsChecked(i))
                job->Ranks += i + 1;
        }
        if (job->Ranks.isEmpty()) {
            // Checked before the warning, so that the list isn't left without a choice.
            m_ranks->SetCheck(0, true);
            return refuse(tr("Check up to 5 rankings you want to compare your URL to, e.g. 1,5,7,9,10 "));
        }
    }
    return job;
}

// Offers phrase lengths, page areas and a single rank; a keyword is needed only to compare with a
// ranked site.
class DensitySettings : public AnalysisSettings
{
public:
    DensitySettings(PageSheet &pages, const Engines &engines);
    void load(const TPageRow &page) override;
    std::unique_ptr<TCompareThread> makeJob(const TPageRow &page) override;

private:
    MaskBoxes m_lengths;
    QComboBox *m_rank = named("DensityConfLeadCombo", new QComboBox);
    CompareChoice *m_compare = new CompareChoice("DensityConf", tr("Compare to Google top-ranked site:"), m_rank);
};

DensitySettings::DensitySettings(PageSheet &pages, const Engines &engines) : AnalysisSettings(pages, engines)
{
    // Phrases of n words use bit n - 1, so the 3-word box is bit 2 with the value 4.
    const auto length = [this](int words) {
        return m_lengths.add(words - 1, QString("DensityConfPhrase%1TBXCheckBox").arg(words),
                             words == 1 ? tr("1 word") : tr("%1-word phrase").arg(words));
    };
    m_rank->addItems(rankNames());
    m_rank->setAccessibleName(tr("Rank"));
    QPushButton *areas = named("DensitySEConfBtn", button(tr("Page areas..."), [this] {
        // Looked up at the click, since the page and its engine may have changed after the panel
        // was built.
        const int index = m_pages.page()->DensityEngine;
        EditDensityAreas(m_pages.data(), index, engine(index));
    }, "main/mimetypes/setup"));
    setContent({section(tr("Analyze density for:"), {row({grow(column({length(1), length(2)}, 4)), grow(column({length(3), length(4)}, 4))}),
                                                     space(4), row({areas, stretch})}),
                section(tr("Compare"), {m_compare})});

    // Bit 4 lies just above the four lengths: with all of them checked the stored value is 15 + 16
    // = 31.
    m_lengths.OnChange = [this](int mask) { m_pages.change([&](TPageRow &page) { page.DensityLengths = mask | 16; }); };
    connect(m_compare, &CompareChoice::changed, this,
            [this](const TComparison &chosen) { m_pages.change([&](TPageRow &page) { page.DensityComparison = chosen; }); });
    connect(m_rank, &QComboBox::activated, this, [this](int rank) { m_pages.change([&](TPageRow &page) { page.DensityRank = rank; }); });
    connect(&pages, &PageSheet::leaving, m_compare, &CompareChoice::takeAddress);
}

void DensitySettings::load(const TPageRow &page)
{
    m_lengths.setMask(page.DensityLengths);
    m_compare->load(page.DensityComparison, !engine(page.DensityEngine).IsGeneral());
    // A stored rank out of range goes to the nearer end: 12 shows the tenth rank, -1 the first.
    m_rank->setCurrentIndex(std::clamp(page.DensityRank, 0, RankCount - 1));
}

std::unique_ptr<TCompareThread> DensitySettings::makeJob(const TPageRow &page)
{
    auto job = std::make_unique<TKeywordDensityCompareThread>();
    job->Engine = engine(page.DensityEngine);
    const TDensityAreas areas = DensityAreasOf(m_pages.data(), page.DensityEngine, job->Engine);
    // Both masks are cut down to the bits that stand for areas and lengths, so an extra bit such
    // as 16 doesn't reach the job.
    job->Settings = {.Areas = areas.Areas & ((1 << DensityAreaCount) - 1), .Lengths = m_lengths.mask() & 15, .MinDensity = areas.MinDensity};
    if (!m_compare->readCompetitor(job->CompetitorUrl))
        return nullptr;
    if (m_compare->type() == ctRanked) {
        // The mask 1 takes keyword 1 alone; if that is blank the job is refused, whatever the
        // other keywords hold.
        job->KeywordList = page.keywords(1);
        job->Ranks = {m_rank->currentIndex() + 1};
        if (job->KeywordList.isEmpty())
            return refuse(tr("Enter keyword 1 to compare your site to top-listed resources"));
    }
    return job;
}

// Offers the marking of keywords, either as exact phrases or by any of their words.
class SEViewSettings : public AnalysisSettings
{
public:
    SEViewSettings(PageSheet &pages, const Engines &engines);
    void load(const TPageRow &page) override;
    std::unique_ptr<TCompareThread> makeJob(const TPageRow &page) override;

private:
    QCheckBox *m_highlight = named("SEViewSettKeywsTBXCheckBox", new QCheckBox(tr("Keywords")));
    QRadioButton *m_exact = named("SEViewSettExactTBXRadioButton", new QRadioButton(tr("Exact match")));
    QRadioButton *m_any = named("SEViewSettAnyTBXRadioButton", new QRadioButton(tr("Any word")));
};

SEViewSettings::SEViewSettings(PageSheet &pages, const Engines &engines) : AnalysisSettings(pages, engines)
{
    setContent({section(tr("Highlight"), {enables(m_highlight, {m_exact, m_any}), row({space(24), grow(column({m_exact, m_any}, 4))})})});
    // One handler stores both flags whichever button was clicked; Qt has updated the buttons by
    // the time it sends clicked.
    for (QAbstractButton *each : std::initializer_list<QAbstractButton *>{m_highlight, m_exact, m_any}) {
        connect(each, &QAbstractButton::clicked, this, [this] {
            m_pages.change([this](TPageRow &page) {
                page.Highlight = m_highlight->isChecked();
                page.ExactPhrase = m_exact->isChecked();
            });
        });
    }
}

// Only one radio button is set, as buttons with the same parent exclude each other and the other
// one clears itself.
void SEViewSettings::load(const TPageRow &page)
{
    m_highlight->setChecked(page.Highlight);
    (page.ExactPhrase ? m_exact : m_any)->setChecked(true);
}

std::unique_ptr<TCompareThread> SEViewSettings::makeJob(const TPageRow &page)
{
    // Keywords are required for marking alone; with it switched off the job is made without any.
    if (page.Highlight && page.keywords().isEmpty()) {
        return refuse(tr("Keywords not specified to run SE View analysis for this page.\r\nPlease go to 'Setup' tab and specify keywords "
                         "for the given page."));
    }
    auto job = std::make_unique<TSEViewThread>();
    job->KeywordList = page.keywords();
    job->Engine = engine(page.ViewEngine);
    job->UserAgent = job->Engine.Bot;
    job->HighlightKeywords = page.Highlight;
    job->ExactMatch = page.ExactPhrase;
    return job;
}

} // namespace

// A type other than advice or density gets the SE view panel.
AnalysisSettings *NewAnalysisSettings(TReportType type, PageSheet &pages, const Engines &engines)
{
    if (type == rtAdvice)
        return new AdviceSettings(pages, engines);
    if (type == rtDensity)
        return new DensitySettings(pages, engines);
    return new SEViewSettings(pages, engines);
}

} // namespace Pagegrader
