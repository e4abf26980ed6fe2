#include "PanelFixture.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/core/rendering/compositions/AccountInputs.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/tests/Compositions.h"
#include "app/core/sources/kinds/HYCompositionVideoSource.h"
#include "app/core/sources/kinds/HYImageVideoSource.h"
#include "app/window/editors/HYCompositionParameterView.h"
#include "app/window/sourcelist/editors/HYFilteredVideoSourceParametersViewController.h"
#include "libs/accounts/protocols/ServiceAccount.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Button.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"
#include "platform/ui/tests/Answers.h"

namespace vela::testing {
namespace {

class Editors : public PanelTest {
protected:
    Ref<HYImageVideoSource> addPicture(HYFileReferenceMode mode = HYFileReferenceModeAbsolutePath) const {
        const auto file = show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(write("a.png")), mode);
        const auto source = HYImageVideoSource::withFileReference(show, file);
        UndoDisabled disabled(show->undo);
        repository->insertSource(source);
        return source;
    }
    // Red at the left, blue at the right.
    QString write(const QString& name, int width = 64) const {
        QImage image(width, 32, QImage::Format_RGB32);
        image.fill(Qt::blue);
        QPainter(&image).fillRect(0, 0, width / 2, 32, Qt::red);
        image.save(folder.filePath(name));
        return folder.filePath(name);
    }
    static Ref<HYFilter> addFilter(HYSource& source, const QString& name) {
        return source.filterChain().addNewFilterFromTemplate(
            HYFilterTemplateRepository::sharedFilterTemplateRepository().templateForCompositionIdentifier(
                "com.nemba.velacast.filter." + name));
    }
    static QString numberInput(const HYProtocolRenderer& renderer) {
        for (const QString& key : renderer.ports().visibleInputKeys)
            if (renderer.portType(key) == PortTypeNumber) return key;
        return {};
    }
    static void choose(QWidget* within, const QString& name, int index) {
        auto* popUp = within->findChild<PopUpButton*>(name);
        popUp->setCurrentIndex(index);
        Q_EMIT popUp->activated(index);
    }
    QTemporaryDir folder;
};

TEST_F(Editors, EditsReachTheLiveFilterAndNothingComesBack) {
    const auto source = addPicture();
    const auto filter = addFilter(*source, "blur");
    const QString key = numberInput(*filter);
    filter->setValue(0.25, key);
    lastStep();
    undo->removeAllActions();

    auto editor = make<HYFilteredVideoSourceParametersViewController>(source, filter);
    editor->view()->show();
    const auto copy = editor->privateCopy();
    ASSERT_TRUE(spinUntil([&] { return copy->patchProxyUI() && editor->renderingEngine()->latestFrame(); }));
    EXPECT_TRUE(source->active());
    EXPECT_EQ(copy->valueForInputKey(key), 0.25);
    EXPECT_FALSE(undo->canUndo());
    EXPECT_FALSE(editor->view()->findChild<HYCompositionParameterView*>()->parameterViewControllers().contains(
        CompositionInputImageKey));

    for (const double value : {0.4, 0.5}) copy->setValue(value, key);
    EXPECT_EQ(filter->valueForInputKey(key), 0.5);
    lastStep();
    EXPECT_TRUE(undo->canUndo());
    undo->undo();
    EXPECT_EQ(filter->valueForInputKey(key), 0.25);
    EXPECT_EQ(copy->valueForInputKey(key), 0.25);
    EXPECT_EQ(source->filters.size(), 1);
    undo->redo();
    EXPECT_EQ(filter->valueForInputKey(key), 0.5);
    EXPECT_EQ(copy->valueForInputKey(key), 0.5);
    filter->setValue(0.75, key);
    EXPECT_EQ(copy->valueForInputKey(key), 0.5);

    editor = nullptr;
    EXPECT_FALSE(source->active());
    EXPECT_EQ(filter->valueForInputKey(key), 0.75);
    EXPECT_FALSE(filter->sourceForInputKey(CompositionInputImageKey));
}

TEST_F(Editors, RedoBringsBackAChosenFileOrAccount) {
    struct Ann : ServiceAccount {
        QString uuidString() const override { return "ann"; }
    };
    const auto ann = std::make_shared<Ann>();
    AccountInputs::offer({{ann, "Twitch", "ann"}});
    const QString clip = "clip_TypeFilePath", user = "user_TypeAccount";
    const auto source = addPicture();
    const auto filter =
        make<HYFilter>(compositionOf({{"inputImage", "image"}, {clip, "string", {}, ""}, {user, "string", {}, ""}}));
    source->filterChain().addFilter(filter, 0);
    lastStep();
    undo->removeAllActions();

    const auto editor = make<HYFilteredVideoSourceParametersViewController>(source, filter);
    editor->view()->show();
    const auto copy = editor->privateCopy();
    ASSERT_TRUE(spinUntil([&] { return copy->patchProxyUI() && editor->renderingEngine()->latestFrame(); }));
    const auto file = source->fileReference();
    for (const QString& key : {clip, user}) {
        copy->setInput(key == clip ? InputContent{.file = file} : InputContent{.value = ann->uuidString()}, key);
        lastStep();
        undo->undo();
        for (const auto& each : std::initializer_list<Ref<HYProtocolRenderer>>{filter, copy}) {
            EXPECT_EQ(each->valueForInputKey(key).toString(), "");
            EXPECT_FALSE(each->fileReferenceForInputKey(key));
        }
        undo->redo();
        for (const auto& each : std::initializer_list<Ref<HYProtocolRenderer>>{filter, copy}) {
            EXPECT_NE(each->valueForInputKey(key).toString(), "") << qPrintable(key);
            EXPECT_EQ(each->fileReferenceForInputKey(key), key == clip ? file : nullptr);
        }
    }
    AccountInputs::offer({});
}

TEST_F(Editors, PreviewAppliesTheFilterOnce) {
    const auto source = addPicture();
    const auto editor = make<HYFilteredVideoSourceParametersViewController>(source, addFilter(*source, "mirror"));
    editor->view()->show();
    EXPECT_TRUE(spinUntil([&] {
        const auto frame = editor->renderingEngine()->latestFrame();
        return frame && frame->size() == QSize(64, 32) && PixelBuffer::image(frame).pixelColor(4, 16) == Qt::blue;
    }));
}

TEST_F(Editors, TheLayoutButtonNamesTheOtherPlace) {
    const auto source = addPicture();
    const auto editor = make<HYFilteredVideoSourceParametersViewController>(source, addFilter(*source, "mirror"));
    const auto buttonFor = [&](const QString& toolTip) {
        const auto buttons = editor->view()->findChildren<Button*>();
        const auto found = std::ranges::find(buttons, toolTip, &QWidget::toolTip);
        return found == buttons.end() ? nullptr : *found;
    };
    const bool isBeside = UserDefaults::standard().boolValue("HYUserDefaultsOpenCompositionParameterViewHorizontally");
    const QString other = isBeside ? "Show top preview" : "Show side preview";
    const QString back = isBeside ? "Show side preview" : "Show top preview";
    for (const QString& toolTip : {other, back}) {
        ASSERT_TRUE(buttonFor(toolTip));
        buttonFor(toolTip)->click();
    }
    EXPECT_TRUE(buttonFor(other));
}

TEST_F(Editors, PreviewHasTheFiltersBefore) {
    const auto source = addPicture();
    addFilter(*source, "mirror");
    const auto editor = make<HYFilteredVideoSourceParametersViewController>(source, addFilter(*source, "mirror"));
    editor->view()->show();
    EXPECT_TRUE(spinUntil([&] { // mirrored twice
        const auto frame = editor->renderingEngine()->latestFrame();
        return frame && PixelBuffer::image(frame).pixelColor(4, 16) == Qt::red;
    }));
}

TEST_F(Editors, SourcesOfAFilterTravelAndStay) {
    const auto source = addPicture();
    const auto filter = addMask(*source);
    QStringList keys = filter->ports().sourceInputKeys;
    keys.removeAll(CompositionInputImageKey);
    auto editor = make<HYFilteredVideoSourceParametersViewController>(source, filter);
    editor->privateCopy()->setSource(add("mask"), keys.at(0));
    editor = nullptr;
    EXPECT_EQ(filter->sourceForInputKey(keys.at(0)), find("mask"));
}

TEST_F(Editors, PopoverTogglesAndGoesWithItsFilter) {
    const auto source = addPicture();
    addFilter(*source, "blur");
    auto* button = cellOf(source)->findChild<Button*>("settingsButton");
    for (const bool isOpen : {true, false, true}) {
        button->click();
        EXPECT_EQ(source->active(), isOpen);
    }
    source->filterChain().removeFilterAtIndex(0);
    EXPECT_TRUE(spinUntil([&] { return !source->active(); }));
}

TEST_F(Editors, ParametersCloseWhenTheirSourceIsUndone) {
    repository->insertSource(HYCompositionVideoSource::withCompositionTemplate(
        show, HYAnimationTemplateRepository::sharedAnimationTemplateRepository().templateForCompositionIdentifier(
                  HYPlaceholderCompositionIdentifier)));
    lastStep();
    for (Button* button : cellOf(list->itemAt(1))->findChildren<Button*>())
        if (button->text() == "Parameters…") button->click();
    const QPointer parameters(panel->view()->findChild<HYCompositionParameterView*>());
    ASSERT_TRUE(parameters && parameters->isVisible());
    const Weak<Object> source = list->itemAt(1);
    undo->undo();
    EXPECT_TRUE(spinUntil([&] { return !parameters && source.expired(); }));
}

TEST_F(Editors, CustomSizeBeginsWithTheShowsAndOpensItsRows) {
    const auto source = HYCompositionVideoSource::withCompositionTemplate(
        show, HYAnimationTemplateRepository::sharedAnimationTemplateRepository().templateForCompositionIdentifier(
                  HYPlaceholderCompositionIdentifier));
    repository->insertSource(source);
    lastStep();
    const int before = list->rectOf(1).height();
    EXPECT_GT(before, 100);
    choose(cellOf(source), "renderSize", 1);
    EXPECT_EQ(QSize(source->renderWidth(), source->renderHeight()), show->videoSize());
    EXPECT_TRUE(spinUntil([&] { return list->rectOf(1).height() > before + 30; }));
    lastStep();
    undo->undo();
    EXPECT_EQ(cellOf(source)->findChild<PopUpButton*>("renderSize")->currentIndex(), 0);
    EXPECT_TRUE(spinUntil([&] { return list->rectOf(1).height() == before; }));
    source->isExpanded = false;
    EXPECT_EQ(list->rectOf(1).height(), 60);
}

TEST_F(Editors, FileIsCopiedOrRelocated) {
    const auto source = addPicture();
    const auto settings = viewFor(source);
    choose(settings->view(), "fileReferenceMode", 1);
    EXPECT_EQ(source->fileReference()->referenceMode(), HYFileReferenceModeCopiedIntoDocument);
    EXPECT_EQ(lastStep(), "a File Reference Mode");
    ASSERT_TRUE(spinUntil([&] { return source->fileReference()->fileStatus() == HYFileStatusFound; }));

    QFile::remove(folder.filePath("a.png")); // the copy is all that is left
    choose(settings->view(), "fileReferenceMode", 0);
    EXPECT_EQ(source->fileReference()->referenceMode(), HYFileReferenceModeCopiedIntoDocument);
    EXPECT_EQ(settings->view()->findChild<PopUpButton*>()->currentIndex(), 1);
    EXPECT_EQ(settings->view()->findChild<FormRow*>()->error(), "The original file can't be found.");

    Alert::setAnswerer([](Alert&) { return int(Alert::SecondButton); });
    const QString other = write("b.png", 20);
    const auto before = FilePanel::setAnswerer([&](FilePanel&) { return QStringList{other}; });
    settings->perform("revealInFinder:", {});
    hearAnswers();
    FilePanel::setAnswerer(before);
    EXPECT_TRUE(spinUntil([&] { return source->image().width() == 20; }));
    EXPECT_EQ(source->fileReference()->referenceMode(), HYFileReferenceModeCopiedIntoDocument);
    EXPECT_EQ(settings->view()->findChild<FormRow*>()->error(), "");
    EXPECT_EQ(lastStep(), "a File");
    undo->undo();
    EXPECT_TRUE(spinUntil([&] { return source->image().width() == 64; }));
    undo->redo();
    EXPECT_TRUE(spinUntil([&] { return source->image().width() == 20; }));
}

TEST_F(Editors, FileThatIsBackIsReloaded) {
    const auto source = addPicture();
    const auto settings = viewFor(source);
    QFile::rename(folder.filePath("a.png"), folder.filePath("away.png"));
    settings->perform("reloadFile:", {});
    EXPECT_TRUE(spinUntil([&] { return !source->troubles->isEmpty(); }));
    write("a.png", 20);
    settings->perform("reloadFile:", {});
    EXPECT_TRUE(spinUntil([&] { return source->troubles->isEmpty(); }));
    EXPECT_EQ(source->image().width(), 20);
}

} // namespace
} // namespace vela::testing
