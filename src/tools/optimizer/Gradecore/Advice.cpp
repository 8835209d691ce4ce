/*
 * Turns measured values into advice. judge() picks one of a rule's three messages for a value;
 * Advise() passes over the parameters below a faulty one and puts the rule's figures into the
 * chosen text.
 */
#include "Gradecore/Advice.h"
#include "Gradecommon/AnReport.h"
#include "Gradecore/ReportText.h"

using namespace Qt::StringLiterals;

namespace Gradecore {

// None: the value is a text, and says nothing that a rule could judge.
static const TMessage *judge(const TRule &rule, QString value)
{
    // A MinValue of 0 asks for a no, any other for a yes: a yes under 0 is TooLow, and so is a no
    // under 1.
    const bool yes = value.startsWith(TI2_YES) || value == TAG_PRESENT;
    if (yes || value.startsWith(TI2_NO) || value == TAG_MISSING)
        return rule.MinValue == (yes ? 0 : 1) ? &rule.TooLow : &rule.Within;
    bool isNumber = false;
    const double number = value.remove(u'%').toDouble(&isNumber);
    if (!isNumber)
        return nullptr;
    // A MaxValue below MinValue means that there is no upper limit.
    if (number > rule.MaxValue && rule.MaxValue >= rule.MinValue)
        return &rule.TooHigh;
    return number < rule.MinValue ? &rule.TooLow : &rule.Within;
}

QList<TAdvice> Advise(const TdmSeData &rules, const TAnalyseValues &values)
{
    QList<TAdvice> advice;
    QSet<QString> faulty;
    QString area;
    for (const TParameter &parameter : rules.Parameters) {
        if (parameter.ParType != TParameter::Measured)
            area = parameter.Name;
        // A skipped parameter is added as well, so that its own children are skipped in turn.
        // Parents must precede their children in Parameters.
        if (faulty.contains(parameter.Parent)) {
            faulty += parameter.ParId;
            continue;
        }
        const auto rule = rules.Rules.constFind(parameter.ParId);
        const QString value = values.value(parameter.ParId);
        const TMessage *message = rule == rules.Rules.cend() ? nullptr : judge(*rule, value);
        if (!message)
            continue;
        const bool isFault = message != &rule->Within;
        // Noted before the text is checked: a fault without a message still silences its children.
        if (isFault)
            faulty += parameter.ParId;
        if (message->Id.isEmpty() || message->Text.trimmed().isEmpty())
            continue;
        const auto shown = [](double number) { return LocalNumber(QString::number(number)); };
        const QString text = Gradecommon::SetParValues(shown(rule->MinValue), shown(rule->MaxValue),
                                                       shown((rule->MinValue + rule->MaxValue) / 2), LocalNumber(Finding(value)),
                                                       message->Text.trimmed());
        advice.append({parameter.ParId, area, {message->Id, text}, isFault});
    }
    return advice;
}

} // namespace Gradecore
