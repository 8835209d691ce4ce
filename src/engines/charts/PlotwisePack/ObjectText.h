#pragma once
// The text form in which charts, themes and chart settings are stored:
//
//     object TXChartSerialization
//       Axes.LeftAxis.Visible = False
//       SeriesListColl = <
//         item
//           Series.SeriesTitle = 'Visits'
//         end>
//       SeriesPalette = {
//         07000000…}
//     end
//
// What has fields() is written by its paths. Values that a new object has as well are left out.
#include "PlotwiseImpl/Elements.h"
#include <QHash>

namespace PlotwisePack {

using namespace PlotwiseImpl;

struct StoredObject
{
    struct Value
    {
        QString path, text;
        QByteArray bytes{};
        QList<StoredObject> items{};
    };
    QString className, name;
    QList<Value> values;

    const Value *Find(const QString &path) const;
    QByteArray Write() const;
    static StoredObject Read(const QByteArray &text); // throws when it isn't complete
};

// Single values; what doesn't fit throws.
QString toText(bool value);
QString toText(int value);
QString toText(double value);
QString toText(const QString &value);
QString toText(const QColor &value);
QString toText(QFont::Weight value);
QString toText(Qt::Alignment value);
QString toText(Qt::PenStyle value);
void fromText(const QString &text, bool &value);
void fromText(const QString &text, int &value);
void fromText(const QString &text, double &value);
void fromText(const QString &text, QString &value);
void fromText(const QString &text, QColor &value);
void fromText(const QString &text, QFont::Weight &value);
void fromText(const QString &text, Qt::Alignment &value);
void fromText(const QString &text, Qt::PenStyle &value);

// Calls `leaf` with the path and each single value of the object.
template<class T, class Leaf>
void visitValues(const QString &path, T &value, Leaf &&leaf)
{
    const auto inner = [&](const char *name, auto &field) {
        visitValues(path.isEmpty() ? QString::fromLatin1(name) : path + '.' + QLatin1String(name), field, leaf);
    };
    if constexpr (std::is_same_v<T, QPen>) {
        QColor color = value.color();
        int width = value.width();
        Qt::PenStyle style = value.style();
        inner("Color", color);
        inner("Style", style);
        inner("Width", width);
        value.setColor(color);
        value.setWidth(width);
        value.setStyle(style);
    } else if constexpr (requires { value.fields(inner); }) {
        value.fields(inner);
    } else {
        leaf(path, value);
    }
}

// Values that differ from those of `standard`, a new object of the same kind.
template<class T>
void writeProperties(StoredObject &stored, const QString &prefix, T &object, T &&standard)
{
    QHash<QString, QString> usual;
    visitValues(prefix, standard, [&](const QString &path, const auto &value) { usual[path] = toText(value); });
    visitValues(prefix, object, [&](const QString &path, const auto &value) {
        const QString text = toText(value);
        const auto found = usual.constFind(path);
        if (found == usual.constEnd() || *found != text)
            stored.values.append({path, text});
    });
}

// Names that this version doesn't know are skipped.
template<class T>
void readProperties(const StoredObject &stored, const QString &prefix, T &object)
{
    visitValues(prefix, object, [&](const QString &path, auto &value) {
        if (const StoredObject::Value *found = stored.Find(path))
            fromText(found->text, value);
    });
}

} // namespace PlotwisePack
