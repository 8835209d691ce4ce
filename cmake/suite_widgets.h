// Precompiled for every deliverable with windows.
#ifndef SUITE_WIDGETS_H
#define SUITE_WIDGETS_H
#include "suite_core.h"
#include <QEvent>
#include <QImage>
#include <QPainter>
#include <QPixmap>
#include <QWidget>
#endif
