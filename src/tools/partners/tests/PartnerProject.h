#pragma once
// A project of the tool for one test, gone with its sites afterwards.
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allyscout/PartnerTab.h"

struct PartnerProject : Allyscout::TProject
{
    explicit PartnerProject(const QString &url = "http://www.tea.test/")
    {
        static int last = 9000;
        GlobalId = ++last;
        Url = url;
        Id = Allycore::OpenProject(GlobalId, Url);
    }
    ~PartnerProject() { Allycore::DeleteProject(GlobalId); }
    PartnerProject(const PartnerProject &) = delete;

    int add(const QString &site, int status = Allycore::ssNotReviewed) const { return Allycore::AddSite(Id, site, status, true, true); }
};
