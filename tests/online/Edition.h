// BIN/edition.ini has these lines while it lives.
#pragma once
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QFile>

struct Edition
{
    explicit Edition(const QByteArray &lines) { platform::writeFile(file, lines); }
    ~Edition() { platform::writeFile(file, before); }
    Edition(const Edition &) = delete;
    Edition &operator=(const Edition &) = delete;

    const QString file = platform::programFile("BIN/edition.ini");
    const QByteArray before = QFile::exists(file) ? platform::readFile(file) : QByteArray();
};
