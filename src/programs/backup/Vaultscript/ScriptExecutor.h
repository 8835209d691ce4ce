#pragma once
// Update and conversion scripts: SQL, with directives in lines of their own.
//
//     --ERR -607 GOTO DONE    when the block fails with this SQL code, go on behind the label
//     --SQL DONE              a label; the block ends here when a hook names it, or when it is JavaScript
//     --JAVA                  JavaScript, up to the next label
//     --LBL                   a comment
//
// Each statement commits by itself: whoever wants all or nothing keeps a copy of the file.
#include "platform/database/Database.h"

namespace Vaultscript {

class TdbmIBScriptExecutor
{
public:
    explicit TdbmIBScriptExecutor(const QString &file) : m_file(file) {} // a missing one is made by CREATE DATABASE

    std::function<void(const QString &program)> runJava; // the file is closed meanwhile

    platform::Database &GetConnection();
    int ReadRevision(); // 0: it tells none
    void RunScript(const QString &script);
    void RunUpdate(const QString &script, int revision); // and gives the database that revision

private:
    void runBlock(const QString &block);
    void runStatement(const QString &statement);

    QString m_file;
    platform::Database m_connection;
};

} // namespace Vaultscript
