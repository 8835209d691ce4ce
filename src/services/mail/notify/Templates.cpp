/*
 * Turns a template name and HTML arguments into a message, through one formatter object that is
 * registered as "notify.templates" while a TemplatesRegistration lives.
 */
#include "notify/Templates.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"

namespace notify {

class TMessageFormatter : public Object<IMessageTemplateFormatter, core::IMessageTemplateWrapper>
{
public:
    QString FormatTemplate(const QString &name, const QStringList &arguments) override
    {
        QString text = pattern(name);
        qsizetype from = 0;
        for (const QString &argument : arguments) {
            // The search goes on behind the inserted argument, so a "%s" within it stays as it is.
            // Arguments left over when the placeholders run out are dropped.
            from = text.indexOf("%s", from);
            if (from < 0)
                break;
            text.replace(from, 2, argument);
            from += argument.size();
        }
        return text;
    }
    QString WrapInTemplate(const QString &name, const QString &text) override
    {
        // An empty pattern means an unknown name, and the text comes back as it was. One full stop
        // at the end is cut: "Timeout. Try again." ends as "Try again.<br>".
        return pattern(name).isEmpty() ? text : FormatTemplate(name, {text.endsWith(u'.') ? text.chopped(1) : text}); // the sentence goes on
    }

private:
    static QString pattern(const QString &name)
    {
        if (name != "connection.test")
            return {};
        return tr("Connection error: %s.<br>Check your Internet <a href=\"action://HostForm.acConnectionSettings\">connection "
                  "settings</a> and make sure your firewall does not block queries performed by the program.<br>You can test connection "
                  "by pressing the link below.<br><br><a href=\"action://HostForm.acCheckConnection\">Test connection...</a>");
    }
};

static const QString s_name = QStringLiteral("notify.templates");

TemplatesRegistration::TemplatesRegistration()
{
    core::Core()->Register(s_name, std::make_shared<TMessageFormatter>());
}

TemplatesRegistration::~TemplatesRegistration()
{
    core::Core()->Register(s_name, {});
}

} // namespace notify
