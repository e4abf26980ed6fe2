#include "app/base/uikit/controls/HYTheme.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/document/tests/DocumentTest.h"
#include "app/core/document/tests/Shows.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/window/mixer/graph/DataModelWindow.h"
#include "platform/testing/Pictures.h"
#include "platform/ui/Button.h"
#include "platform/ui/SegmentedControl.h"
#include "platform/ui/WindowController.h"

#include <QLabel>
#include <QTest>

namespace vela::testing {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

TEST_F(DocumentTest, TheDataModelFollowsTheShowWhenItIsAsked) {
    HYTheme::sharedTheme().applyToApplication();
    const auto show = blank();
    fillNewsShow(show);
    const auto add = [&](const char* kind) {
        return std::static_pointer_cast<HYWriterOutputDestination>(
            show->outputDestinationManager->addOutputDestination(*HYOutputDestinationTemplate::forClassName(kind)));
    };
    add("HYFullscreenOutputDestination");
    const auto sound = add("HYAudioOutputDestination");
    const auto graph = show->attachment<DataModelWindow>();
    graph->showDataModelView();
    QWidget* window = graph->dataModelGraphWindowController->window();
    const auto text = [&] {
        QCoreApplication::processEvents();
        QStringList all;
        for (const QLabel* label : window->findChildren<QLabel*>()) all += label->text();
        return all.join('|').toStdString();
    };
    EXPECT_THAT(text(), ::testing::AllOf(HasSubstr("Name:|Audio|Mix:|0 - "), HasSubstr("Available Mixes:|127"),
                                         Not(HasSubstr("Studio")), Not(HasSubstr("Fullscreen")),
                                         Not(HasSubstr("Output Vol:"))));

    const auto mix = show->audioMixer->createMix();
    mix->title = QStringLiteral("Stage");
    mix->mute = true;
    mix->outputVolume = 0.5;
    sound->audioProvider()->selectAudioMix(mix->mixID);
    window->findChild<Button*>("refresh")->click();
    EXPECT_THAT(text(), ::testing::AllOf(HasSubstr("Mix:|1 - Stage|"), HasSubstr("Active Mixes:|0 1")));
    window->findChild<Button*>("1 - Stage (muted)")->click();
    auto* filter = window->findChild<SegmentedControl*>();
    window->show();
    QTest::mouseClick(filter, Qt::LeftButton, {}, filter->rectOf(0).center());
    EXPECT_THAT(text(),
                ::testing::AllOf(HasSubstr("|Output Vol:|0.50"), HasSubstr("Name:|Studio"), HasSubstr("Fullscreen")));
    checkPictures(*window, "DataModel");
}

} // namespace
} // namespace vela::testing
