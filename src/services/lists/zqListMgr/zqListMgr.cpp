#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "zqListMgr/CheckListFrame.h"
#include "zqListMgr/SiteScan.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QMessageBox>
#include <QPointer>

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using jxFactory::IjxData;

namespace zqListMgr {

namespace {

class TListDlg : public zqdlgs::TdlgSimple3
{
public:
    TListDlg(const Ref<core::InamedValues> &params, const Ref<IjxData> &data)
        : TdlgSimple3(Param(*params, "c_attr_maindlg_header", tr("Select pages")), info(*params),
                      Param(*params, "c_attr_maindlg_helpcontext", 0)),
          m_frame(new TCheckLstFrame(params, data)), m_checkedOnly(Param(*params, "c_attr_checkedonly", false))
    {
        setWindowTitle(Param(*params, "c_attr_maindlg_caption", tr("Page list manager")));
        auto shown = named("cbShowSelectedOnly", editor(m_checkedOnly, tr("Show checked only")));
        connect(shown, &QCheckBox::toggled, this, [this, params](bool checked) {
            params->SetValue(u"c_attr_checkedonly"_s, checked);
            m_frame->ShowChecked();
        });
        setContent(column({grow(m_frame)}), {shown});
        resize(900, 600);
    }
    Ref<IjxData> list() const { return m_frame->GetResult(); }

    // What the list is doing ends first. A scan may have taken an hour.
    void reject() override
    {
        if (m_frame->StopWork())
            return;
        if (!m_frame->HasGrown()
            || zqdlgs::MayLose(this, tr("Confirmation"), tr("Do you want to discard the pages that have been added to the list?")))
            TdlgSimple3::reject();
    }

private:
    static QString info(core::InamedValues &params)
    {
        return Param(params, "c_attr_maindlg_subheader", Param(params, "data_type", QString()) == u"filenames"
            ? tr("Set up the list of pages to work with") : tr("Set up list of web pages you want to work with"));
    }

    TCheckLstFrame *m_frame;
    bool m_checkedOnly;
};

template<class I>
class TListMgr : public Object<I, IListMgr>
{
public:
    Ref<core::InamedValues> GetListParams() override { return m_params; }
    Ref<IjxData> GetListData() override { return m_data; }
    void SetListData(const Ref<IjxData> &data) override { m_data = data; }

protected:
    const Ref<jxFactory::IjxDataFactory> m_factory = core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_s);
    const Ref<core::InamedValues> m_params = m_factory->NewNamedValues();
    Ref<IjxData> m_data = m_factory->NewData();
};

class TListMgrFrame : public TListMgr<IListMgrFrame>
{
public:
    ~TListMgrFrame() override { delete m_frame; }
    void CreateListFrame(QWidget *parent) override
    {
        FreeListFrame();
        m_frame = new TCheckLstFrame(m_params, m_data);
        if (!parent->layout())
            fill(new QVBoxLayout(parent));
        parent->layout()->addWidget(m_frame);
    }
    void FreeListFrame() override { delete m_frame; }
    void RefreshListView() override
    {
        if (m_frame)
            m_frame->ShowChecked();
    }
    Ref<IjxData> GetListResult() override { return m_frame ? m_frame->GetResult() : nullptr; }

private:
    QPointer<TCheckLstFrame> m_frame; // belongs to its parent too
};

class TListMgrDlg : public TListMgr<IListMgrDlg>
{
public:
    bool ExecuteListDialog(const TStoreList &store) override
    {
        TListDlg dialog(m_params, m_data);
        while (dialog.exec()) {
            const auto list = dialog.list();
            list->Params()->SetValue(u"c_attr_checkedonly"_s, Param(*m_params, "c_attr_checkedonly", false));
            try {
                if (store)
                    store(list);
                m_result = list;
                return true;
            } catch (const Exception &error) {
                QMessageBox::critical(QApplication::activeWindow(), tr("Error"), tr("The list could not be saved: %1").arg(error.text()));
            }
        }
        return false;
    }
    Ref<IjxData> GetListResult() override { return m_result; }

private:
    Ref<IjxData> m_result;
};

class TListMgrSiteScan : public Object<IListMgrSiteScan>
{
public:
    ~TListMgrSiteScan() override { m_site.Stop(); }
    bool EditScanSettings(const Ref<core::InamedValues> &params) override
    {
        TScanChoice choice{.url = Param(*params, "c_attr_resourceurl", QString()), .level = Param(*params, "c_attr_level", 0)};
        if (!EditScan(*params, choice, {}))
            return false;
        params->SetValue(u"c_attr_resourceurl"_s, choice.url);
        params->SetValue(u"c_attr_level"_s, choice.level);
        return true;
    }
    QString ScanSite(const Ref<core::InamedValues> &params, const TListMgrSiteScanAddPage &addPage) override
    {
        return m_site.RunSiteScan({.url = Param(*params, "c_attr_resourceurl", QString()), .level = Param(*params, "c_attr_level", 0),
                                   .ignoreWww = Param(*params, "c_attr_ignore_www", false)}, addPage).warning();
    }
    void StopScan() override { m_site.Stop(); }

private:
    TSiteList m_site;
};

class TListMgrFactory : public Object<IListMgrFactory>
{
public:
    Ref<IListMgrFrame> NewListFrame() override { return std::make_shared<TListMgrFrame>(); }
    Ref<IListMgrDlg> NewListDialog() override { return std::make_shared<TListMgrDlg>(); }
    Ref<IListMgrSiteScan> NewSiteScan() override { return std::make_shared<TListMgrSiteScan>(); }
};

} // namespace

} // namespace zqListMgr

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<zqListMgr::TListMgrFactory>();
}
