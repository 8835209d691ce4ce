/*
 * Looks up report texts in a gettext catalogue, which the constructor reads whole into a hash.
 * When the file doesn't exist the hash stays empty and texts come back as they were given. The
 * catalogue's header is kept under the empty text, and form takes the plural rule from there to
 * choose among the forms of an entry. ReportLanguage, apart from this, finds the language in the
 * settings.
 */
#include "jxReport/Translation.h"
#include "platform/objects/Text.h"
#include "platform/script/Script.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqVaxoUtils/uStorage.h"
#include <QFileInfo>
#include <QHash>
#include <QRegularExpression>
#include <QtEndian>

namespace jxReport {
namespace {

// The C library's gettext knows one language a process, so the catalogue is read here.
class Translation : public Object<IreportTranslation>
{
public:
    explicit Translation(const QString &language) : m_language(language)
    {
        const QString fileName = platform::programFile(QStringLiteral("Locale/%1/LC_MESSAGES/report.mo").arg(language));
        if (QFileInfo::exists(fileName))
            read(platform::readFile(fileName), fileName);
    }

    QString GetLanguage() const override { return m_language; }
    QString GetText(const QString &text) override { return translated(text, 0); }
    QString GetText(const QString &text, int number) override { return translated(text, form(number)); }

private:
    void read(const QByteArray &file, const QString &fileName)
    {
        const auto number = [&](qsizetype at) {
            if (at < 0 || at + 4 > file.size())
                throw Exception(tr("The file %1 is damaged").arg(fileName));
            return m_swapped ? qFromBigEndian<quint32>(file.data() + at) : qFromLittleEndian<quint32>(file.data() + at);
        };
        // m_swapped is still false here, so the number is read as little-endian. If it comes out
        // with its bytes reversed, the file is big-endian, and the next check reads it again in
        // that order.
        m_swapped = number(0) == 0xDE120495;
        if (number(0) != 0x950412DE)
            throw Exception(tr("The file %1 is damaged").arg(fileName));
        // An entry takes 8 bytes, the length and then the position: index 2 of a table at 28 is
        // read from 44 and 48.
        const auto text = [&](quint32 table, quint32 index) {
            const qsizetype entry = table + qsizetype(index) * 8;
            const qsizetype length = number(entry), start = number(entry + 4);
            if (start + length > file.size())
                throw Exception(tr("The file %1 is damaged").arg(fileName));
            return file.mid(start, length);
        };
        for (quint32 i = 0, count = number(8); i < count; ++i) {
            // constData ends at the first NUL, so the key is the singular alone. The translation
            // is split at its NULs into one text per plural form.
            const QByteArray original = text(number(12), i); // with its plural behind a NUL
            m_texts[QString::fromUtf8(original.constData())] = QString::fromUtf8(text(number(16), i)).split(QChar(u'\0'));
        }
    }

    QString translated(const QString &text, int form) const
    {
        if (text.isEmpty())
            return text; // the catalogue has its header there
        const QStringList forms = m_texts.value(text);
        // A form the entry doesn't have falls back to the first. An unknown text has no forms, so
        // found is empty and the original is returned.
        const QString found = form < forms.size() ? forms[form] : forms.value(0);
        // Some stand in a page as they are, and the catalogue may come from anybody's backup.
        static const QRegularExpression script("<(?:script|[a-z/!?][^>]*(?:=|$))", QRegularExpression::CaseInsensitiveOption);
        return found.isEmpty() || found.contains(script) ? text : found;
    }

    // The header's rule is an expression of C, which JavaScript reads as well: "plural=n%10==1 && n%100!=11 ? 0 : 1;"
    int form(int number)
    {
        static const QRegularExpression rule("plural\\s*=([^;\\n]*)");
        const QString expression = rule.match(m_texts.value(QString()).value(0)).captured(1);
        // Without a rule, 1 takes form 0 and every other number form 1.
        if (expression.trimmed().isEmpty())
            return number != 1;
        platform::Script script;
        script.timeLimit = std::chrono::seconds(1);
        script.set("n", std::abs(number));
        // The plus makes a number of a rule that yields true or false: "n != 1" gives 1 for 3.
        // With the rule above, 21 gives 0 and 11 gives 1. A negative result becomes 0, as it is
        // used as an index.
        return qMax(0, script.evaluate(u'+' + QStringLiteral("(%1)").arg(expression)).toInt());
    }

    const QString m_language;
    QHash<QString, QStringList> m_texts;
    bool m_swapped = false;
};

} // namespace

QString ReportLanguage(int project)
{
    zqVaxoUtils::TZQStorage storage;
    QString language = storage.ReadVariant("KERNEL", "reports.locale.default").toString();
    if (language.isEmpty())
        language = QStringLiteral("en");
    const QString own = project ? storage.ReadVariant(project, "KERNEL", "reports.locale", language).toString() : language;
    // A project setting that is empty leads to "en", not to the general default.
    return own.isEmpty() ? QStringLiteral("en") : own;
}

Ref<IreportTranslation> NewTranslation(const QString &language)
{
    return std::make_shared<Translation>(language);
}

} // namespace jxReport
