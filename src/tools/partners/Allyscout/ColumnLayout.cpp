#include "Allyscout/ColumnLayout.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/PartnerToolsUnit.h"
#include "zqStSkinTree/TreeCtrl.h"

using namespace zqStSkinTree;

namespace Allyscout {
namespace {

// Dragging a border changes the layout all the time: it is stored when that has ended.
class TLayoutKeeper : public QObject
{
public:
    TLayoutKeeper(TTree &tree, const QString &key) : QObject(&tree), m_key(key)
    {
        m_calm.setSingleShot(true);
        m_calm.callOnTimeout(this, [this] { store(); });
        connect(&tree.Header(), &TCustomHeader::Adjusted, this, [this, &tree] {
            m_layout = SetColumns(GetVisibleColumns(tree));
            m_calm.start(1000);
        });
    }
    ~TLayoutKeeper() override
    {
        if (m_calm.isActive())
            store();
    }

private:
    void store() const
    {
        try {
            Allycore::SetParameter(m_key, m_layout);
        } catch (...) {
            Allycore::LogException("SetColumns");
        }
    }

    const QString m_key;
    QString m_layout;
    QTimer m_calm;
};

} // namespace

QList<TColumnsParams> GetColumns(const QString &layout)
{
    QList<TColumnsParams> columns;
    QStringList entries = layout.split(';');
    entries.removeLast();
    for (const QString &entry : std::as_const(entries)) {
        const auto number = [fields = entry.split(',')](int place, int otherwise) {
            bool read = false;
            const int value = fields.value(place).trimmed().toInt(&read);
            return read ? value : otherwise;
        };
        columns += TColumnsParams{number(0, 0), number(1, -1) != 0, number(2, 0), number(3, 150)};
    }
    return columns;
}

QString SetColumns(const QList<TColumnsParams> &columns)
{
    QString layout;
    for (const TColumnsParams &column : columns)
        layout += QString("%1,%2,%3,%4; ").arg(column.Id).arg(column.Visible ? -1 : 0).arg(column.Position).arg(column.Width);
    return layout;
}

QList<TColumnsParams> GetVisibleColumns(const TTree &tree)
{
    QList<TColumnsParams> columns;
    const TCustomHeader &header = tree.Header();
    for (int i = 0; i < header.count(); ++i)
        columns += TColumnsParams{i + 1, !header.isSectionHidden(i), header.visualIndex(i), header.sectionSize(i)};
    return columns;
}

void SetVisibleColumns(TTree &tree, QList<TColumnsParams> columns)
{
    const int count = tree.Header().count();
    if (columns.size() != count || std::ranges::any_of(columns, [count](const TColumnsParams &each) { return each.Id < 1 || each.Id > count; }))
        return;
    std::ranges::stable_sort(columns, {}, &TColumnsParams::Position);
    std::vector<TCustomHeader::TPlace> places;
    for (const TColumnsParams &column : std::as_const(columns))
        places.push_back({column.Id - 1, column.Width, column.Visible});
    tree.Header().arrange(places);
}

void KeepLayout(TTree &tree, const QString &key)
{
    delete tree.findChild<QObject *>("layoutKeeper", Qt::FindDirectChildrenOnly);
    SetVisibleColumns(tree, GetColumns(Allycore::GetParameter(key)));
    (new TLayoutKeeper(tree, key))->setObjectName("layoutKeeper");
}

} // namespace Allyscout
