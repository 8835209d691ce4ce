// A new project, open in the keyword tool's database, with a run to drive.
#pragma once
#include "NewProject.h"
#include "Termcore/Lists.h"
#include "Termcore/Run.h"
#include "core/Events.h"
#include "core/Log.h"
#include "print.h"
#include <QTest>
#include <gtest/gtest.h>

struct Shop
{
    Shop()
    {
        dat.OpenProject(project, "http://shop.test/");
        run.OnFinish = [this](const Termcore::TRunOutcome &ended) { outcome = ended, ++finishes; };
    }

    static QStringList phrases(const QList<Termcore::TKeyword> &keywords)
    {
        QStringList texts;
        for (const Termcore::TKeyword &keyword : keywords)
            texts += keyword.Phrase;
        return texts;
    }
    int id(const QString &phrase) const { return dat.Keywords().value(phrases(dat.Keywords()).indexOf(phrase)).Id; }

    void choose(const std::function<void(Termcore::TOptions &)> &change)
    {
        Termcore::TOptions options = dat.Options();
        change(options);
        dat.SetOptions(options);
    }
    void rankOn(Termcore::TView view, int engine, int pages)
    {
        const Termcore::TQuerySettings settings(dat, view);
        settings.Profile()->Delete(-101);
        settings.Profile()->GetChild(-101)->SetValue(engine, true);
        settings.Profile()->SetValue(-106, pages);
        settings.Store(dat);
    }

    // "green tea|12|" for each keyword: its figures in these columns, nothing where they are unknown.
    QStringList table(Termcore::TView view, const QList<Termcore::TKeyword> &keywords, const QList<Termcore::TMeasure> &columns) const
    {
        const Termcore::TViewData data(dat, view);
        QStringList lines;
        for (const Termcore::TKeyword &keyword : keywords) {
            lines += keyword.Phrase;
            for (const Termcore::TMeasure measure : columns) {
                const std::optional<double> figure = data.Figure(measure, keyword.Id);
                lines.last() += u'|' + (figure ? QString::number(*figure, 'g', 12) : QString());
            }
        }
        return lines;
    }

    void finish() { ASSERT_TRUE(QTest::qWaitFor([this] { return !run.IsRunning(); }, 60'000)); }
    void analyze(Termcore::TView view)
    {
        dat.SetAllChecked(view, true);
        run.Analyze(view);
        finish();
    }
    void search(Termcore::TView view, const QString &text = {})
    {
        run.Search(view, text);
        finish();
    }

    const int project = newProject()->GetId();
    Termcore::TDat dat;
    Termcore::TRun run{dat};
    Termcore::TRunOutcome outcome;
    int finishes = 0;
    QStringList log;

private:
    const core::Subscription m_log{"log::messages", [this](const auto &, int, const QVariant &item) {
        log += fromVariant<core::ILogItem>(item)->Record().text;
    }, core::PosterThread};
};
