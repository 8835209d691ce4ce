#pragma once
// The buttons that choose among a project's search profiles, or the filters of its list, and make, edit, rename, copy and delete them.
#include "Allycore/KernelProfiles.h"
#include "platform/objects/Interface.h"
#include <QWidget>

namespace Profframe {
class IProfframe;
}

namespace Allyscout {

class TNamedSelector : public QWidget
{
public:
    void SetProject(int projectId, const QString &wantedName); // an unknown name: the first. Raises nothing
    QString ActiveName() const;                                // empty without any
    std::function<void()> OnChange;                            // another is active, or this one has changed

protected:
    explicit TNamedSelector(bool filters);
    virtual QList<Allycore::TNamedRow> readRows() const = 0;
    QString storedName(const QString &id) const;
    void changed() const;

    const Ref<Profframe::IProfframe> m_frame;
    int m_project = 0;

private:
    bool m_filling = false;
};

class TProfileSelector : public TNamedSelector
{
public:
    TProfileSelector();
    void EditActive(); // without any, a new one

private:
    QList<Allycore::TNamedRow> readRows() const override { return Allycore::ReadProfilesList(m_project); }
};

class TFilterSelector : public TNamedSelector
{
public:
    TFilterSelector();

private:
    QList<Allycore::TNamedRow> readRows() const override { return Allycore::ReadFiltersList(m_project); }
};

} // namespace Allyscout
