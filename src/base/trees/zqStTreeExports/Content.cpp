/*
 * Turns a tree into the rows and cells that an export writes out. The constructor first lets the
 * tree catch up with posted changes, then records the visible columns in screen order and the rows
 * depth first with their levels. After that, cell() builds text, value, colours, link and picture
 * names for one row and column from the tree's cell and the options. Rows point into the tree, and
 * tree and options are held by reference, so both must outlive the object and the rows must stay
 * while it is used.
 */
#include "zqStTreeExports/Content.h"
#include "platform/network/SafeAddress.h"
#include "platform/system/Files.h"
#include "zqStSkinTree/CellExport.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/SliceStyleFactory.h"
#include <QCoreApplication>
#include <QCryptographicHash>
#include <QDir>

using namespace zqStSkins;
using namespace zqStSkinTree;

namespace zqStTreeExports {

TImageName PicturesInto(const QString &folder)
{
    // Copies of the function share one cache. Files are named by the MD5 of their PNG, so two
    // icons with different keys but equal pictures end in one file.
    return [folder, names = std::make_shared<QHash<qint64, QString>>()](const TNode &, int, const QIcon &picture) {
        if (const auto known = names->constFind(picture.cacheKey()); known != names->constEnd())
            return *known;
        const QByteArray png = PictureAsPng(picture);
        const QString name = QString::fromLatin1(QCryptographicHash::hash(png, QCryptographicHash::Md5).toHex()) + ".png";
        QDir().mkpath(folder);
        platform::writeFile(QDir(folder).filePath(name), png);
        return *names->insert(picture.cacheKey(), name);
    };
}

Content::Content(TTree &tree, const TExportOptions &options, bool withLinks, const TNode *start)
    : m_tree(tree), m_options(options), m_withLinks(withLinks)
{
    QCoreApplication::sendPostedEvents(&tree, QEvent::MetaCall); // changes that it would show with the next event
    for (int place = 0; place < tree.Header().count(); ++place)
        if (const int index = tree.Header().logicalIndex(place); !tree.isColumnHidden(index))
            columns.push_back(index);
    collect(start ? *start : *tree.Root(), 0);
}

void Content::collect(const TNode &parent, int level)
{
    for (const TNode *node : parent.shown()) {
        // Levels start at 0 below the start node, which isn't itself a row.
        rows.push_back({node, level});
        collect(*node, level + 1);
    }
}

const TColumn &Content::column(int index) const
{
    return m_tree.Items().columns()[size_t(index)];
}

QString Content::caption(int index) const
{
    const TColumn &shown = column(index);
    if (!shown.translate || !m_options.translator)
        return shown.caption;
    // What a header may shorten is our text, the rest are the user's names.
    return shown.shortens.isEmpty() ? m_options.translator(shown.caption)
                                    : QString(shown.caption).replace(shown.shortens, m_options.translator(shown.shortens));
}

QString Content::urlOf(const TNode &node, int column, const TCell &cell) const
{
    // A cell links when it has an address of its own or is drawn in the link style.
    if (!m_withLinks || (cell.link.isEmpty() && (cell.style.isEmpty() || getStyle(cell.style) != getStyle("link"))))
        return {};
    QString url;
    if (m_options.nodeUrl)
        m_options.nodeUrl(node, column, url);
    if (url.isEmpty() && column < m_options.urls.size())
        url = m_options.urls[column] + cell.text;
    // The first that IsSafeAddress() accepts counts, so a refused url falls back on the cell's own
    // link.
    for (const QString &address : {url, cell.link})
        if (platform::IsSafeAddress(address))
            return address.trimmed();
    return {};
}

static QString dateText(const QVariant &value, const QLocale &locale)
{
    return value.typeId() == QMetaType::QDate ? locale.toString(value.toDate(), QLocale::ShortFormat)
                                              : locale.toString(value.toDateTime(), QLocale::ShortFormat);
}

// The number that the user sees, for other readers: "1.234" links would be hardly more than one to them.
static QString numberText(const QString &shown, const QString &number, QLocale locale)
{
    if (locale == QLocale())
        return shown;
    if (!shown.contains(QLocale().groupSeparator())) // a year
        locale.setNumberOptions(QLocale::OmitGroupSeparator);
    // The decimals in number set the precision: "1234.50" gives two, "1234" none.
    return locale.toString(number.toDouble(), 'f', int(number.section(u'.', 1).size()));
}

ExportedCell Content::cell(const TNode &node, int index) const
{
    const TBaseVirtualTree &items = m_tree.Items();
    TCell cell = items.cell(node, index);
    ExportedCell out;
    out.day = TakeDay(cell, m_options.locale);
    out.text = cell.translate && m_options.translator ? m_options.translator(cell.text) : cell.text;
    // The day moves into the first line of the text and is emptied in out, so that it isn't
    // written twice.
    if (!cell.below.isEmpty())
        out.text = QString(out.text + u' ' + std::exchange(out.day, {})).trimmed() + u'\n' + cell.below;
    if (const auto check = items.hasCheck(items.index(0, index)) ? node.check() : cell.check)
        out.text = ((*check == Qt::Checked ? "☑ " : *check == Qt::Unchecked ? "☐ " : "▣ ") + out.text).trimmed();
    if (m_options.cellText)
        m_options.cellText(node, index, out.text);
    const bool isDate = cell.value.typeId() == QMetaType::QDate || cell.value.typeId() == QMetaType::QDateTime;
    // A value goes along just while the text is untouched: a changed translation, a check mark or
    // an edit by cellText leaves plain text.
    if (out.text == cell.text && isDate) {
        out.value = cell.value;
        // Dates that the cell writes in another way keep their wording.
        if (cell.text == dateText(cell.value, {}))
            out.text = dateText(cell.value, m_options.locale);
    } else if (const QString number = out.text == cell.text ? ShownNumber(cell) : QString(); !number.isEmpty()) {
        out.value = number.toDouble();
        out.text = numberText(cell.text, number, m_options.locale);
    }
    out.change = TextOfChange(cell.change, m_options.locale);
    out.changeColor = ColorOfChange(cell.change);
    out.url = urlOf(node, index, cell);
    for (const QIcon &picture : cell.pictures)
        if (const QString name = m_options.imageName && !picture.isNull() ? m_options.imageName(node, index, picture) : QString(); !name.isEmpty())
            out.pictures << name;
    // The cell's own style comes first, then link for an address, then text or GroupNode by
    // whether the node has children.
    const TSliceStateStyle &look = getStyle(!cell.style.isEmpty() ? cell.style : !out.url.isEmpty() ? "link"
        : node.children().empty() ? "text" : "GroupNode")->Normal;
    if (look.Text != getStyle("text")->Normal.Text)
        out.color = look.Text;
    out.bold = look.Font.bold();
    out.align = cell.align ? cell.align : column(index).align;
    return out;
}

bool Content::hasChanges(int column) const
{
    return std::ranges::any_of(rows, [&](const Row &row) {
        const TCell cell = m_tree.Items().cell(*row.node, column);
        // A day counts just where cell() leaves it in ExportedCell::day; with something below, it
        // is part of the text.
        return cell.change.kind != TChange::None || (cell.day.isValid() && cell.below.isEmpty());
    });
}

bool Content::goOn(size_t done) const
{
    bool cancel = false;
    // With 250 rows, the values 0, 100, 200 and 250 of done are reported and the others pass
    // silently.
    if (m_options.progress && (done % 100 == 0 || done == rows.size()))
        m_options.progress(cancel, int(rows.size()), int(done));
    return !cancel;
}

} // namespace zqStTreeExports
