/*
 * Treats one registry value as an object of a backup run. For each kind of run the entity may give
 * an order, which Execute looks up and apply turns into storing the value in the archive, setting
 * it or clearing it. Before a run changes the registry, saveUndo writes the former state to the
 * transaction log. PerformAction plays such logged entries back.
 */
#include "Vaultcommon/Signatures.h"
#include "Vaultengine/DataObject.h"
#include "Vaultengine/Databases.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using platform::Registry;

namespace Vaultengine {
namespace {

// A value of the registry as a text.
struct Value
{
    // These numbers go into the log as keytype and come back in PerformAction, so they must stay
    // as they are for logs already on disk.
    enum Type { String = 1, Binary = 3, DWord = 4 };
    int type;
    QString key, name;

    bool exists() const { return Registry::value(key, name).isValid(); }
    QString read() const
    {
        const QVariant value = Registry::value(key, name);
        return type == Binary ? QString::fromLatin1(value.toByteArray().toHex().toUpper()) : value.toString();
    }
    void write(QString text) const
    {
        if (!Registry::exists(key) && key.compare(zqBase::RegCoreKey(), Qt::CaseInsensitive) != 0) // a new home lacks even that one
            return;
        if (type == Binary) {
            // Separators go out, and an odd last digit is dropped: A1-B2-C becomes A1B2, two
            // bytes.
            text.remove(QRegularExpression(u"[^0-9A-F]"_s));
            Registry::setValue(key, name, QByteArray::fromHex(text.first(text.size() / 2 * 2).toLatin1()));
        } else {
            Registry::setValue(key, name, type == DWord ? QVariant(text.toInt()) : QVariant(text));
        }
    }
};

// "REGVALUE": a value that belongs with the data files. The entity says for each kind of run what becomes of it.
class TdbmRegistry : public TdbmCustomObject
{
public:
    TdbmRegistry(TdbmContext &context, const InamedValues &entity) : TdbmCustomObject(context, entity), m_group(entity.GetValue("group").toString())
    {
        const QString root = u"software\\sorvane"_s, type = entity.GetValue("keytype").toString().toUpper();
        QString path = entity.GetValue("valuename").toString();
        if (path.startsWith(root, Qt::CaseInsensitive))
            path.replace(0, root.size(), zqBase::RegSorvaneRoot());
        // The last part of the path is the name, the rest the key: software\sorvane\Core\Port
        // gives Port under Core of the current root. An unknown type counts as a string.
        m_value = {type == u"DWORD" ? Value::DWord : type == u"BINARY" ? Value::Binary : Value::String, path.section(u'\\', 0, -2), path.section(u'\\', -1)};
        for (const auto &[action, name] : {std::pair(Backup, "backup"), {Restore, "restore"}, {Optimize, "optimize"}, {Validate, "validate"}})
            m_orders.insert(action, entity.GetValue(name).toString());
    }

    void Execute(int actions) override
    {
        // A run may combine several kinds. A *delete* order lets the loop go on to a later kind,
        // while any other order ends it, even if the group isn't marked.
        for (const auto [action, order] : m_orders.asKeyValueRange()) {
            if (!(actions & action) || order.isEmpty())
                continue;
            if (order.compare(u"*delete*", Qt::CaseInsensitive) != 0)
                return apply(order);
            if (m_context.IsGroupMarked(m_group)) {
                LogText(tr("Clearing the %1 value...").arg(m_name));
                clearValue();
                LogOk();
            }
        }
    }

    void PerformAction(zqxml::TXmlNode action) override
    {
        // The value comes from the log entry, not from m_value, so the undo hits what was changed
        // even if the entity has been altered since.
        const Value value{action.GetAttrValue("keytype").toInt(), action.GetAttrValue("keyname"), action.GetAttrValue("valuename")};
        if (action.IsElement("delete_value"))
            Registry::removeValue(value.key, value.name);
        else if (action.IsElement("set_value"))
            value.write(action.GetAttrValue("value"));
    }

private:
    void apply(const QString &order)
    {
        const auto begins = [&](QStringView word) { return order.startsWith(word, Qt::CaseInsensitive); };
        if (begins(u"*store tag*")) {
            LogText(tr("Storing the %1 value...").arg(m_name));
            // The order's first 11 characters are *store tag* itself, and what follows is the
            // attribute's name. Unlike the orders below, this one doesn't ask whether the group is
            // marked.
            if (const auto archive = m_context.GetArchive())
                archive->SetAttrValue(order.sliced(11), m_value.read());
            return LogOk();
        }
        if (!m_context.IsGroupMarked(m_group))
            return;
        LogText(tr("Assigning the %1 value...").arg(m_name));
        if (order.toLower() == u"*date*") {
            assignValue(QDate::currentDate().toString(u"yyyyMMdd"));
        } else if (order.toLower() == u"*dbident*") {
            assignValue(QString::fromLatin1(IdentityBytes(SigningIdentity(m_context)).toHex().toUpper()));
        } else if (begins(u"*set tag*")) {
            const auto archive = m_context.GetArchive() ? m_context.GetArchive() : m_context.GetTemplates();
            // Nine characters for *set tag*, then the attribute's name. An empty attribute clears
            // the value instead of writing an empty text.
            const QString text = archive->GetAttrValue(order.sliced(9));
            text.isEmpty() ? clearValue() : assignValue(text);
        } else {
            assignValue(order);
        }
        LogOk();
    }

    void saveUndo()
    {
        // A value that exists is logged with its content, one that doesn't with delete_value, so
        // undoing a creation removes it again.
        Attributes undo{{"keytype", QString::number(m_value.type)}, {"keyname", m_value.key}, {"valuename", m_value.name}};
        if (m_value.exists())
            undo.insert("value", m_value.read());
        log().AddAction(TdbmTransactionLog::Rollback, m_value.exists() ? "set_value" : "delete_value", undo);
        log().Save();
    }

    void assignValue(const QString &text)
    {
        if (m_value.type == Value::DWord && text.toInt() == 0 && m_value.name.toLower() == u"dbrevision")
            LogText(u"-- Warning! ZERO in reg (%1; %2=%3) --- "_s.arg(m_value.key, m_value.name, text));
        // With the undo saved first, a run killed between the two lines can still be rolled back;
        // the other order would lose the old value.
        saveUndo();
        m_value.write(text);
    }

    void clearValue()
    {
        if (!m_value.exists())
            return;
        saveUndo();
        Registry::removeValue(m_value.key, m_value.name);
    }

    QString m_group;
    Value m_value;
    QMap<Action, QString> m_orders;
};

} // namespace

std::unique_ptr<TdbmCustomObject> NewRegistryValue(TdbmContext &context, const InamedValues &entity)
{
    return std::make_unique<TdbmRegistry>(context, entity);
}

} // namespace Vaultengine
