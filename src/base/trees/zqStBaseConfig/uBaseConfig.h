#pragma once
// A project's settings: variables with the names under which they are stored, and the pages that edit them.
//
//     class TLookCfg : public TzqBaseConfig
//     {
//     public:
//         TLookCfg(TzqMainConfig &owner, bool &grid) : TzqBaseConfig(owner, tr("Look")), m_grid(grid) { owner.AddVars("Grid", grid); }
//         QLayout *CreateFrame() override { return column({editor(m_grid, tr("Show the grid"))}); }
//     };
//
// Only what was changed here is written, so tools that share a group don't undo each other's changes. The database's refusal
// is thrown.
#include "zqVaxoNav/SettingsPages.h"

namespace zqStBaseConfig {

class TzqMainConfig;

struct TConfigParams
{
    int Project = 0;
    QString Group{}, Address{}; // of the variables that name none; of the project
};

class TzqBaseConfig
{
public:
    TzqBaseConfig(TzqMainConfig &owner, const QString &caption, const TzqBaseConfig *above = nullptr);
    virtual ~TzqBaseConfig() = default;

    virtual QLayout *CreateFrame() = 0;        // for each dialog anew; the controls write into the variables
    virtual bool SaveParams() { return true; } // tidies them first; false: the user has been told what is wrong

    TzqMainConfig &Owner;
    const QString Caption;
    const TzqBaseConfig *const Above;
};

class TzqMainConfig
{
public:
    TzqMainConfig() = default;
    virtual ~TzqMainConfig() = default;
    Q_DISABLE_COPY_MOVE(TzqMainConfig)

    using TCoding = std::function<QVariant(const QVariant &value)>;

    // What the variable holds now is its default.
    template<class Value>
    void AddVars(const QString &name, Value &variable, const QString &group = {})
    {
        add(name, {group, QVariant::fromValue(variable), [&variable] { return QVariant::fromValue(variable); },
                   [&variable](const QVariant &value) { variable = value.value<Value>(); }});
    }
    // All values whose names end so. The default holds while none of them is stored.
    void AddParamMask(const QString &ending, QVariantMap &values);
    void SetCoding(const QString &name, TCoding toStored, TCoding fromStored);

    void LoadParams(const TConfigParams &params); // also takes back what wasn't saved
    void SaveParams();
    bool Modified() const;
    const TConfigParams &Params() const { return m_params; }

    QVariant GetParams(const QString &name) const;
    void SetParams(const QString &name, const QVariant &value); // what doesn't fit the variable gives its default
    void OnlyThisSave(const QString &name, const QVariant &value);

    const QList<TzqBaseConfig *> &GetConfigs() const { return m_pages; }

private:
    friend TzqBaseConfig;
    struct TVar
    {
        QString Group;
        QVariant Default;
        std::function<QVariant()> Get;
        std::function<void(const QVariant &)> Set;
        QVariant Saved = Default;
        TCoding ToStored{}, FromStored{};
        bool IsMask = false;
    };
    void add(const QString &name, TVar var);
    TVar &find(const QString &name);
    void save(const QStringList &names);
    QString groupOf(const TVar &var) const { return var.Group.isEmpty() ? m_params.Group : var.Group; }

    QMap<QString, TVar> m_vars;
    QList<TzqBaseConfig *> m_pages;
    TConfigParams m_params;
};

// The tree of some of the pages, with the chosen one beside it.
class Tfrm_zqBaseConfig : public zqVaxoNav::TSettingsPages
{
public:
    explicit Tfrm_zqBaseConfig(const QList<TzqBaseConfig *> &pages);

    bool SaveParams();              // false: a page objects, and is shown
    std::function<void()> OnChange; // after the user has used a control

private:
    const QList<TzqBaseConfig *> m_shown;
};

} // namespace zqStBaseConfig
