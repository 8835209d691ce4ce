// Whose visits don't count.
#include "Trackwizard/Grid.h"
#include "Trackwizard/WizardPages.h"
#include "platform/network/HostLookup.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/Validator.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QMessageBox>
#include <QNetworkInterface>

namespace Trackwizard {

using namespace zqStSkinCtrls;

namespace {

// Collects IPv4 only: other protocols give address 0 and are skipped, as are loopback entries and
// interfaces that are down. With networks set, an address is widened by its netmask to the hosts
// of its network.
QList<TIPRange> ownAddresses(bool networks)
{
    QList<TIPRange> found;
    for (const QNetworkInterface &card : QNetworkInterface::allInterfaces()) {
        for (const QNetworkAddressEntry &entry : card.addressEntries()) {
            const quint32 address = entry.ip().protocol() == QAbstractSocket::IPv4Protocol ? entry.ip().toIPv4Address() : 0;
            if (address && !entry.ip().isLoopback() && card.flags() & QNetworkInterface::IsUp)
                found += networks ? HostsOf(address, entry.netmask().toIPv4Address()) : TIPRange{address};
        }
    }
    // Sorted first, because std::unique drops only equal neighbours. Two cards in one network
    // would otherwise list the same range twice.
    std::sort(found.begin(), found.end());
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
}

// Single addresses, or ranges.
class TAddressGrid : public TGrid
{
public:
    // The rows are edited in place in the caller's list, so that list must outlive the grid. A
    // node's data is its index in m_rows.
    TAddressGrid(IWizard &wizard, QList<TIPRange> &rows, bool ranges) : m_wizard(wizard), m_rows(rows), m_ranges(ranges)
    {
        setObjectName(ranges ? "GridIPRanges" : "GridIP");
        // The member pointer picks which end of the range a column shows. The value is looked up
        // in m_rows at each fill, and value() gives an empty range for an index that is no longer
        // there.
        const auto column = [this](const QString &caption, quint32 TIPRange::*end) {
            return TColumn{.caption = caption, .stretch = true, .editable = true,
                           .fill = [this, end](const TNode &row, TCell &cell) { cell.value = cell.text = UnpackIPAddress(m_rows.value(row.data).*end); },
                           .sortable = false};
        };
        setColumns(ranges ? std::vector{column(tr("From IP"), &TIPRange::first), column(tr("To IP"), &TIPRange::last)}
                          : std::vector{column(tr("IP"), &TIPRange::first)});
        // The pattern has to accept half-typed text, so "192.168." and an empty field pass, and so
        // does "999". whyWrong judges the finished text.
        prepare = [](QLineEdit &editor) { zqDialogUtils::takesOnly(&editor, R"((\d{1,3}\.){0,3}\d{0,3})"); };
        // Empty text is let through, so that a new row can be left without an address. Other text
        // that packs to 0 is refused, and the editor stays open.
        whyWrong = [](const QString &text) { return text.isEmpty() || PackIPAddress(text) ? QString() : tr("Wrong IP address. \r\nPress Esc to cancel."); };
        // Column 0 writes the first address, column 1 the last. The grid of single addresses has
        // only column 0, so an address added there keeps last at 0, which detect() reads as "no
        // range".
        connect(this, &TTree::OnNodeEdited, this, [this](const TNode *node, int column, const QVariant &value) {
            (column ? m_rows[node->data].last : m_rows[node->data].first) = PackIPAddress(value.toString());
            m_wizard.Changed();
        });
    }

    QWidget *Sheet(const QString &title)
    {
        QAction *add = AddCommand(m_ranges ? "acAddRange" : "acAddIP", m_ranges ? tr("Add New IPs") : tr("Add New IP"), [this] { addRow(); });
        QAction *remove = AddCommand(m_ranges ? "acDelRange" : "acDelIP", tr("Delete"), [this] { removeRows(); }, [this] { return !getSelected().empty(); });
        QAction *own = AddCommand(m_ranges ? "acDetectNet" : "acDetectIP", m_ranges ? tr("Detect my Net") : tr("Detect my IP"), [this] { detect(); });
        remove->setShortcut(Qt::Key_Delete);
        // The shortcut works only while the grid itself has the keyboard. In an open cell editor,
        // Delete still erases characters, and of the page's two grids only the focused one reacts.
        remove->setShortcutContext(Qt::WidgetShortcut);
        // A widget shortcut needs its action on the widget, and AddCommand() has put it only into
        // the menu.
        addAction(remove);
        Refill(int(m_rows.size()));
        return group(title, {grow(this), row({commandButton(add), commandButton(remove), stretch, commandButton(own)})});
    }

private:
    void addRow()
    {
        // AddCommand() has called Post() before this. If the editor is still open, its text was
        // refused, and Refill() would throw it away.
        if (state() == EditingState) // with a wrong address
            return;
        // Drops a blank row left by an earlier call, so they don't pile up.
        m_rows.removeAll(TIPRange());
        m_rows += TIPRange();
        // Refill() cuts the current row down to the last one: with 4 rows, min(4, 3) selects row
        // 3, the new one. The wizard hears of a change only when an address is stored.
        Refill(int(m_rows.size()), int(m_rows.size()));
        EditCurrent(0);
    }

    void removeRows()
    {
        if (QMessageBox::question(window(), tr("Confirmation"), tr("Do you want to delete this IP address(es)?"), QMessageBox::Ok | QMessageBox::Cancel,
                                  QMessageBox::Cancel) != QMessageBox::Ok)
            return;
        // Rows are blanked, not removed, because removal would shift the indexes that the other
        // selected nodes hold. Deleting rows 0 and 1 of A, B, C gives blank, blank, C, and
        // changed() then leaves C.
        for (const TNode *node : getSelected())
            m_rows[node->data] = {};
        changed();
    }

    void detect()
    {
        const QList<TIPRange> own = ownAddresses(m_ranges);
        if (own.isEmpty())
            return void(QMessageBox::information(window(), tr("Information"), tr("You are not connected to the Internet.\r\nSorvane could not detect your IP address.")));
        QStringList lines;
        for (const auto [first, last] : own)
            lines += UnpackIPAddress(first) + (last ? " - " + UnpackIPAddress(last) : QString());
        QString question = m_ranges
            ? tr("Your Local Area Network has this range of IP addresses:\r\n\r\n%1\r\n\r\nDo you want to add this range to the IP address exclusions list?")
            : tr("Your computer has the following IP address(es):\r\n\r\n%1\r\n\r\nDo you want to add the IP(s) to the exclusions list?");
        // One public address among them is enough to leave this hint out.
        if (std::ranges::none_of(own, [](const TIPRange &each) { return platform::isPublicAddress(UnpackIPAddress(each.first)); })) {
            question += "\n\n" + tr("This alone excludes nobody while the Datacenter is outside your network: it sees the public address of your router. "
                                    "Please enter that one too.");
        }
        if (QMessageBox::question(window(), tr("Confirmation"), question.arg(lines.join(u'\n'))) != QMessageBox::Yes)
            return;
        for (const TIPRange &each : own) {
            // Skips what is already listed, so that detecting twice adds nothing.
            if (!m_rows.contains(each))
                m_rows += each;
        }
        changed();
    }

    // The common end of deleting and detecting. Blank rows go first, since Refill() numbers the
    // nodes by the list as it is then. The focus returns from the pressed button to the grid.
    void changed()
    {
        m_rows.removeAll(TIPRange());
        Refill(int(m_rows.size()));
        setFocus();
        m_wizard.Changed();
    }

    IWizard &m_wizard;
    QList<TIPRange> &m_rows;
    const bool m_ranges;
};

// Joins two ways to exclude visits: a cookie in the built-in browser, switched at once, and
// address lists, which are edited in m_site.edited and reported through Changed().
class TExclusionsPage : public TWizardPage
{
public:
    explicit TExclusionsPage(IWizard &wizard) : TWizardPage(wizard)
    {
        // One button both sets and removes: it asks for the present state when pressed. Its
        // caption comes from Reload().
        m_cookie = named("btnCookie", button({}, [this] { m_wizard.Run([this] { SetExclusionCookie(m_site.Id(), !HasExclusionCookie(m_site.Id())); }); }));
        m_cookie->setMinimumWidth(140);
        QWidget *cookie = group(tr("Exclusion cookie"), row({
            grow(text(tr("Your visits aren't counted while the browser has this cookie. It covers only the browser that is built into Sorvane: "
                         "for your other browsers, exclude your IP address."))), m_cookie}));
        // A viewer gets an explanation in place of the grids, so nothing on this page can alter
        // the filter for him.
        if (m_site.setup.viewer) {
            setLayout(column({group(tr("IP Addresses Exclusion"), text(tr(
                "You must be the owner of this website to exclude visits from certain IP addresses from traffic reports. \r\nContact the owner of this "
                "website and ask him/her to exclude those IP addresses from statistics."))), cookie, stretch}, 12));
            return;
        }
        // Both grids keep references into this filter, so it must not be moved or replaced by
        // another object while the page exists.
        TIPAddressFilter &filter = m_site.edited.filter;
        setLayout(column({
            grow(row({grow((new TAddressGrid(wizard, filter.singles, false))->Sheet(tr("Enter your IP addresses"))),
                      grow((new TAddressGrid(wizard, filter.ranges, true))->Sheet(tr("Enter IP addresses of your LAN")))})),
            text(tr("Behind a router, enter its public address: the Datacenter sees only that one."), "hint_text"),
            cookie}, 12));
    }

    void Reload() override { m_cookie->setText(HasExclusionCookie(m_site.Id()) ? tr("Remove cookie") : tr("Set cookie")); }

private:
    QPushButton *m_cookie;
};

} // namespace

TWizardPage *ExclusionsPage(IWizard &wizard)
{
    return new TExclusionsPage(wizard);
}

} // namespace Trackwizard
