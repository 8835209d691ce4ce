/*
 * Keeps the user's own directories and categories in the submission database, with a copy of them
 * in Entries and Groups. Read fills the copy, while Save, Delete and Import write through
 * change(), which runs the work in one transaction and then posts DirectoriesChannel. Save and
 * Delete don't touch the copy, so it is behind until the next Read; Import updates Entries as it
 * goes. HISTORY refers to a directory by its name, so a rename moves those records in the same
 * transaction.
 */
#include "Announcer/Directories.h"
#include "Announcetask/ProjectData.h"
#include "jxplugincommon/jxplugincommon.h"
#include "zqUtils/Csv.h"
#include <QRegularExpression>

using platform::Query, platform::Transaction;

namespace Announcer {

static void renameRecords(Transaction &transaction, const QString &oldName, const QString &name)
{
    // A new entry has no old name. An unchanged name must stop here, or the DELETE would remove
    // the entry's own records.
    if (oldName.isEmpty() || oldName == name)
        return;
    // What a deleted entry of that name has left gives way.
    transaction.execute("DELETE FROM HISTORY WHERE NAME = :NAME", name);
    // Has to follow the DELETE, which would otherwise take the rows just renamed.
    transaction.execute("UPDATE HISTORY SET NAME = :NAME WHERE NAME = :FORMER", name, oldName);
}

static int store(Transaction &transaction, const TUserSE &entry, const QString &oldName)
{
    renameRecords(transaction, oldName, entry.Name);
    // MATCHING (ID) updates the row that has this id or else inserts one; RETURNING tells the id
    // in both cases.
    return transaction.execute("UPDATE OR INSERT INTO USERS_SE (ID, SITE_ID, SE_NAME, HOME_PAGE, SUBMISSION_PAGE, GENERAL_INFO, COST_INFO, TIPS_INFO)"
                               " VALUES (:ID, :CATEGORY, :NAME, :HOME, :FORM, :ABOUT, :COST, :TIPS) MATCHING (ID) RETURNING ID",
                               entry.ID, entry.Category, entry.Name, entry.HomePage, entry.SubmissionPage,
                               entry.GeneralInfo, entry.CostInfo, entry.TipsInfo).integer(0);
}

TUsersSE::TUsersSE(const Announcetask::TEngineData &shipped) : m_shipped(shipped), m_database(Announcetask::SubmissionDatabase())
{
    Read();
}

void TUsersSE::Read()
{
    Transaction transaction(*m_database, Transaction::Read);
    Entries.clear();
    Groups.clear();
    for (Query rows(transaction, "SELECT ID, SITE_ID, SE_NAME, HOME_PAGE, SUBMISSION_PAGE, GENERAL_INFO, COST_INFO, TIPS_INFO FROM USERS_SE"
                                 " ORDER BY ID"); rows.next();)
        Entries += {rows.integer(0), rows.integer(1), rows.text(2), rows.text(3), rows.text(4), rows.text(5), rows.text(6), rows.text(7)};
    // SIGN(ID) puts the group with the id 0 ahead of those with positive ids, which follow by name
    // regardless of case.
    for (Query groups(transaction, "SELECT ID, NAME FROM USERS_SE_GROUPS ORDER BY SIGN(ID), UPPER(NAME)"); groups.next();)
        Groups += {groups.integer(0), groups.text(1)};
}

const TUserSE *TUsersSE::Find(const QString &name) const
{
    // The match is exact, unlike that of IsNameFree. The pointer leads into Entries and is good
    // only until the list changes.
    const auto found = std::ranges::find(Entries, name, &TUserSE::Name);
    return found == Entries.end() ? nullptr : &*found;
}

bool TUsersSE::IsNameFree(const QString &name, int ownId) const
{
    // Case is ignored, so "tea guide" is taken if "Tea Guide" exists. ownId lets an entry keep its
    // name or change only its case.
    const auto isSame = [&](const QString &other) { return !other.compare(name, Qt::CaseInsensitive); };
    return std::ranges::none_of(m_shipped.Engines, isSame, &Announcetask::TSubData::SENAME)
        && std::ranges::none_of(Entries, [&](const TUserSE &each) { return each.ID != ownId && isSame(each.Name); });
}

// The work may run again after a conflict, so it must give the same result when repeated.
void TUsersSE::change(const std::function<void(Transaction &)> &work)
{
    // Declared before the transaction and so destroyed after it: the message goes out when the
    // transaction is over, even if the work has thrown.
    const auto tell = qScopeGuard([] { jxplugincommon::EventChannelNotify(DirectoriesChannel, {}, 0); });
    Transaction transaction(*m_database);
    transaction.run([&] { work(transaction); });
}

int TUsersSE::Save(const TUserSE &entry)
{
    const auto old = std::ranges::find(Entries, entry.ID, &TUserSE::ID);
    int id = 0;
    change([&](Transaction &transaction) { id = store(transaction, entry, old == Entries.end() ? QString() : old->Name); });
    return id;
}

int TUsersSE::Save(const TUserGroup &group)
{
    const auto old = std::ranges::find(Groups, group.ID, &TUserGroup::ID);
    int id = 0;
    change([&](Transaction &transaction) {
        // With the own id 0 no entry is exempt. If a directory is called like the old or the new
        // category, HISTORY stays as it is, since the rename would take or delete that directory's
        // records.
        if (old != Groups.end() && IsNameFree(old->Name, 0) && IsNameFree(group.Name, 0)) // records of a directory aren't the category's notes
            renameRecords(transaction, old->Name, group.Name);
        // A new group is sent as -1, because 0 would match the row that stands for no category and
        // rename it.
        id = transaction.execute("UPDATE OR INSERT INTO USERS_SE_GROUPS (ID, NAME) VALUES (:ID, :NAME) MATCHING (ID) RETURNING ID",
                                 group.ID ? group.ID : -1, group.Name).integer(0);
    });
    return id;
}

void TUsersSE::Delete(const TUserSE &entry)
{
    change([&](Transaction &transaction) { transaction.execute("DELETE FROM USERS_SE WHERE ID = :ID", entry.ID); });
}

void TUsersSE::Delete(const TUserGroup &group)
{
    change([&](Transaction &transaction) {
        for (const char *sql : {"DELETE FROM USERS_SE WHERE SITE_ID = :ID", "DELETE FROM USERS_SE_GROUPS WHERE ID = :ID"})
            Query(transaction, sql).bind("ID", group.ID).execute();
    });
}

int TUsersSE::Import(const QString &text, QChar delimiter, int category, QStringList &leftOut)
{
    int count = 0;
    const auto list = zqUtils::AddressList(text, delimiter, 1);
    change([&, before = Entries](Transaction &transaction) {
        Entries = before; // after a conflict it begins anew
        count = 0;
        leftOut.clear();
        for (const auto &[address, given, line] : list) {
            if (!address.contains(QRegularExpression("[.:/]")) || address.size() > 2048) { // none, or a column's caption
                leftOut += line.left(200);
                continue;
            }
            // A known address updates its entry instead of adding another. This also holds for an
            // address that occurs twice in the text, as Entries grows with each line.
            const auto old = std::ranges::find(Entries, address, &TUserSE::SubmissionPage);
            TUserSE entry = old == Entries.end() ? TUserSE{.SubmissionPage = address} : *old;
            // The name in the line wins, then the one stored, then the address. Five characters
            // are kept back for the number added below.
            const QString oldName = entry.Name, name = (!given.isEmpty() ? given : !oldName.isEmpty() ? oldName : address).left(LongestName - 5);
            entry.Name = name;
            // If "Tea" and "Tea2" are taken, the entry becomes "Tea3".
            for (int number = 2; !IsNameFree(entry.Name, entry.ID); ++number)
                entry.Name = name + QString::number(number);
            entry.Category = category;
            // The id must be in the entry before it goes into Entries, where later lines look for
            // taken names and known addresses.
            entry.ID = store(transaction, entry, oldName);
            (old == Entries.end() ? Entries.emplaceBack() : *old) = entry;
            ++count;
        }
    });
    return count;
}

} // namespace Announcer
