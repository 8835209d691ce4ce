#pragma once
// What a branding profile will look like to a client. The report engine makes the pages; nothing is written to disk.
#include "Clientcore/Profile.h"
#include "zqHtmlPreview/HtmlView.h"

namespace clients {

class TreportPreviewHTML : public zqHtmlPreview::HtmlView
{
public:
    enum Template { Report, Controls };
    explicit TreportPreviewHTML(Template shown);

    void ShowProfile(const Clientcore::TProfile &loaded); // as soon as it can be seen

protected:
    void showEvent(QShowEvent *event) override;

private:
    void buildPreview();

    const Template m_template;
    std::optional<Clientcore::TProfile> m_waiting;
};

QStringList ReportStyleNames(); // as profiles name them: "default"

} // namespace clients
