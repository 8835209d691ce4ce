/*
 * Turns charts, colour themes and palettes into bytes and back. Properties are kept in a
 * StoredObject as text under their paths, while points and palettes are packed as little-endian
 * binary beside them. Saving gathers the chart's values, puts the series in as nested objects and
 * writes the whole; loading parses it once, applies it to a scratch chart and then to the real
 * one. Copying is a save followed by a load. The binary readers compare counts with the bytes at
 * hand before they allocate, and throw when these do not fit.
 */
#include "PlotwisePack/ChartStream.h"
#include "PlotwisePack/ObjectText.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QDataStream>
#include <QScopedValueRollback>

namespace PlotwisePack {

namespace {

[[noreturn]] void damaged()
{
    throw Exception(tr("The stored chart data is damaged."));
}

// The length in UTF-16 units, then the units themselves: "Jan" takes 4 + 6 = 10 bytes. The byte
// order is the one that the caller has set on the stream.
void writeText(QDataStream &stream, const QString &text)
{
    stream << qint32(text.size());
    for (const QChar c : text)
        stream << quint16(c.unicode());
}

QString readText(QDataStream &stream)
{
    qint32 length = 0;
    stream >> length;
    // Checked before the text is allocated, so a damaged length cannot ask for gigabytes. Each
    // unit takes two bytes, hence the half.
    if (length < 0 || length > stream.device()->bytesAvailable() / 2)
        damaged();
    QString text(length, Qt::Uninitialized);
    for (QChar &c : text) {
        quint16 code;
        stream >> code;
        c = QChar(code);
    }
    return text;
}

QByteArray pointBytes(const QList<TXPoint> &points)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setByteOrder(QDataStream::LittleEndian);
    stream << qint32(points.size());
    for (const TXPoint &point : points) {
        stream << point.x << point.y;
        writeText(stream, point.label);
        writeText(stream, point.hint);
        // The format has no colours: a point without one stays invisible.
        stream << qint8(point.visible && point.color.alpha() > 0) << qint8(point.intermediate);
    }
    return bytes;
}

QList<TXPoint> readPoints(const QByteArray &bytes)
{
    QDataStream stream(bytes);
    stream.setByteOrder(QDataStream::LittleEndian);
    qint32 count = 0;
    stream >> count;
    // 26 bytes is the smallest point: two doubles of 8, two empty texts of 4 and two flags of 1. A
    // count of 1000 in 264 bytes fails here, as at most 10 points fit, before the list is
    // allocated.
    if (count < 0 || count > bytes.size() / 26)
        damaged();
    QList<TXPoint> points(count);
    for (TXPoint &point : points) {
        stream >> point.x >> point.y;
        point.label = readText(stream);
        point.hint = readText(stream);
        qint8 visible = 0, intermediate = 0;
        stream >> visible >> intermediate;
        point.visible = visible;
        point.intermediate = intermediate;
    }
    // A read past the end does not throw but sets the status, so one check after the loop covers
    // all points. Bytes left over count as damage too.
    if (stream.status() != QDataStream::Ok || !stream.atEnd())
        damaged();
    return points;
}

// The series are stored between the first two parts.
QList<StoredObject> storedSeries(const TXChart &chart)
{
    QList<StoredObject> items;
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        StoredObject &item = items.emplace_back();
        // Loading has to know the class before it can create the series and read the other values
        // into it.
        item.values.append({"ASeriesClass", toText(QString(chart.Series(i).ClassName()))});
        // The fresh Kind() brings the defaults of the series' own class, such as colorEachPoint
        // being on for a pie, rather than those of TXSeries.
        visitSeries(chart.Series(i), [&]<class Kind>(Kind &series) { writeProperties(item, "Series", series, Kind()); });
        if (chart.isDataSerialized)
            item.values.append({"Series.Data", {}, pointBytes(chart.Series(i).points)});
    }
    return items;
}

void apply(const StoredObject &stored, TXChart &chart)
{
    // Taken before readProperties() works on the chart, so the setting that the caller made
    // decides about the points, not one from the text.
    const bool withData = chart.isDataSerialized;
    readProperties(stored, {}, chart);
    if (const StoredObject::Value *palette = stored.Find("SeriesPalette"))
        chart.palette = LoadPalette(palette->bytes);
    const StoredObject::Value *collection = stored.Find("SeriesListColl");
    // Without stored series the chart keeps its own, and trend and average stay tied to them.
    if (!collection)
        return;
    // Trend and average hold only weak references, which can expire when Clear() drops the series.
    // Their names are noted first and looked up among the new series at the end.
    TXFunction *functions[] = {&chart.statistic.trend, &chart.statistic.avg};
    QStringList sources;
    for (const TXFunction *function : functions) {
        const auto source = function->appliesTo.lock();
        sources.append(source ? source->name : QString());
    }
    chart.Clear();
    for (const StoredObject &item : collection->items) {
        QString className;
        if (const StoredObject::Value *value = item.Find("ASeriesClass"))
            fromText(value->text, className);
        TXSeries &series = chart.NewSeries(className);
        visitSeries(series, [&](auto &kind) { readProperties(item, "Series", kind); });
        const StoredObject::Value *data = item.Find("Series.Data");
        if (data && withData)
            series.points = readPoints(data->bytes);
    }
    for (int i = 0; i < 2; ++i) {
        // A function that had no source, or whose name is not among the loaded series, ends up
        // without one.
        TXSeries *source = sources[i].isEmpty() ? nullptr : chart.SeriesByName(sources[i]);
        functions[i]->appliesTo = source ? source->weak_from_this() : std::weak_ptr<TXSeries>();
    }
}

void resetProperties(TXChart &chart)
{
    TXChart standard;
    StoredObject usual;
    // Takes the values of a new chart as text and reads them back through the same path as a
    // stored chart. The palette and the picture are set separately below; the series are not
    // touched.
    visitValues({}, standard, [&](const QString &path, const auto &value) { usual.values.append({path, toText(value)}); });
    readProperties(usual, {}, chart);
    chart.palette = standard.palette;
    chart.backImage.picture = {};
}

} // namespace

QByteArray SaveChart(const TXChart &chart)
{
    StoredObject stored{.className = "TXChartSerialization", .name = {}, .values = {}};
    writeProperties(stored, {}, const_cast<TXChart &>(chart), TXChart());
    if (const QList<StoredObject> series = storedSeries(chart); !series.isEmpty()) {
        qsizetype place = 0;
        // The series go in behind the leading "Gradient." values: at index 3 if there are three of
        // them, at 0 if there are none. apply() finds them by name.
        while (place < stored.values.size() && stored.values[place].path.startsWith("Gradient."))
            ++place;
        stored.values.insert(place, {"SeriesListColl", {}, {}, series});
    }
    if (!chart.palette.isEmpty())
        stored.values.append({"SeriesPalette", {}, SavePalette(chart.palette)});
    return stored.Write();
}

void LoadChart(TXChart &chart, const QByteArray &text, bool clearFirst)
{
    const StoredObject stored = StoredObject::Read(text);
    TXChart trial; // fails before the chart is touched
    apply(stored, trial);
    // Has to come after the trial: if it ran earlier, a text that fails would cost the chart its
    // settings.
    if (clearFirst)
        resetProperties(chart);
    apply(stored, chart);
}

void CopyChart(const TXChart &source, TXChart &target, bool withData, bool clearFirst)
{
    // Points are copied only if the source writes them and the target reads them, so both flags
    // are set for the time of the copy. The rollbacks restore them even when loading throws. The
    // source is changed for a moment despite its const, so it must not be an object defined as
    // const.
    QScopedValueRollback from(const_cast<TXChart &>(source).isDataSerialized, withData), to(target.isDataSerialized, withData);
    LoadChart(target, SaveChart(source), clearFirst);
    // The bytes do not contain the picture, and a reset during loading empties the target's, so it
    // is handed over last.
    target.backImage.picture = source.backImage.picture;
}

void ClearChart(TXChart &chart)
{
    resetProperties(chart);
    chart.Clear();
}

QByteArray SaveTheme(const TXChart &chart)
{
    StoredObject stored{.className = "TXChartSerialization", .name = {}, .values = {}};
    visitValues({}, const_cast<TXChart &>(chart), [&]<class Value>(const QString &path, const Value &value) {
        // Colours are picked by their type, not from a list of names, so a new QColor that
        // visitValues() reaches joins the theme by itself.
        if constexpr (std::is_same_v<Value, QColor>)
            stored.values.append({path, toText(value)});
    });
    if (!chart.palette.isEmpty())
        stored.values.append({"SeriesPalette", {}, SavePalette(chart.palette)});
    return stored.Write();
}

void LoadTheme(TXChart &chart, const QByteArray &text)
{
    const StoredObject stored = StoredObject::Read(text);
    const StoredObject::Value *palette = stored.Find("SeriesPalette");
    // Decoded before any colour is set, because a damaged palette throws and the chart must still
    // be unchanged then.
    const QList<QColor> colors = palette ? LoadPalette(palette->bytes) : TXChart::DefaultPalette();
    TXChart standard;
    QHash<QString, QColor> usual;
    const auto visitColors = [](TXChart &visited, auto &&visit) {
        visitValues({}, visited, [&]<class Value>(const QString &path, Value &value) {
            if constexpr (std::is_same_v<Value, QColor>)
                visit(path, value);
        });
    };
    visitColors(standard, [&](const QString &path, QColor &color) { usual[path] = color; });
    visitColors(chart, [&](const QString &path, QColor &color) {
        // First the default, then the stored colour over it, so nothing of the previous theme
        // shows through where the new one has a gap. A path that a standard chart lacks keeps its
        // present colour.
        color = usual.value(path, color);
        try {
            if (const StoredObject::Value *found = stored.Find(path))
                fromText(found->text, color);
        } catch (const Exception &) {
            // An unreadable colour keeps its default.
        }
    });
    chart.palette = colors;
}

void DefaultTheme(TXChart &chart)
{
    // Should a new chart have an empty palette, the theme holds none and LoadTheme() falls back to
    // DefaultPalette().
    LoadTheme(chart, SaveTheme(TXChart()));
}

QByteArray SavePalette(const QList<QColor> &palette)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setByteOrder(QDataStream::LittleEndian);
    stream << qint32(palette.size());
    for (const QColor &color : palette)
        stream << quint8(color.red()) << quint8(color.green()) << quint8(color.blue()) << quint8(0);
    return bytes;
}

QList<QColor> LoadPalette(const QByteArray &bytes)
{
    QDataStream stream(bytes);
    stream.setByteOrder(QDataStream::LittleEndian);
    qint32 count = 0;
    stream >> count;
    // The count has to agree with the size: 16 bytes need a count of 3. Empty input fails as well,
    // since the count reads as 0 while the division gives -1.
    if (count < 0 || count != (bytes.size() - 4) / 4)
        damaged();
    QList<QColor> palette;
    for (qint32 i = 0; i < count; ++i) {
        quint8 red, green, blue, unused;
        stream >> red >> green >> blue >> unused;
        palette.append(QColor(red, green, blue));
    }
    return palette;
}

} // namespace PlotwisePack
