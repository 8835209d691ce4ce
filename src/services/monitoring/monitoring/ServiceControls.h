#pragma once
// The boxes of the services that can be monitored, with their settings. They alone hold what the user has changed.
#include "Watchmgr/Objects.h"
#include <QMap>
#include <QWidget>
#include <functional>

class QCheckBox;
class QLineEdit;

namespace monitoring {

class TServiceControls : public QWidget
{
public:
    explicit TServiceControls(const QString &siteUrl);

    void Fill(const Watchmgr::TClientServices &services);
    [[nodiscard]] bool WriteTo(Watchmgr::TClientServices &services); // false: a port is wrong, and the user has been told
    void Highlight(const QList<int> &types);                         // and no others
    bool HasBasicService() const;
    void CheckBasicServices();

    std::function<void()> OnEdited;
    std::function<bool()> MayDropBasicServices; // when the last one is unchecked

private:
    QCheckBox *addBox(int type, const char *name, const QString &caption);
    QLineEdit *addEdit(const char *name);
    QLayout *userPort(int type, const char *box, const char *edit);
    QWidget *contentCheck(const QString &siteUrl);
    void edited();

    QMap<int, QCheckBox *> m_boxes; // by the services' `sv_id`
    QMap<int, QLineEdit *> m_ports;
    QList<QLineEdit *> m_content; // page, keyword, error texts
    QCheckBox *m_additional;
    bool m_filling = false;
};

} // namespace monitoring
