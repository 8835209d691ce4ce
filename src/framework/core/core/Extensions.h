#pragma once
// What else plug-ins may offer. Their base class is TPluginExtension in Corebase.h.
#include "core/NamedValues.h"
#include "core/Plugins.h"

class QWidget;

namespace core {

// A page of the settings dialog.
class IPluginConfigurator : public virtual IPluginExtension
{
public:
    static constexpr Iid<IPluginConfigurator> iid{"{FCE63CC0-2D9B-11D5-99DE-00C0DFF6C7D5}"};
    virtual QWidget *CreatePage(QWidget *owner) = 0; // once
    virtual void Save() = 0; // an Abort keeps the dialog open; the page has told the reason
    virtual void Load(const QString &profile = {}) = 0;
};

class IGarbageCollector : public virtual IPluginExtension
{
public:
    static constexpr Iid<IGarbageCollector> iid{"{11EFEB39-CA3C-4655-BE57-DE4B3CA40417}"};
    virtual void CollectGarbage(const QString &project) = 0; // drops what the tool keeps for the project; may commit on release
};

// A window of its own, outside the tools' area.
class IForm : public virtual IPluginExtension
{
public:
    static constexpr Iid<IForm> iid{"{5DD5CDD5-856D-4D7C-ACFE-112FEBA5DBA3}"};
    virtual void Show() = 0;
    virtual int ShowModal() = 0; // a QDialog::DialogCode, or another result of the window
    virtual void Hide() = 0;
    virtual void Close() = 0;
};
class IJournalNoteForm : public virtual IForm
{
public:
    static constexpr Iid<IJournalNoteForm> iid{"{37D7E896-1EB7-4E06-BC20-33B5E56781E5}"};
};

// One source of data that other tools import. GetData() may run on a worker, also again while a cancelled call still ends.
class IExporter : public virtual IInterface
{
public:
    static constexpr Iid<IExporter> iid{"{4F133ADC-B391-4C1A-986D-50F2A602252C}"};
    virtual QString GetName() const = 0;
    virtual QString GetCaption() const = 0;
    virtual int GetImageIndex() const = 0; // in the shared list "default", -1 for none; used without a picture
    virtual QIcon GetPicture() const = 0;
    virtual bool HasData() = 0;
    virtual Ref<IInterface> GetData() = 0; // the data factory's IjxData; none when there is nothing
    virtual void Cancel() = 0;
    virtual Ref<IExporter> GetFirstChild() = 0;
    virtual Ref<IExporter> GetNext() = 0;
};
class IExportExtension : public virtual IPluginExtension
{
public:
    static constexpr Iid<IExportExtension> iid{"{41011616-0FC2-447F-88ED-FF407A3B15C1}"};
    virtual Ref<IExporter> CreateExporter(const Ref<InamedValues> &values) = 0; // data_type, project_id; the first of a chain
};
class IExportExtensionOptions : public virtual IInterface
{
public:
    static constexpr Iid<IExportExtensionOptions> iid{"{16970056-908D-4EC2-B0C1-631126F5AEF7}"};
    virtual QString GetLinkCaption() const = 0;
    virtual QString GetLinkStyle() const = 0;
    virtual bool EditOptions(const Ref<InamedValues> &values, bool show) = 0; // false: cancelled
};

// Feeds the blocks of the dashboard, on workers, one data call at a time. Reports are those of the report engine.
class IDashboardExtension : public virtual IPluginExtension
{
public:
    static constexpr Iid<IDashboardExtension> iid{"{2FF961F1-8C75-41B3-A46D-2D0635D21B0B}"};
    virtual QDateTime GetDataTime(const Ref<IInterface> &report) = 0;
    virtual void FillReport(const Ref<IInterface> &report) = 0; // throws ENoData
    virtual void CancelData() = 0;
    virtual QByteArray WriteTaskConfig(const Ref<IInterface> &report) = 0; // settings for the tool's ITaskConfig
    virtual bool HasOptions(const Ref<InamedValues> &values) = 0;
    virtual void CreateOptionsEditor(QWidget *window, const Ref<InamedValues> &values) = 0;
    virtual Ref<InamedValues> GetOpenParams(const Ref<InamedValues> &values) = 0;
    virtual Ref<InamedValues> GetTitleParams(const Ref<InamedValues> &values) = 0;
};
class IDashboardExtensionAlias : public virtual IInterface
{
public:
    static constexpr Iid<IDashboardExtensionAlias> iid{"{6830D0EF-228B-41C6-ACF0-1E4288D66431}"};
    virtual Ref<IPluginHelper> GetOwnerPlugin(const Ref<InamedValues> &values) = 0; // whose window opens
};

// Made and kept by the notification manager.
class INotifyForm : public virtual IPluginExtension
{
public:
    static constexpr Iid<INotifyForm> iid{"{87C7D11E-418B-48CD-86C5-2F906E0EBE0D}"};
};
class INotifyHistory : public virtual IPluginExtension
{
public:
    static constexpr Iid<INotifyHistory> iid{"{60077BD5-754C-493C-9E42-4EEFF44E1426}"};
};
class INotifyMeX : public virtual IPluginExtension
{
public:
    static constexpr Iid<INotifyMeX> iid{"{4E188177-4A24-4C73-BEAA-94A85C444C3F}"};
};

} // namespace core
