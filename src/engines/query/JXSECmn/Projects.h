#pragma once
// The tools' own ids of projects, and named texts and variables that all query tools share.
#include "JXSECmn/Fib.h"

namespace JXSECmn {

QString NormalizeDomain(const QString &url); // the host behind "://" in lower case

// The id in "zarazi" by the site's address, in other capitals unless these are another project's; 0: there is none. A new one is committed at once.
int CheckProject_new(TFib &fib, const QString &url, bool create);
int CheckProject_new(const QString &alias, const QString &url, bool create);

// The same in "SEDATA". The first creates what is missing; the second commits only when it had to open the cursor.
int CheckProject(const QString &name);
int doCheckProject(TFib &fib, const QString &name, bool create);

// Read and write a value of the table DATASTORE in SEDATA.
QString ReadDataStoreStr(const QString &name);
void WriteDataStoreStr(const QString &name, const QString &text);
inline void WriteDataStoreStr(const QString &name, qint64 number) { WriteDataStoreStr(name, QString::number(number)); }

QString GetKBValue(const QString &name);   // a variable of the knowledge base, the user's value first
bool CheckSEDataDBRevision(int revision); // is it at least that new?

} // namespace JXSECmn
