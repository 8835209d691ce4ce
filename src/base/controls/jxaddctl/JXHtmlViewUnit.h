#pragma once
// The HTML view of tool windows: what can't be loaded is replaced by its error.
//
//     auto status = new TJXHTMLViewer([this](const QString &address) { follow(address); });
//     status->JXLoadFromFile(platform::programFile("Templates/Docframe/_nodata.html"));
#include "zqHtmlPreview/HtmlView.h"

namespace jxaddctl {

class TJXHTMLViewer : public zqHtmlPreview::HtmlView
{
public:
    using HtmlView::HtmlView;

    void JXLoadFromFile(const QString &fileName);
};

} // namespace jxaddctl
