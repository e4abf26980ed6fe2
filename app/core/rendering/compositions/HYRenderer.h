#pragma once

#include "platform/composition/CompositionRenderer.h"
#include "platform/graphics/DrawingCost.h"
#include "platform/object/Property.h"
#include "platform/threads/Locks.h"

#include <thread>

namespace vela {

class HYCompositionTemplate;
class HYQCPatchProxy;

// A composition with its input values, whether or not it is being drawn. Layers, variants, filters and composition
// sources are, or own, one.
//
// The live instance is made by the first render and belongs to that thread until `disposeRenderer`. While there is one,
// values go through the patch proxy and nobody waits for a frame; before and after, they are kept here.
//
// Locks, in this order: rendererInstanceLock, stateLock, the proxy's own. A render holds the first two all the time.
class HYRenderer : public Object {
public:
    // Loads no pictures: nobody knows where the composition comes from.
    explicit HYRenderer(CompositionRef composition);
    // The template gives the composition and what its inputs hold when nobody has set them.
    explicit HYRenderer(Ref<HYCompositionTemplate> compositionTemplate);
    ~HYRenderer() override;
    // Lets the instance go for good, when the owner goes away. Waits for a frame that is being drawn.
    virtual void cleanup();

    // Null until the first render, and still there after the instance has gone. The second one is the same proxy, which
    // changes only on the main thread: for the user interface.
    Property<Ref<HYQCPatchProxy>> patchProxy{this, "patchProxy"}, patchProxyUI{this, "patchProxyUI"};

    // May be null, also with a template: then nothing is drawn.
    const CompositionRef& composition() const { return composition_; }
    const Ref<HYCompositionTemplate>& compositionTemplate() const { return compositionTemplate_; }
    // Those of the composition.
    const QVariantMap& attributes() const;
    const QStringList& inputKeys() const;
    const QStringList& outputKeys() const;
    // The text under PortAttributeTypeKey; empty for an unknown port.
    QString portType(const QString& key) const;

    // Draws over what is on the canvas. Seconds below 0 count as 0. False on another thread than the first render's.
    virtual bool renderAtTime(Canvas& canvas, double time, const RenderArguments& arguments = {});
    // The values stay, and the next render makes a new instance. Only on the thread that renders.
    void disposeRenderer();
    bool renderedOnce() const { return renderedOnce_; }
    // Nanoseconds of the last render, locks included, and of its drawing as far as the canvas has carried that out.
    uint64_t renderDuration() const { return renderDuration_ + drawingDuration(); }
    uint64_t drawingDuration() const { return drawingCost_->nanoseconds; }
    // What the last render drew, in that size; null without an instance.
    PixelBufferRef createSnapshotImage(QSize size); // nobody calls it yet
    // Shows the graph to `visit`, between two frames. False without an instance.
    bool visitPatch(const std::function<void(Patch&)>& visit);

    // Without an instance: what was set, else what was restored, else the template's default.
    QVariant valueForInputKey(const QString& key) const;
    // Whether the value was kept for a later instance; otherwise the live one has it, or there is no such input.
    virtual bool setValue(const QVariant& value, const QString& inputKey);
    // What the system tells the composition is no edit, so overrides of `setValue` don't hear of it.
    void feedValue(const QVariant& value, const QString& inputKey) { HYRenderer::setValue(value, inputKey); }
    // The next render gets what `InputsTogether` has kept back until now.
    void takeWaitingInputs();
    // As of the last render; invalid without an instance.
    QVariant valueForOutputKey(const QString& key) const;
    QVariant valueForOutputKey(const QString& key, PortType type) const;

    // Values as they are stored: colours as dictionaries, pictures as TIFF data.
    bool setValueFromPropertyList(const QVariant& value, const QString& inputKey);
    virtual QVariantMap propertyListFromInputValues() const;
    // Without an instance the values replace all that were restored before.
    void setInputValuesWithPropertyList(const QVariantMap& values);
    QVariant propertyListValueForInputKey(const QString& key) const;
    QVariant propertyListValueForOutputKey(const QString& key) const;
    // An entry for each key: "" without a value, 0 for what is no number.
    QVariantMap propertyListFromInputValuesWithInputKeys(const QStringList& keys) const;
    // Keys without a value are left out.
    QVariantMap propertyListFromOutputValuesWithOutputKeys(const QStringList& keys) const;

    // Whoever takes the state lock from outside takes it so: observers are told when an instance may come meanwhile.
    void lockStateLock();
    void unlockStateLock();
    RecursiveLock& stateLock() const { return stateLock_; }
    RecursiveLock& rendererInstanceLock() const { return rendererInstanceLock_; }

protected:
    // Something was written that the last render has not shown.
    virtual void needsRender() {}
    // What the system tells every instance, by input; inputs that are not there are passed over.
    virtual QVariantMap systemValues() const { return {}; }
    // The next instance does not get what was restored for the input.
    void forgetRestoredValue(const QString& inputKey);
    // Whether the last render was refused pictures from outside that the user has allowed since.
    bool wereRefusedPicturesAllowed() const;

private:
    bool mayLoadPictures() const;
    void makeInstance();
    Ref<HYQCPatchProxy> liveProxy() const;
    QVariant storedValue(const QString& key) const;
    bool isRenderThread() const;
    void logWrongThread(const char* what) const;

    const CompositionRef composition_;
    const Ref<HYCompositionTemplate> compositionTemplate_;

    mutable RecursiveLock rendererInstanceLock_;
    mutable RecursiveLock stateLock_; // guards what follows up to the gap
    std::unique_ptr<CompositionRenderer> instance_;
    std::optional<QVariantMap> initialValues_; // restored ones, as they are stored
    QVariantMap cachedInputValues_;            // set since; an invalid value clears the input
    bool needToPostDidChange_ = false;

    std::atomic<bool> renderedOnce_ = false; // there is an instance
    std::atomic<bool> werePicturesRefused_ = false;
    std::atomic<std::thread::id> renderThread_{};
    std::atomic<uint64_t> renderDuration_ = 0;
    const std::shared_ptr<DrawingCost> drawingCost_ = std::make_shared<DrawingCost>();
};

// Holds a renderer's state lock.
class RendererStateGuard {
public:
    explicit RendererStateGuard(HYRenderer& renderer) : renderer_(renderer) { renderer_.lockStateLock(); }
    ~RendererStateGuard() { renderer_.unlockStateLock(); }
    RendererStateGuard(const RendererStateGuard&) = delete;

private:
    HYRenderer& renderer_;
};

// While one lives, no frame shows what this thread writes to the inputs of renderers. After that one frame shows all of
// it, and no new name stands beside an old number. It can be read back at once. Nothing may wait for a frame meanwhile,
// nor serve events.
class InputsTogether {
public:
    InputsTogether();
    ~InputsTogether();
    InputsTogether(const InputsTogether&) = delete;
    // For what is about to do something with the inputs as they were written until now.
    static void showSoFar();

private:
    friend class HYRenderer;
    static bool keepBack(HYRenderer& renderer); // whether one lives on this thread
    void show();

    QList<Ref<HYRenderer>> renderers_; // that were written to
};

// Posted by a renderer around changes of its ports that no user makes.
inline const QString HYRendererWillUpdatePatchParams = QStringLiteral("HYRendererWillUpdatePatchParams");
inline const QString HYRendererDidUpdatePatchParams = QStringLiteral("HYRendererDidUpdatePatchParams");

} // namespace vela
