#include "Gradecommon/AnData.h"
#include "core/Fields.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqwtool/Grammarengine.h"

using namespace Qt::StringLiterals;

namespace Gradecommon {

static const QString Group = u"Optimization"_s, Name = u"Optimization Settings"_s;

static QString toText(const QVariant &value)
{
    if (value.typeId() == QMetaType::Bool)
        return value.toBool() ? u"True"_s : u"False"_s;
    if (value.typeId() == QMetaType::QStringList)
        return u'[' + value.toStringList().join(u", "_s) + u']';
    return value.toString();
}

static QVariant fromText(const QString &text)
{
    if (!text.startsWith(u'[') || !text.endsWith(u']'))
        return text;
    QStringList items = text.sliced(1).chopped(1).split(u',', Qt::SkipEmptyParts);
    for (QString &item : items)
        item = item.trimmed();
    return items;
}

TAnSettings GetAnSettings()
{
    const QString text = QString::fromUtf8(zqVaxoUtils::TZQStorage().ReadStream(Group, Name).value_or(QByteArray()));
    QVariantMap values;
    for (const QString &line : text.split(u'\n'))
        if (const auto equals = line.indexOf(u'='); equals > 0)
            values.insert(line.first(equals).trimmed(), fromText(line.sliced(equals + 1).trimmed()));
    TAnSettings settings;
    core::writeFields(settings, values);
    return settings;
}

void WriteSettingsToDB(const TAnSettings &settings)
{
    const QVariantMap values = core::readFields(settings), defaults = core::readFields(TAnSettings());
    QString text = u"object TAnSettings\n"_s;
    for (auto it = values.cbegin(); it != values.cend(); ++it)
        if (it.value() != defaults.value(it.key()))
            text += u"  "_s + it.key() + u" = "_s + toText(it.value()) + u'\n';
    text += u"end\n"_s;
    if (!zqVaxoUtils::TZQStorage().WriteStream(Group, Name, text.toUtf8()))
        throw Exception(tr("The settings of the page analysis could not be stored"));
}

void SubscribeGrammar()
{
    const TAnSettings settings = GetAnSettings();
    zqwtool::SetUseMorphoGlobal(settings.UseMorpho);
    zqwtool::SetDictionariesGlobal(settings.Dictionaries);
}

QString MorphoString()
{
    return zqwtool::gUseMorpho() ? u"Morpho On"_s : u"Morpho Off"_s;
}

void Lst2jxTbl(const CheckedList &list, const Ref<jxFactory::IjxTable> &table)
{
    if (!table)
        return;
    for (auto it = list.cbegin(); it != list.cend(); ++it) {
        const auto row = table->AddRow();
        row->SetValue(u"value"_s, it.key());
        row->SetValue(u"checked"_s, it.value());
    }
}

bool jxRow2Lst(CheckedList &list, jxFactory::IjxRow &row, bool update)
{
    const QString value = row.GetValue(u"value"_s).toString();
    const QVariant checked = row.GetValue(u"checked"_s);
    if (value.isEmpty())
        return false;
    const bool isNew = !list.contains(value);
    if (isNew)
        list.insert(value, checked.isNull() || checked.toBool());
    else if (update && !checked.isNull())
        list[value] = checked.toBool();
    return isNew;
}

int jxTbl2Lst(CheckedList &list, const Ref<jxFactory::IjxTable> &table, bool keep)
{
    if (!keep)
        list.clear();
    int added = 0;
    for (auto row = table ? table->FirstRow() : nullptr; row; row = row->NextRow())
        added += jxRow2Lst(list, *row, keep);
    return added;
}

} // namespace Gradecommon
