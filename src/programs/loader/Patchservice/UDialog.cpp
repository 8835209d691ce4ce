#include "Patchcommon/ProgressWindow.h"
#include "Patchservice/UCommonUnit.h"
#include "zqUtils/CommaText.h"
#include <QPushButton>

namespace Patchservice {
namespace {

using Box = QMessageBox;

Box::Icon iconNumber(int number)
{
    return QList{Box::NoIcon, Box::Critical, Box::Question, Box::Warning, Box::Information}.value(number);
}

class TUDialog : public Object<IUDialog>
{
public:
    Button ShowMsgBox(const QString &text, const QString &caption, int msgType) override
    {
        Trace trace("UDialog", "ShowMsgBox", QString("Text=%1 Caption=%2 MsgType=%3").arg(text, caption, QString::number(msgType)));
        const QList<Box::StandardButtons> choices{Box::Ok, Box::Ok | Box::Cancel, Box::Abort | Box::Retry | Box::Ignore, Box::Yes | Box::No | Box::Cancel,
                                                  Box::Yes | Box::No, Box::Retry | Box::Cancel};
        const Box::StandardButton pressed = Patchcommon::Say(iconNumber(msgType / 16 % 16), caption, text, choices.value(msgType % 16, Box::Ok));
        const qsizetype number = QList{Box::Ok, Box::Cancel, Box::Abort, Box::Retry, Box::Ignore, Box::Yes, Box::No}.indexOf(pressed);
        return trace.Result(number < 0 ? Cancel : Button(number + 1));
    }

    QString ShowCustomMsgBox(const QString &text, const QString &caption, IcoType icon, const QString &buttons, const QString &defButton) override
    {
        Trace trace("UDialog", "ShowCustomMsgBox",
                    QString("Text=%1 Caption=%2 MsgType=%3 Buttons=%4 DefButton=%5").arg(text, caption, QString::number(icon), buttons, defButton));
        QString pressed;
        Patchcommon::ShowBox([&](Box &box) {
            box.setIcon(iconNumber(icon - ErrorIcon + 1));
            box.setWindowTitle(caption);
            box.setText(text);
            for (const QString &name : zqUtils::SplitCommaText(buttons)) {
                QPushButton *button = box.addButton(name, Box::ActionRole);
                QObject::connect(button, &QPushButton::clicked, [&pressed, name] { pressed = name; });
                if (name == defButton)
                    box.setDefaultButton(button);
            }
            box.addButton(Box::Close)->hide(); // or the box couldn't be closed
            box.exec();
        });
        return trace.Result(pressed);
    }
};

const auto entry = Serves<IUDialog, TUDialog>();

} // namespace
} // namespace Patchservice
