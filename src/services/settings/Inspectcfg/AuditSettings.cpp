/*
 * Loads and saves the audit's record as one group of stored values, and holds the calculations
 * that go with it: the script masks in force, the table of connection speeds and the clock text.
 * On the way to the store lists become comma texts; on the way back the record itself shows which
 * texts are lists.
 */
#include "Inspectcfg/AuditSettings.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"

namespace Inspectcfg {

QStringList TAuditGenReg::ScriptSearchMask() const
{
    if (!ScriptAdvanced)
        return ScriptSearchSimple;
    QStringList expressions;
    for (const QString &expression : ScriptSearchAdv)
        expressions += PlainExpression(expression);
    return expressions;
}

// Cuts the four characters only at the very start. PCRE, on which QRegularExpression is built, has
// no such option and would refuse the expression.
QString PlainExpression(QString expression)
{
    return expression.startsWith(u"(?g)") ? expression.remove(0, 4) : expression;
}

TAuditGenReg Registry2Record()
{
    try {
        TAuditGenReg record;
        // The record starts with its defaults and also serves as the model by which WithLists()
        // knows the lists.
        TakeValues(record, ReadGroup(0, PluginName));
        return record;
    } catch (const Exception &) {
        throw Exception(tr("Unable to read configuration. Please press \"Options\" in the bottom right of the screen and check that the "
                           "settings are correct, or restart Radovoz. If the error persists, back up your data files and reinstall Sorvane."));
    }
}

void Record2Registry(const TAuditGenReg &record)
{
    try {
        WriteGroups(0, {{PluginName, ValuesOf(record)}});
    } catch (const Exception &) {
        throw Exception(tr("Unable to save configuration. Please press \"Options\" in the bottom right of the screen and check that the "
                           "settings are correct, or restart Radovoz. If the error persists, back up your data files and reinstall Sorvane."));
    }
}

QString PathToRepTpl()
{
    return platform::programFile(QStringLiteral("Templates/Radovoz"));
}

QList<TSpeed> SpeedTable()
{
    // The place in this table is what SlowPageSpeed stores, so a new line in the middle would
    // change the meaning of saved settings. The last number is the rate divided by eight: 56 Kbps
    // give 7. The default place 8 is the line with 256.
    return {{"19.2K", tr("19.2 Kbps"), 2.4},
            {"28.8K", tr("28.8 Kbps"), 3.6},
            {"33.6K", tr("33.6 Kbps"), 4.2},
            {"56K", tr("56 Kbps"), 7},
            {"64K", tr("64 Kbps"), 8},
            {"128K (ISDN)", tr("128 Kbps"), 16},
            {"144K (IDSL)", tr("144 Kbps"), 18},
            {"1.544M (HDSL, T1)", tr("1.544 Mbps"), 193},
            {"2.048M (HDSL, E1)", tr("2.048 Mbps"), 256},
            {"8M (ADSL)", tr("8 Mbps"), 1024},
            {"34M (E3)", tr("34 Mbps"), 4352},
            {"45M (T3)", tr("45 Mbps"), 5760},
            {"52M (VDSL)", tr("52 Mbps"), 6656}};
}

TSpeed ConnectionSpeed(int index)
{
    const QList<TSpeed> speeds = SpeedTable();
    // With 13 lines, -1 gives the first and 20 the last, so a damaged stored number can't reach
    // outside the list.
    return speeds[std::clamp(index, 0, int(speeds.size()) - 1)];
}

QString FormatClock(qint64 seconds)
{
    // Hours don't wrap at a day: 93720 seconds are 26 hours and 2 minutes.
    return QString::asprintf("%02lld:%02lld:%02lld", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

QVariantMap WithCommaTexts(QVariantMap values)
{
    for (QVariant &value : values) {
        if (value.userType() == QMetaType::QStringList)
            value = Crawlcommon::CommaText(value.toStringList());
    }
    return values;
}

QVariantMap WithLists(QVariantMap values, const QVariantMap &model)
{
    for (auto value = values.begin(); value != values.end(); ++value) {
        // A stored text doesn't show whether it was a list, hence the model. A key that the model
        // lacks gives an invalid type there, and its value stays as it is.
        if (model.value(value.key()).userType() == QMetaType::QStringList)
            *value = Crawlcommon::SplitCommaText(value->toString());
    }
    return values;
}

} // namespace Inspectcfg
