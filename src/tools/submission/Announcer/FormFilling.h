#pragma once
#include "Announcetask/ProjectData.h"
#include "zqie/Browser.h"

namespace Announcer {

// What goes into the fields of a directory's form.
struct TFormFiller
{
    TFormFiller(const Announcetask::TProjectData &project, const QString &submissionPage, const Announcetask::TSubData *engine = nullptr);
    std::optional<QString> operator()(const zqie::BrowserView::FormField &field) const;

private:
    QString filled(const QString &text) const;

    QString m_host, m_siteUrl;
    QHash<QString, QString> m_values, m_script; // by names in lower case
    bool m_isWanted = true;
};

} // namespace Announcer
