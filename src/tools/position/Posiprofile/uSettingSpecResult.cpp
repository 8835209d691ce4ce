/*
 * Lets the user choose, by check boxes, which kinds of search results count in a profile and which
 * are highlighted. The choices live in two bit masks where bit n stands for kind n, and each box
 * changes its own bit as it is toggled. Hiding a kind also drops its highlight. The masks go back
 * to the profile only after the dialog is accepted.
 */
#include "Posiprofile/uSettingSpecResult.h"
#include "JXSECmn/Pictures.h"
#include "zqdlgs/Dialogs.h"

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;

namespace Posiprofile {
namespace {

class TSettingSpecResult : public zqdlgs::TdlgSimple3
{
public:
    TSettingSpecResult(const Posicore::TNamedProfile &profile, JXSECmn::TKindMask kinds, bool withIcons)
        : TdlgSimple3(tr("Select types of search results"), tr("Only the types that are shown count in positions")),
          Shown(profile.CountedKinds), Highlighted(profile.MarkedKinds), m_grid(new QGridLayout)
    {
        setProperty("helpContext", 4121);
        QStringList captions{tr("Type of results"), tr("Show in report")};
        if (withIcons)
            captions += tr("Highlight with icon");
        for (int column = 0; column < captions.size(); ++column)
            m_grid->addWidget(styled("bold", new QLabel(captions[column])), 0, column, column ? Qt::AlignHCenter : Qt::AlignLeft);
        // A kind's number is its place here plus one, so the order must match the bits: sponsored
        // results are 1, realtime ones 11.
        const QStringList names{tr("Sponsored results"), tr("Images"), tr("Videos"), tr("News"), tr("Shopping"), tr("Maps"), tr("Places"),
                                tr("Blogs"), tr("Discussions"), tr("Books"), tr("Realtime")};
        for (int kind = 1; kind <= names.size(); ++kind) {
            // The shift binds tighter than &, so this tests bit `kind`. Kinds without a row keep
            // the bits they came with.
            if (kinds >> kind & 1)
                addKind(kind, names[kind - 1], withIcons);
        }
        m_grid->setColumnStretch(0, 1);
        m_grid->setHorizontalSpacing(16);
        m_grid->setVerticalSpacing(8);
        setContent(column({group({}, m_grid)}));
    }

    int Shown, Highlighted;

private:
    void addKind(int kind, const QString &name, bool withIcons)
    {
        auto picture = new QLabel;
        picture->setFixedWidth(16);
        picture->setPixmap(JXSECmn::KindPicture(kind).pixmap(QSize(16, 16), devicePixelRatio()));
        m_grid->addLayout(row({picture, name, stretch}), kind, 0);
        QCheckBox *const shown = addBox(Shown, kind, 1, tr("%1: show in report").arg(name));
        // Stands before the return so that it also works without the icon column. For kind 3, a
        // Highlighted of 10 (bits 1 and 3) becomes 2.
        connect(shown, &QCheckBox::toggled, this, [this, kind] { Highlighted &= ~(1 << kind); });
        if (!withIcons)
            return;
        QCheckBox *const highlighted = addBox(Highlighted, kind, 2, tr("%1: highlight with icon").arg(name));
        // The bit is already cleared above; this unticks the box to match.
        connect(enables(shown, {highlighted}), &QCheckBox::toggled, highlighted, [highlighted] { highlighted->setChecked(false); });
    }

    QCheckBox *addBox(int &mask, int kind, int column, const QString &spoken)
    {
        auto box = new QCheckBox;
        box->setObjectName((column == 1 ? u"cbShow%1"_s : u"cbHighlight%1"_s).arg(kind));
        box->setAccessibleName(spoken);
        // Set before connecting, so the initial state doesn't run the handler.
        box->setChecked(mask & 1 << kind);
        // The capture refers to the member behind `mask`, so it stays valid after this method
        // returns.
        connect(box, &QCheckBox::toggled, this, [&mask, bit = 1 << kind](bool on) { mask = on ? mask | bit : mask & ~bit; });
        m_grid->addWidget(box, kind, column, Qt::AlignHCenter);
        return box;
    }

    QGridLayout *m_grid;
};

} // namespace

bool EditSpecResults(Posicore::TNamedProfile &profile, JXSECmn::TKindMask kinds, bool withIcons)
{
    TSettingSpecResult dialog(profile, kinds, withIcons);
    if (!dialog.exec())
        return false;
    profile.CountedKinds = dialog.Shown;
    profile.MarkedKinds = dialog.Highlighted;
    return true;
}

} // namespace Posiprofile
