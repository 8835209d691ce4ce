/*
 * A minimal window that counts how often a link has called it.
 */
#pragma once
#include <QWidget>

class ReportWindow : public QWidget
{
    Q_OBJECT
public:
    /* Q_INVOKABLE lets the method be called by its name at run time. */
    Q_INVOKABLE void FwbExport() { exports++; }
    int exports = 0;
};
