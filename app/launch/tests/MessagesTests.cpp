#include "ShellTest.h"
#include "app/base/shell/errors/HYError.h"
#include "app/base/shell/errors/HYErrorController.h"
#include "app/base/shell/errors/HYErrorsTable.h"
#include "app/base/shell/windows/NMProgressController.h"
#include "app/launch/preferences/HYPrefsSoftwareUpdate.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/Pictures.h"
#include "platform/testing/Testing.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/tests/Answers.h"

#include <QApplication>
#include <QLabel>
#include <QListView>
#include <QProgressBar>
#include <QPushButton>
#include <QTest>
#include <thread>

namespace vela {
namespace {

class Messages : public ShellTest {
protected:
    void SetUp() override { before_ = Alert::setAnswerer({}); }
    void TearDown() override { Alert::setAnswerer(before_); }

    // The alert that stands by itself.
    static QWidget* alert() {
        for (QWidget* each : QApplication::topLevelWidgets())
            if (each->isVisible() && each->objectName() == "alert") return each;
        return nullptr;
    }

private:
    Alert::Answerer before_;
};

const Error unknownSource = HYError::errorWithCode(HYError::UnableToLoadSource);

TEST_F(Messages, SeveralErrorsStandInATable) {
    const Error disk("Disk", 1,
                     {{ErrorDescriptionKey, "The recording \"Evening Show\" could not be written."},
                      {ErrorFailureReasonKey, "The disk is full."},
                      {ErrorRecoverySuggestionKey, "Free some space, or choose another folder for recordings."}});
    HYErrorController::sharedErrorController().displayError(
        HYError::errorWithUnderlyingErrors({unknownSource, disk, unknownSource}));
    ASSERT_TRUE(alert());
    testing::checkPictures(*alert(), "errors");
    EXPECT_EQ(alert()->findChild<QListView*>()->model()->rowCount(), 3);
    alert()->close();
}

TEST_F(Messages, TheTableAlsoStandsOnAWindow) {
    QWidget document;
    document.show();
    HYErrorController::sharedErrorController().displayErrors({unknownSource, unknownSource}, [&] { return &document; });
    const auto* table = document.findChild<QListView*>();
    ASSERT_TRUE(table);
    EXPECT_TRUE(table->isVisible());
}

TEST_F(Messages, RowsTellWhatAnErrorHas) {
    const auto error = [](const char* description, const char* reason, const char* suggestion) {
        return Error("Any", 1,
                     {{ErrorDescriptionKey, description},
                      {ErrorFailureReasonKey, reason},
                      {ErrorRecoverySuggestionKey, suggestion}});
    };
    HYErrorsDataSource source;
    source.setErrors({error("D", "F", "R"), error("D", "", "R"), error("D", "F", ""), error("D", "", "")});
    QStringList texts;
    for (int row = 0; row < source.rowCount(); ++row) texts += source.index(row).data().toString();
    EXPECT_EQ(texts, QStringList({"D\nF\nR", "D\nR", "D\nF", "D"}));
}

TEST_F(Messages, ASuppressedErrorStaysAway) {
    int shown = 0;
    Alert::setAnswerer([&](Alert& alert) {
        ++shown;
        EXPECT_TRUE(alert.showsSuppressionButton);
        alert.isSuppressed = true;
        return Alert::FirstButton;
    });
    auto& errors = HYErrorController::sharedErrorController();
    std::thread([&] { errors.displayError(unknownSource, "OpenRecentDocument"); }).join();
    EXPECT_EQ(shown, 0); // nobody waits for the user
    EXPECT_TRUE(testing::spinUntil([&] { return shown == 1; }));
    testing::hearAnswers();
    EXPECT_TRUE(UserDefaults::standard().boolValue("HYErrorSuppressOpenRecentDocument"));
    errors.displayError(unknownSource, "OpenRecentDocument");
    errors.displayError({}, "SaveAsTemplate");
    EXPECT_EQ(shown, 1);
    errors.displayError(unknownSource, "SaveAsTemplate");
    EXPECT_EQ(shown, 2);
}

TEST_F(Messages, ProgressStaysWithinItsBoundsAndHoldsUpNobody) {
    const auto own = make<NMProgressController>();
    auto& progress = *own;
    progress.beginProgress("Opening \"Evening Show\"", "Loading sources…", 98);
    progress.incrementProgressByValue(5);
    EXPECT_EQ(progress.progress(), 100);
    progress.setProgress(3);
    progress.incrementProgressByValue(-10);
    EXPECT_EQ(progress.progress(), 0);
    progress.setMaximumProgress(4);
    std::thread([&] { progress.incrementProgressWithText("Loading layers…"); }).join();
    EXPECT_TRUE(testing::spinUntil([&] { return progress.progress() == 1; }));
    EXPECT_EQ(progress.window()->findChild<QProgressBar*>()->value(), 250);
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
    EXPECT_FALSE(progress.window()->close()) << "the user cannot end it";
    int cancelled = 0;
    progress.letCancel([&] { ++cancelled; });
    testing::checkPictures(*progress.window(), "progress");
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(progress.window()->close());
    EXPECT_TRUE(testing::spinUntil([&] { return cancelled == 1; }));
    progress.endProgress();
    EXPECT_FALSE(progress.isVisible());
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr);

    QWidget document;
    document.show();
    progress.beginProgressSheet("Title", "Text", 0, &document);
    EXPECT_EQ(progress.window()->parentWidget(), &document);
    progress.endProgress();
    EXPECT_EQ(progress.window()->parentWidget(), nullptr);
    EXPECT_FALSE(progress.isVisible());
}

TEST_F(Messages, TheProfileOfTheMachineIsATable) {
    HYPrefsSoftwareUpdateDetailsView details;
    details.profileData = HYPrefsSoftwareUpdate::profileData();
    EXPECT_FALSE(details.profileData.isEmpty());
    testing::checkPictures(*details.view(), "profile");
}

TEST_F(Messages, TheProfileOpensBesideItsButton) {
    QWidget* window = openPane("HYPrefsSoftwareUpdate");
    for (auto* button : window->findChildren<QAbstractButton*>())
        if (button->text() == "Show Description…") QTest::mouseClick(button, Qt::LeftButton);
    const auto popover = [] {
        for (QWidget* each : QApplication::topLevelWidgets())
            if (each->isVisible() && each->findChild<QWidget*>("HYPrefsSoftwareUpdateDetailsView")) return each;
        return static_cast<QWidget*>(nullptr);
    };
    EXPECT_TRUE(testing::spinUntil([&] { return popover() != nullptr; }));
    if (popover()) popover()->close();
}

} // namespace
} // namespace vela
