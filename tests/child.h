// Tests of several processes: a child runs one test of the same program, in the same program folder. Such a test is written
//     TEST(Child, DISABLED_Writes) { … }
// so that it runs in no other way, and started with startChild("Writes", "its argument").
#pragma once
#include <QCoreApplication>
#include <QProcess>
#include <memory>

inline std::unique_ptr<QProcess> startChild(const QString &test, const QString &argument = {})
{
    auto child = std::make_unique<QProcess>();
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("SORVANE_CHILD"), argument);
    child->setProcessEnvironment(environment);
    child->setProcessChannelMode(QProcess::ForwardedErrorChannel);
    child->start(QCoreApplication::applicationFilePath(),
                 {QStringLiteral("--gtest_also_run_disabled_tests"), QStringLiteral("--gtest_filter=Child.DISABLED_") + test});
    return child;
}

// For the child: what its parent has told it.
inline QString childArgument()
{
    return qEnvironmentVariable("SORVANE_CHILD");
}

inline bool succeeded(const std::unique_ptr<QProcess> &child)
{
    return child->waitForFinished() && child->exitStatus() == QProcess::NormalExit && child->exitCode() == 0;
}
