/*
 * Lets the user edit a report's filter in a modal dialog that takes the filter as one string and
 * gives it back as one. The string is parsed into a copy held by the dialog, and the editors are
 * bound to the fields of that copy, so accepting needs no separate step to collect the input. The
 * scan code decides the layout: link texts get four tabs, the others just the domain lists, with a
 * least link count for linking sites. Only the domain masks are checked before the dialog closes.
 */
#include "Refcore/LinkFilter.h"
#include "Refreports/LinkDialogs.h"
#include "zqdlgs/Dialogs.h"
#include "zqUtils/Csv.h"
#include "zqdlgs/TypedText.h"

using namespace Refcore;
using namespace zqStSkinCtrls;

namespace Refreports {
namespace {

class TDezariFilterForm : public zqdlgs::TdlgSimple3
{
public:
    TDezariFilterForm(TScanCode analysis, const QString &caption, const TFilterRec &filter)
        : TdlgSimple3(tr("Configure filter settings"), {}, 10010), Filter(filter)
    {
        setWindowTitle(caption);
        // The domain page must stay the first tab, because accept() turns to index 0 when a mask
        // is wrong.
        if (analysis == scanLinkTexts) {
            m_tabs = named("TBXPageControl", tabs({{tr("Domains"), padded(domains(tr("&Include these domain masks:"), tr("&Exclude these domain masks:")))},
                {tr("Phrases"), padded(phrases())}, {tr("Link types"), padded(types())}, {tr("Status changes"), padded(changes())}}));
            setContent(grow(m_tabs));
        } else {
            QBoxLayout *const all = domains(tr("&Include these domains:"), tr("&Exclude these domains:"));
            if (analysis == scanLinkingSites)
                all->addLayout(leastCount());
            setContent(grow(all));
        }
        resize(620, 500);
        // Both branches above call domains(), which creates this box, so it exists whichever
        // layout was chosen.
        m_include->setFocus();
    }

    // Checks both domain lists, even one that is switched off. The first wrong mask keeps the
    // dialog open and is reported at its own box.
    void accept() override
    {
        for (const auto &[list, box] : {std::pair(&Filter.IncludeDomains, m_include), {&Filter.ExcludeDomains, m_exclude}}) {
            for (QString &mask : list->Lines) {
                // The assignment trims the mask inside Filter itself, so " *.com " is saved as
                // "*.com".
                if (IsSiteMask(mask = mask.trimmed()))
                    continue;
                if (m_tabs)
                    m_tabs->setCurrentIndex(0);
                return tellWrong(box, tr("\"%1\" is neither a domain nor a mask of domains.").arg(plain(mask)));
            }
        }
        TdlgSimple3::accept();
    }

    // A QDialog also comes here on Escape and on the window's close button, so these too close it
    // only if MayDropTexts agrees.
    void reject() override
    {
        if (zqdlgs::MayDropTexts(this))
            TdlgSimple3::reject();
    }

    // Public because EditFilter reads the result from it after exec(). It is initialised before
    // the constructor's body builds the editors that refer to its fields.
    TFilterRec Filter;

private:
    static QWidget *padded(QLayout *page)
    {
        QWidget *const made = panel(page);
        page->setContentsMargins(16, 12, 16, 12);
        return made;
    }

    // Typing the first line switches the list on; one that has been emptied would hide everything.
    static QBoxLayout *lines(const char *name, TFilterRec::TList &list, const QString &caption, QPlainTextEdit *box)
    {
        QCheckBox *const on = named(name, editor(list.On, caption));
        box->setLineWrapMode(QPlainTextEdit::NoWrap);
        // The shortcut mark is cut out, so that a screen reader is given "Include these phrases:"
        // and not "&Include these phrases:".
        box->setAccessibleName(QString(caption).remove(u'&'));
        // Only a change between empty and filled touches the check box. Typing "a" ticks it, but
        // going on to "ab" does not, so a user who unticks it can keep typing with the list off.
        // Blank space alone counts as empty.
        connect(box, &QPlainTextEdit::textChanged, on, [on, box, wasEmpty = list.Lines.isEmpty()]() mutable {
            if (const bool isEmpty = box->toPlainText().trimmed().isEmpty(); std::exchange(wasEmpty, isEmpty) != isEmpty)
                on->setChecked(!isEmpty);
        });
        return column({on, grow(box)});
    }

    // Sets m_include and m_exclude, which the constructor and accept() use, so each layout has to
    // call it once.
    QBoxLayout *domains(const QString &include, const QString &exclude)
    {
        m_include = named("IncludeRichEdit", editor(Filter.IncludeDomains.Lines));
        m_exclude = named("ExcludeRichEdit", editor(Filter.ExcludeDomains.Lines));
        for (QPlainTextEdit *box : {m_include, m_exclude})
            box->setProperty("texts", QVariant::fromValue(zqUtils::Texts::Addresses));
        return column({grow(row({lines("IncludeDomainsTBXCheckBox", Filter.IncludeDomains, include, m_include),
                                 lines("ExcludeDomainsTBXCheckBox", Filter.ExcludeDomains, exclude, m_exclude)})),
                       text(tr("Filter samples:") + "    *.com    *somename*    *.example.org    example.*", "gray_text")});
    }

    QBoxLayout *phrases()
    {
        QBoxLayout *const in = lines("IncludePhrasesTBXCheckBox", Filter.IncludePhrases, tr("&Include these phrases:"),
                                     named("IncludePhrasesRichEdit", editor(Filter.IncludePhrases.Lines)));
        QBoxLayout *const out = lines("ExcludePhrasesTBXCheckBox", Filter.ExcludePhrases, tr("&Exclude these phrases:"),
                                      named("ExcludePhrasesRichEdit", editor(Filter.ExcludePhrases.Lines)));
        // The column made by lines() is kept in a variable so that this box can be put below its
        // list.
        in->addWidget(named("IncludePhrasesExactTBXCheckBox", editor(Filter.IncludePhrases.Exact, tr("Exact search"))));
        out->addWidget(named("ExcludePhrasesExactTBXCheckBox", editor(Filter.ExcludePhrases.Exact, tr("Exact search"))));
        return row({in, out});
    }

    static QBoxLayout *choices(QCheckBox *heading, const QList<QWidget *> &boxes)
    {
        QBoxLayout *const below = column(QList<LayoutItem>(boxes.begin(), boxes.end()));
        below->setContentsMargins(22, 0, 0, 8);
        return column({enables(heading, boxes), below});
    }

    QBoxLayout *types()
    {
        // Each box is bound to the LinkOn flag whose index is the number of boxes made before it:
        // "Unknown" gets 0, "Text" 1 and "Frame" 5. The captions must therefore stay in the order
        // of LinkOn.
        QList<QWidget *> boxes;
        for (const QString &caption : {tr("Unknown (reported by search engines as existing but not currently detected)"),
                 tr("Text (common links that have simple text as their anchor)"), tr("Image (graphical links, e.g. banners)"),
                 tr("Map (found in link maps - large images with different regions linking to different URLs)"),
                 tr("Object (links to ActiveX objects embedded into HTML pages)"),
                 tr("Frame (links pointing to the sources of separate frames in a frameset)")})
            boxes += editor(Filter.LinkOn[size_t(boxes.size())], caption);
        return column({choices(named("ShowLinksTBXCheckBox", editor(Filter.ShowOnlyLinksOn, tr("&Show only these link types:"))), boxes), stretch});
    }

    QBoxLayout *changes()
    {
        const auto of = [](const char *name, TFilterRec::TChanges &wanted, const QString &caption) {
            return choices(named(name, editor(wanted.On, caption)),
                           {editor(wanted.Added, tr("New")), editor(wanted.Dropped, tr("Dropped")), editor(wanted.NotChanged, tr("Not changed"))});
        };
        return column({of("TextTBXCheckBox", Filter.Texts, tr("&Phrases")), of("SETBXCheckBox", Filter.SEs, tr("Pages &visibility in search engines")), stretch});
    }

    QBoxLayout *leastCount()
    {
        // The box goes up to 10, so a larger stored count is lowered first: 25 opens as 10, and
        // accepting saves 10 even if nothing was touched.
        Filter.DomainCnt = std::min(Filter.DomainCnt, 10);
        QSpinBox *const count = named("DomainCntComboBox", editor(Filter.DomainCnt, 1, 10));
        count->setAccessibleName(tr("Inbound links"));
        return row({enables(named("chCount", editor(Filter.DomainCntOn, tr("&Only show domains that have "))), {count}), count, tr("or more inbound links"), stretch});
    }

    QPlainTextEdit *m_include, *m_exclude;
    QTabWidget *m_tabs = nullptr;
};

} // namespace

// The scan code is used both to parse the string and to write it, so it must be that of the report
// the filter belongs to.
std::optional<QString> EditFilter(TScanCode analysis, const QString &caption, const QString &data)
{
    TDezariFilterForm dialog(analysis, caption, TFilterRec::FromData(analysis, data));
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.Filter.Data(analysis)) : std::nullopt;
}

} // namespace Refreports
