// Some tests run a second time in a world that is late: files lie on disks that have to wake up, and what is put on air
// comes a moment after it was asked for. In CMake `vela_late_tests` says which.
#pragma once

#include <QtGlobal>
#include <gtest/gtest.h>

// Leaves the test out there, and says why: what users of a slow disk meet, or that the test is about a quick one.
#define SKIP_LATE(why)                                                                                                 \
    if (qEnvironmentVariableIsSet("VELA_TEST_LATE")) GTEST_SKIP() << why
