#pragma once
// Runs a search profile: asks its engines for its keywords and for pages that name its competitors, and adds the sites to the project.
// What an earlier search has found for an engine and phrase is outdated only when the new answer is complete.
#include "Allycore/Worker.h"

namespace Allycore {

class TSearchEngine : public TPartnerWorker
{
    Q_OBJECT

public:
    TSearchEngine(int projectId, const QString &profileName, bool interactive)
        : m_project(projectId), m_profileName(profileName), m_interactive(interactive) {}

Q_SIGNALS:
    void OnDetails(const QString &phrase, const QString &engine, JXSEJobCmn::TSETaskState state);

private:
    void Execute() override;

    const int m_project;
    const QString m_profileName;
    const bool m_interactive;
};

} // namespace Allycore
