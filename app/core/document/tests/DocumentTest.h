#pragma once

#include "Shows.h"
#include "app/core/document/Departure.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/HYShowSettings.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/testing/Testing.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela::testing {

// Opens shows through the controller and answers its questions.
struct DocumentTest : ::testing::Test {
    HYDocumentController& controller = HYDocumentController::sharedDocumentController();
    const QTemporaryDir folder;
    const QString path = folder.filePath("News.hyshow");
    const QUrl url = QUrl::fromLocalFile(path);
    QStringList asked, answers; // the alerts' messages, and the buttons to press
    QString chosenPath;
    Error error;

    void SetUp() override {
        Alert::setAnswerer([this](Alert& alert) {
            asked.append(alert.messageText);
            const QString answer = answers.isEmpty() ? "OK" : answers.takeFirst();
            EXPECT_TRUE(alert.buttons.contains(answer)) << qPrintable(alert.messageText);
            return Alert::FirstButton + int(alert.buttons.indexOf(answer));
        });
        FilePanel::setAnswerer([this](FilePanel&) { return QStringList{chosenPath}; });
    }
    void TearDown() override {
        Departure::closeAll();
        Alert::setAnswerer({});
        FilePanel::setAnswerer({});
    }

    Ref<HYDocument> await(const std::function<void(HYDocumentController::Completion)>& begin) {
        std::optional<Ref<HYDocument>> result;
        begin([&](const Ref<HYDocument>& document, bool, const Error& failure) {
            result = document;
            error = failure;
        });
        if (!spinUntil([&] { return result.has_value(); }, 120000)) qFatal("The show did not open.");
        return *result;
    }
    Ref<HYDocument> blank() {
        return await([&](auto done) { controller.newBlankDocument(done); });
    }
    Ref<HYDocument> open(const QString& package) {
        return await(
            [&](auto done) { controller.openDocumentWithContentsOfURL(QUrl::fromLocalFile(package), false, done); });
    }
    Ref<HYDocument> newsShow() {
        const auto show = blank();
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;
        fillNewsShow(show);
        endTurn();
        return show;
    }
    // Leaves it at `path`, closed.
    void storeNewsShow() {
        const auto show = newsShow();
        ASSERT_TRUE(shows(*show, Qt::blue));
        // A variant learns its name from a render.
        const auto variant = show->layers->layers().last()->editSetting();
        ASSERT_TRUE(spinUntil([&] { return variant->name().contains("Studio"); }, 30000))
            << qPrintable(variant->name());
        ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
        show->close();
    }

    // What the show's handlers hear when the user was asked and all is saved.
    static bool answerOf(const std::function<void(HYDocument::Answer)>& begin) {
        const auto answer = std::make_shared<std::optional<bool>>();
        begin([answer](bool heard) { *answer = heard; });
        if (!spinUntil([&] { return answer->has_value(); }, 120000)) qFatal("The show does not answer.");
        return **answer;
    }
    static bool saves(const Ref<HYDocument>& show, HYDocument::SaveOperation operation = HYDocument::Save) {
        return answerOf([&](auto then) { show->saveDocument(operation, then); });
    }
    static bool mayClose(const Ref<HYDocument>& show) {
        return answerOf([&](auto then) { show->canCloseDocument(then); });
    }
    static bool closes(const Ref<HYDocument>& show) {
        return answerOf([&](auto then) { show->requestClose(then); });
    }

    static void endTurn() {
        bool isOver = false;
        Queue::main().async([&] { isOver = true; });
        spinUntil([&] { return isOver; }, 120000);
    }
    static QVariantMap stored(const QString& package) {
        return readDictionaryFile(package + "/Document.plist").valueOr({});
    }
    void editStored(const std::function<void(QVariantMap&)>& edit) {
        QVariantMap document = stored(path);
        edit(document);
        ASSERT_TRUE(writePropertyListFile(path + "/Document.plist", document));
    }
    // Whether the program comes to show that colour in its middle.
    static bool shows(const Show& show, const QColor& color) {
        return spinUntil(
            [&] {
                const auto frame = show.programRenderingEngine->latestFrame();
                const QImage picture = frame ? PixelBuffer::image(frame) : QImage();
                return picture.size() == show.videoSize() && picture.pixelColor(picture.rect().center()) == color;
            },
            30000);
    }
};

} // namespace vela::testing
