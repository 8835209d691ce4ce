/*
 * Registers the file masks of both sides, the mask history and the values of the advanced
 * selection, and builds the page for the filters. The page edits the two filters and the history
 * limit; the selection values are just registered here. Both filter rows come from one helper,
 * which offers the same history and writes into the side it was given.
 */
#include "zqStUploadCfg/Pages.h"

using namespace zqStSkinCtrls;

namespace zqStUploadCfg {
namespace {

class TUplFiltersCfg : public TzqBaseConfig
{
public:
    explicit TUplFiltersCfg(TMainUploaderCfg &config) : TzqBaseConfig(config, tr("Filters"), config.LayoutPage.get()), m_values(config.Values)
    {
        // One history entry to a line, with the masks of an entry parted by commas. It is set
        // before AddVars gets the variable, so the list is in place when it is registered.
        m_values.Hist_Filter = "*.*\n*.htm*, *.*tm*\n*.asp, *.sml, *.cfm, *.swf, *.cfml\n*.php*, *.phtml, *.pl, *.pm\n*.wml, *.xml\n";
        config.AddVars("FTP_Filter", m_values.Remote.Filter);
        config.AddVars("FTP_FilterOn", m_values.Remote.FilterOn);
        config.AddVars("Local_Filter", m_values.Local.Filter);
        config.AddVars("Local_FilterOn", m_values.Local.FilterOn);
        config.AddVars("Hist_Filter", m_values.Hist_Filter);
        config.AddVars("Hist_Limit", m_values.Hist_Limit);
        config.AddVars("Adv_Select_DateStart", m_values.SelectFrom);
        config.AddVars("Adv_Select_DateEnd", m_values.SelectTo);
        config.AddVars("Adv_Select_FileDate", m_values.SelectByDate);
        config.AddVars("Adv_Select_FileDateT", m_values.SelectDateKind);
        config.AddVars("Adv_Select_FileType", m_values.SelectByType);
        config.AddVars("Adv_Select_ThisFolder", m_values.SelectThisFolder);
        config.AddVars("Adv_Select_EmptyFolder", m_values.SelectEmptyFolders);
        config.AddVars("Adv_Select_Filter", m_values.SelectFilter);
        config.AddVars("Adv_Select_DayCount", m_values.SelectDays);
    }

    QLayout *CreateFrame() override
    {
        return column({
            filter(m_values.Remote, tr("Use FTP filter with current mask:")),
            filter(m_values.Local, tr("Use local filter with current mask:")),
            form({{tr("Maximum lines:"), row({editor(m_values.Hist_Limit, 1, 50), stretch})}}),
            text(tr("So many masks and folder names are remembered."), "hint_text"),
            stretch,
        }, 12);
    }

private:
    QLayout *filter(TUploaderSettings::TSide &side, const QString &caption) const
    {
        const auto masks = new QComboBox;
        masks->setEditable(true);
        masks->setAccessibleName(caption);
        // The order matters: the first item added to an empty box becomes its current text, so the
        // side's own mask is set afterwards. The signal is connected last, or filling the box
        // would overwrite side.Filter with the first history line.
        masks->addItems(m_values.Hist_Filter.split(u'\n', Qt::SkipEmptyParts));
        masks->setCurrentText(side.Filter);
        // The side is held by reference and must outlive the box; both sides are members of
        // m_values.
        QObject::connect(masks, &QComboBox::currentTextChanged, [&side](const QString &text) { side.Filter = text; });
        return column({editor(side.FilterOn, caption), row({space(24), grow(masks)})}, 4);
    }

    TUploaderSettings &m_values;
};

} // namespace

TPage FiltersSettingsPage(TMainUploaderCfg &config)
{
    return std::make_unique<TUplFiltersCfg>(config);
}

} // namespace zqStUploadCfg
