// Makes a memory table that ships (.qmt) from a text with tabs between its values:
//
//     MakeTable Robots.qmt Robots.tsv
//
// The first line names the fields with their types: ID:integer  Spider:text  Suggest:boolean  Density:number  Icon:file.
// An empty value is Null; \n and \t stand for a new line and a tab; files are named relative to the text.
#include "platform/system/Files.h"
#include "zqExport/WrappedDataKBMT.h"
#include <QCoreApplication>
#include <QFileInfo>
#include <cstdio>

namespace {

QVariant value(const QString &text, const QString &type, const QString &folder)
{
    QVariant value = text;
    if (text.isEmpty())
        return QVariant::fromValue(nullptr);
    if (type == u"text")
        return QString(text).replace(QLatin1StringView("\\n"), QLatin1StringView("\n")).replace(QLatin1StringView("\\t"), QLatin1StringView("\t"));
    if (type == u"file")
        return platform::readFile(folder + u'/' + text);
    const int wanted = type == u"integer" ? QMetaType::LongLong : type == u"number" ? QMetaType::Double : type == u"boolean" ? QMetaType::Bool : 0;
    if (!wanted || !value.convert(QMetaType(wanted)))
        throw Exception(QStringLiteral("\"%1\" is no value of the type \"%2\"").arg(text, type));
    return value;
}

zqExport::MemoryTable table(const QString &fileName)
{
    zqExport::MemoryTable table;
    QStringList types;
    for (const QString &line : QString::fromUtf8(platform::readFile(fileName)).split(u'\n', Qt::SkipEmptyParts)) {
        const QStringList texts = line.split(u'\t');
        if (types.isEmpty()) {
            for (const QString &field : texts) {
                table.fields << field.section(u':', 0, 0);
                types << field.section(u':', 1);
            }
            continue;
        }
        if (texts.size() > types.size())
            throw Exception(QStringLiteral("More values than fields: %1").arg(line));
        table.rows.emplaceBack();
        for (int i = 0; i < types.size(); ++i)
            table.rows.last() << value(texts.value(i), types[i], QFileInfo(fileName).path());
    }
    return table;
}

} // namespace

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv); // platform::Application would fill the program folder of whoever builds
    const QStringList arguments = QCoreApplication::arguments();
    try {
        zqExport::KBMTSaveToFileEx(arguments.value(1), table(arguments.value(2)));
        return 0;
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s: %s\n", qPrintable(arguments.value(2)), error.what());
        return 1;
    }
}
