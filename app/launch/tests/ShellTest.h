#pragma once

#include <gtest/gtest.h>

class QWidget;
class QString;

namespace vela {

// The application as it runs, within the test's process, with windows that tests see and use.
class ShellTest : public ::testing::Test {
protected:
    static void SetUpTestSuite();
    static void TearDownTestSuite();

    // The preferences window, open on that pane.
    static QWidget* openPane(const QString& paneID);
};

} // namespace vela
