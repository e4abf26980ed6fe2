#pragma once

#include "../../../core/document/tests/DocumentTest.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/kinds/writers/imagesequence/HYImageWriterOutputDestination.h"
#include "app/kinds/writers/recording/HYFileWriterOutputDestination.h"
#include "platform/object/NotificationCenter.h"

#include <QDir>
#include <gmock/gmock.h>

namespace vela::testing {

// A show that runs, with a blue picture, and outputs that write into `folder`.
struct WriterTest : DocumentTest {
    Ref<HYDocument> show;
    Ref<HYOutputDestinationManager> manager;

    void SetUp() override {
        DocumentTest::SetUp();
        show = newsShow();
        manager = show->outputDestinationManager;
    }
    void TearDown() override {
        DocumentTest::TearDown();
        EXPECT_TRUE(HYOutputDispatcher::waitUntilAllWritersAreClosed(Seconds(60)));
        endTurn();
    }
    template <typename Kind> Ref<Kind> add(const QString& className, const QString& filename) {
        const auto output = manager->addOutputDestination(*HYOutputDestinationTemplate::forClassName(className));
        output->settings->updateWithApiRepresentation({{"location", folder.path()}, {"filename", filename}});
        endTurn();
        return std::static_pointer_cast<Kind>(output);
    }
    Ref<HYFileWriterOutputDestination> addRecording(const QString& filename = "Take") {
        return add<HYFileWriterOutputDestination>("HYFileWriterOutputDestination", filename);
    }
    Ref<HYImageWriterOutputDestination> addImages(const QString& filename) {
        return add<HYImageWriterOutputDestination>("HYImageWriterOutputDestination", filename);
    }
    QStringList files() const { return QDir(folder.path()).entryList(QDir::Files | QDir::Hidden); }
    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 60000); }
    static std::string issueOf(const Ref<HYOutputDestination>& output) {
        return output->troubles->gravest().text.toStdString();
    }
};

} // namespace vela::testing
