#include "scheduler/Common.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqdlgs/TypedText.h"
#include <QCheckBox>
#include <QPlainTextEdit>
#include <QRegularExpression>

namespace scheduler {

Ref<Timetabstub::IScheduler> engine()
{
    const auto engine = core::manager<Timetabstub::IScheduler>("Timetabler");
    if (!engine)
        throw Exception(tr("The scheduler is not installed."));
    return engine;
}

QString projectName(const Timetabstub::ITaskDefinition &definition)
{
    const auto site = definition.Site();
    return site ? zqVaxoCtrls::ProjectCaptions()[site->GetId()] : QString();
}

QPlainTextEdit *memo(QString &value)
{
    auto *edit = new QPlainTextEdit(value);
    edit->setTabChangesFocus(true);
    QObject::connect(edit, &QPlainTextEdit::textChanged, edit, [edit, &value] { value = edit->toPlainText(); });
    zqdlgs::LimitLength(edit, LongestText);
    return edit;
}

void allow(QCheckBox &choice, bool possible, bool &withheld)
{
    withheld |= choice.isChecked();
    choice.setChecked(possible && withheld);
    withheld &= !possible;
}

// Fills it in one pass, so that nothing in a value is taken for a mark.
static QString filled(const QString &page, const PageValues &values)
{
    static const QRegularExpression mark(QStringLiteral(R"(<!-- IF ([\w ]+) START -->(.*?)<!-- IF \1 END -->|%(\w+)%)"),
                                         QRegularExpression::DotMatchesEverythingOption);
    QString result;
    qsizetype done = 0;
    for (const auto &found : mark.globalMatch(page)) {
        result += QStringView(page).sliced(done, found.capturedStart() - done);
        if (found.hasCaptured(3))
            result += values.value(found.captured(3), found.captured());
        else if (!values.value(found.captured(1)).isEmpty())
            result += filled(found.captured(2), values);
        done = found.capturedEnd();
    }
    return result + page.mid(done);
}

void showPage(zqHtmlPreview::HtmlView &view, const QString &fileName, PageValues values)
{
    const QString folder = platform::programFile("Templates/scheduler");
    values["TEMPLATE_ROOT"] = folder.toHtmlEscaped() + '/';
    try {
        view.setHtml(filled(QString::fromUtf8(platform::readFile(folder + '/' + fileName)), values), folder);
    } catch (const Exception &error) {
        view.setHtml("<font color=\"#FF0000\">" + error.text().toHtmlEscaped() + "</font>");
    }
}

} // namespace scheduler
