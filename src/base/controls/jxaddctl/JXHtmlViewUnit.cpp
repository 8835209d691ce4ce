/*
 * Turns an exception from loading into red text in the view, escaped so that a < in the message
 * isn't read as markup.
 */
#include "jxaddctl/JXHtmlViewUnit.h"
#include "platform/objects/Exception.h"

namespace jxaddctl {

void TJXHTMLViewer::JXLoadFromFile(const QString &fileName)
{
    try {
        LoadFromFile(fileName);
    } catch (const Exception &error) {
        setHtml("<font color=\"#FF0000\">" + error.text().toHtmlEscaped() + "</font>");
    }
}

} // namespace jxaddctl
