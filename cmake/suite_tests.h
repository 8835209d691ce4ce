// Precompiled for the test programs.
#ifndef SUITE_TESTS_H
#define SUITE_TESTS_H
#include "suite_widgets.h"
#include <QTemporaryDir>
#include <QTest>
#include <gmock/gmock.h>
#endif
