#pragma once
// Pages as they lie on the user's disk, before their server has run them.
#include <QString>
#include <functional>

namespace zqUTF {

// What the server runs, "<?php … ?>", "<% … %>", or fills in, "{{ … }}", "{% … %}", a template's comments and a generator's lines at the top are
// none of the page's markup. Here letters stand in its place, so that all else keeps its own; or blanks, where nobody is to read them.
QString MarkupOf(const QString &page, QChar filling = u'x');

// Changes the text around such code.
QString AroundCode(const QString &text, const std::function<QString(const QString &part)> &change);

} // namespace zqUTF
