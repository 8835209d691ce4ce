#pragma once
#include "core/Extensions.h"
#include <QIcon>

namespace JXSECmn {

// A node of what a tool offers to the import of others: as it is a report, whose profiles lie below it. Those derive from it.
class TExporter : public Object<core::IExporter>
{
public:
    TExporter(const QString &name, const QString &caption) : m_name(name), m_caption(caption) {}
    QString GetName() const override { return m_name; }
    QString GetCaption() const override { return m_caption; }
    int GetImageIndex() const override { return -1; }
    QIcon GetPicture() const override { return {}; }
    bool HasData() override { return false; }
    Ref<IInterface> GetData() override { return {}; }
    void Cancel() override {}
    Ref<core::IExporter> GetFirstChild() override { return FirstChild; }
    Ref<core::IExporter> GetNext() override { return Next; }

    Ref<core::IExporter> FirstChild, Next;

private:
    const QString m_name, m_caption;
};

} // namespace JXSECmn
