// A show with layers but without engines, and templates of ports that lead straight through.
#pragma once

#include "app/base/files/HYFileRepository.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/tests/Compositions.h"
#include "app/core/show/Show.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "libs/foundation/Strings.h"
#include "platform/data/PropertyList.h"
#include "platform/graphics/Canvas.h"
#include "platform/testing/Testing.h"

#include <QKeyEvent>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <thread>

namespace vela::testing {

using Layer = LayerStack::Layer;
using Setting = HYVideoLayer::Setting;

inline const QString videoA = QStringLiteral("hyIn_VideoSourceAImage");

class Camera : public AudibleSource {
public:
    using AudibleSource::AudibleSource;
    HYSourceCategory category() const override { return HYSourceCategory::Video; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
};

// Calls the block again and again on a thread of its own, as long as it lives.
class Repeating {
public:
    explicit Repeating(Block block)
        : thread_([block](std::stop_token stop) {
              for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::microseconds(200))) block();
          }) {}

private:
    std::jthread thread_;
};

// Holds the lock on another thread, as long as it lives.
class HeldElsewhere {
public:
    explicit HeldElsewhere(RecursiveLock& lock)
        : thread_([this, &lock] {
              std::lock_guard guard(lock);
              isHeld_.give();
              mayGo_.take();
          }) {
        isHeld_.take();
    }
    ~HeldElsewhere() { mayGo_.give(); }

private:
    Semaphore isHeld_, mayGo_;
    std::jthread thread_;
};

class LayersTest : public ::testing::Test {
protected:
    ~LayersTest() override {
        for (const auto& open : shows_) {
            open->layerSetManager->cleanup();
            open->layers->cleanup();
            open->sourceRepository->cleanup();
        }
    }

    Ref<Show> newShow() {
        const auto made = shows_.emplace_back(make<Show>());
        const UndoDisabled noUndo(made->undo); // as while a document is set up
        made->fileRepository = make<HYFileRepository>();
        made->sourceRepository = make<HYSourceRepository>(made);
        made->layers = make<LayerStack>(made);
        made->layerSetManager = make<HYLayerSetManager>(made);
        return made;
    }

    Ref<HYLayerTemplate> templateOf(const QList<PassedPort>& ports, QVariantMap attributes = {}) {
        auto& repository = HYLayerTemplateRepository::sharedLayerTemplateRepository();
        const QString identifier = UUIDString(), path = folder_.filePath(identifier + ".qtz");
        attributes.insert({{"hy_LayerIdentifier", identifier}, {"name", "Title"}});
        EXPECT_TRUE(writePropertyListFile(path, compositionDictionary(ports, attributes)));
        repository.addTemplateAtURL(QUrl::fromLocalFile(path));
        return repository.layerTemplate(identifier);
    }

    // At the bottom, with variants whose inputs "x" and "y" are 0, 1, 2 and so on.
    Layer addLayer(int variants = 1, QList<PassedPort> ports = {}, const QVariantMap& attributes = {}) {
        ports += QList<PassedPort>{{"x", "number", "outX", 0.0}, {"y", "number", "outY", 0.0}, {videoA, "image"}};
        const Layer layer = stack.insertLayerTemplate(templateOf(ports, attributes), 1000);
        // A layer would wait for the placeholder to be drawn.
        const auto given = std::dynamic_pointer_cast<HYSource>(layer->editSetting()->sourceForInputKey(videoA));
        if (given && given->isPlaceholderSource()) layer->editSetting()->setSource(nullptr, videoA);
        for (int number = 1; number < variants; ++number) {
            const Setting added = layer->addSetting();
            for (const char* key : {"x", "y"}) added->setValue(double(number), key);
        }
        undo->removeAllActions();
        endTurn();
        return layer;
    }

    // With a picture, so that no layer waits for it.
    Ref<Camera> addCamera() {
        auto camera = make<Camera>(show);
        camera->scheduleVideoFrame(std::make_shared<NMNSImageFrame>(QImage(4, 4, QImage::Format_RGB32)));
        show->sourceRepository->appendSource(camera);
        return camera;
    }

    // What follows is another step of undo.
    void endTurn() {
        ASSERT_TRUE(spinUntil([this] { return undo->groupingLevel() == 0; }));
    }
    // Runs what waits on the main queue.
    static void drain(double seconds = 0) {
        bool isThere = false;
        Queue::main().after(Seconds(seconds), [&] { isThere = true; });
        ASSERT_TRUE(spinUntil([&] { return isThere; }));
    }
    static void render(HYProtocolRenderer& renderer) {
        Canvas canvas(QSize(8, 8));
        renderer.renderAtTime(canvas, 0, 0.04);
    }
    static HYTriggerEvent press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        return HYTriggerEvent::triggerEventWithEvent(QKeyEvent(QEvent::KeyPress, key, modifiers));
    }
    static NMHotkey hotkey(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        return NMHotkey::hotkeyWithEvent(*press(key, modifiers).representedEvent());
    }

    QTemporaryDir folder_;
    QList<Ref<Show>> shows_;
    const Ref<Show> show = newShow();
    LayerStack& stack = *show->layers;
    const Ref<HYUndoManager> undo = show->undoManager();
};

} // namespace vela::testing
