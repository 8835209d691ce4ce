#include "zqVaxoKrnl/window/TipWindow.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqVaxoKrnl/Main.h"
#include <QCheckBox>
#include <QFile>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

namespace zqVaxoKrnl {

TTipWindow::TTipWindow(QWidget *parent) : QDialog(parent), m_text(new QLabel), m_show(new QCheckBox(tr("Show Tips on Start")))
{
    QFile file(platform::programFile("BIN/tips.txt"));
    if (file.open(QIODevice::ReadOnly))
        m_tips = QString::fromUtf8(file.readAll()).split(u'\n', Qt::SkipEmptyParts);

    setWindowTitle(tr("Did you know..."));
    setFixedWidth(448);
    m_text->setWordWrap(true);
    m_text->setMinimumHeight(80);
    m_text->setAlignment(Qt::AlignTop);
    m_show->setChecked(true);
    auto *next = new QPushButton(tr("&Next Tip"));
    connect(next, &QPushButton::clicked, this, &TTipWindow::showNext);
    auto *close = new QPushButton(tr("&Close"));
    close->setDefault(true);
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    auto *title = new QLabel(tr("Did you know..."));
    title->setProperty("style", "dialog_header_text");
    auto *row = new QHBoxLayout;
    row->addWidget(m_show);
    row->addStretch();
    row->addWidget(next);
    row->addWidget(close);
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(12);
    column->addWidget(title);
    column->addWidget(m_text);
    column->addLayout(row);
    showNext();
}

bool TTipWindow::ShowTips() const
{
    return m_show->isChecked();
}

void TTipWindow::showNext()
{
    if (m_tips.isEmpty())
        return;
    const int next = platform::Registry::value(UiKey(), "NextTip", 0).toInt() % int(m_tips.size());
    m_text->setText(m_tips[next]);
    platform::remember(UiKey(), "NextTip", next + 1);
}

} // namespace zqVaxoKrnl
