#pragma once
// The projects, grouped by their folders, for a tree view. Call Reload() after a change of what is listed.
#include "core/Sites.h"
#include <QStandardItemModel>

namespace zqVaxoCtrls {

bool IsSiteLockedByPlugin(int project, const Ref<core::IPluginHelper> &plugin); // false for no plug-in
// The same, but only when the lock was taken for another interface.
bool IsSiteLockedByExtention(int project, const Ref<core::IPluginHelper> &plugin, const Guid &extension);
// Each project's description, by its id. It has the address with it where several have the same: two clients may both have a "Shop".
QHash<int, QString> ProjectCaptions();
QString ShortAddress(const core::ISiteGeneric &project); // "example.com"

class TProjectTree : public QStandardItemModel
{
public:
    struct
    {
        QString serviceActive;               // SQL condition that marks the projects with a tool's service; none: all have it
        QString search;                      // in addresses and descriptions, without regard to case
        Ref<core::IPluginHelper> notHeldBy;  // leaves out the projects that a task of this tool works on
        bool hideUnactive = false, showUrl = false;
    } filter;

    void Reload();
    static int ProjectOf(const QModelIndex &index) { return index.data(Qt::UserRole).toInt(); } // 0 for a folder
    QModelIndex IndexOf(int project) const; // invalid when it isn't listed
};

// How all project lists show themselves. Kept for the user; the other lists hear of a change.
struct TProjectBoxOptions
{
    bool showUrl = false, hideUnactive = false;
    QSize popup{230, 300};

    void fields(auto &&field)
    {
        field("PrjBox.ShowURL", showUrl);
        field("PrjBox.HideUnactive", hideUnactive);
        field("PrjBox.Width", popup.rwidth());
        field("PrjBox.Height", popup.rheight());
    }
};
TProjectBoxOptions ReadProjectBoxOptions();
void WriteProjectBoxOptions(const TProjectBoxOptions &options, const QObject *sender);

} // namespace zqVaxoCtrls
