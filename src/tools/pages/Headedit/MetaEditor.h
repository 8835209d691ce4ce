#pragma once
// The title and the meta tags of one page or of several at once, on two sheets. What is typed becomes a change for all of them;
// a tag that differs between the pages says so until somebody types into it.
#include "Headedit/KeywordTable.h"
#include "Headedit/MetaTags.h"

class QAbstractButton;
class QDateEdit;
class QLabel;
class QLineEdit;
class QTimeEdit;

namespace Headedit {

QString EncodeHtmlEntities(const QString &text);
QString FormatExpiresDate(const QDateTime &date);
QDateTime ParseExpiresDate(const QString &text); // as written there, which is GMT; null when it can't be read

class MetaEditor : public QObject
{
    Q_OBJECT

public:
    MetaEditor();

    QWidget *importantTags() const { return m_important; }
    QWidget *optionalTags() const { return m_optional; }

    void clear();
    // For each selected page, the values as they stand in it; then UpdateTemplateMarkers() shows them.
    void ShowTagValue(MetaTag tag, const QString &value, bool firstPage, bool locked);
    void UpdateTemplateMarkers();
    void setReadOnly(bool readOnly);
    void setKeepLocked(bool keep); // what lies in the locked part of every page's template can't be edited
    void setKeywords(const QStringList &keywords);

    const std::vector<TagChange> &changes() const { return m_changes; }
    void changesSaved();
    void forgetChanges(); // shows the pages' values again

Q_SIGNALS:
    void save();

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    enum Lock { Nowhere, OnAllPages, OnSomePages };
    struct Field
    {
        std::vector<QWidget *> controls; // the refresh tag has two
        QLabel *marker = nullptr;
        QAbstractButton *remove = nullptr;
        QString value; // of the first page
        Lock locked = Nowhere;
        bool mixed = false, edited = false;
    };
    struct Count // beside the title, the keywords and the description
    {
        QLabel *words, *characters;
        QWidget *warning;
        KeywordTable *table;
    };

    QWidget *makeImportantTags();
    QWidget *makeOptionalTags();
    template<class Control> Control *add(MetaTag tag, const char *name, Control *control);
    QWidget *marker(MetaTag tag);
    QWidget *removeButton(MetaTag tag, const char *name);
    QLayout *counted(MetaTag tag, const QString &label, const char *prefix);
    QWidget *expiry();

    void showValue(MetaTag tag);
    void showExpiry(bool pickers);
    void showCounts();
    void updateControls();
    void edited(MetaTag tag);
    void completeRefresh();
    void remove(MetaTag tag);
    QLayout *saveLine();
    QString newTag(MetaTag tag) const;

    Field m_fields[MetaTagCount];
    Count m_counts[Keywords + 1];
    std::vector<QWidget *> m_saves;
    QDateEdit *m_date = nullptr;
    QTimeEdit *m_time = nullptr;
    QStringList m_keywords;
    std::vector<TagChange> m_changes;
    bool m_loading = false, m_readOnly = false, m_keepLocked = false;
    QTimer m_calm;
    QWidget *m_important, *m_optional;
};

} // namespace Headedit
