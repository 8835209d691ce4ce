#pragma once
// HTML templates of the tools: attributes such as render_href=": 'http://' + option" are scripts that make the page.
//
//     using Render = QByteArray(const QString &fileName, const Ref<IreportTranslation> &translation);
//     const QByteArray page = platform::exported<Render>("jxReport", "RenderHTMLFile")(fileName, translation);
//
//     <b render_nodetext=": _('Links')">…</b>   the element's text; what MakeRenderAttr("nodetext", "Links") gives
//     <b render_html=": '<i>' + n + '</i>'"/>    its content, without scripts
//     <a render_title=": 'a' + 'b'"/>            any other attribute
//
// The translation may be none. Scripts have `utils`, _(), format() and 'a %s'.format(x).
#include "jxReport/Translation.h"
#include <QByteArray>

extern "C" {
QByteArray RenderHTMLFile(const QString &fileName, const Ref<jxReport::IreportTranslation> &translation);
QByteArray RenderHTMLStr(const QByteArray &source, const Ref<jxReport::IreportTranslation> &translation);
QString MakeRenderAttr(const QString &name, const QString &text); // to be put into a tag
Ref<jxReport::IreportTranslation> NewGnuGettextInstance(int project); // into the language of the project's reports
}
