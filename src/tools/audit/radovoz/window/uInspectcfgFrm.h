/*
 * Declares the options dialog, whose private builders make the pages and bind their editors to
 * m_edited, and whose accept() has to get through save() before the dialog closes.
 */
#pragma once
// The options of one project. Whoever shows it calls TSite::OptionsChanged() afterwards, also after Cancel: Apply may have saved.
#include "radovoz/Configurator.h"
#include "zqdlgs/Dialogs.h"

namespace Inspectcfg {
class TMaskList;
}
namespace zqVaxoNav {
class TSettingsPages;
}

namespace radovoz {

class TSite;

class TInspectcfgFrm : public zqdlgs::TdlgSimple1
{
public:
    TInspectcfgFrm(TSite &site, const QString &projectName);
    void accept() override;

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    Inspectcfg::TMaskList *maskList(QStringList &masks, const std::array<const char *, 5> &names);
    QLayout *masksPage(const QString &title, const QString &hint, Inspectcfg::TMaskList *list);
    QLayout *rulesPage();
    QLayout *exclusionsPage(const QString &hint);
    QLayout *orphansPage();
    QWidget *ftpGroup();
    QWidget *localGroup();
    QLayout *localScanPage();
    QLayout *miscellaneousPage();
    bool isRight();
    bool save();

    TSite &m_site;
    // The working copy that the editors are bound to; the stored options change only when save()
    // hands it over.
    TAuditOptions m_edited;
    zqVaxoNav::TSettingsPages *m_pages;
    QList<Inspectcfg::TMaskList *> m_lists;
    // Set by ftpGroup() and localGroup(); save() and isRight() use some of them without a null
    // test, so both must have run.
    QLineEdit *m_ftpServer = nullptr, *m_ftpStartDir = nullptr, *m_ftpStartFrom = nullptr, *m_localFolder = nullptr;
    zqStSkinCtrls::NoticeBar *m_failure;
};

} // namespace radovoz
