#pragma once

#include "platform/composition/Composition.h"
#include "platform/composition/PatchBudget.h"
#include "platform/composition/Port.h"
#include "platform/composition/RenderArguments.h"

#include <functional>

namespace vela {

class Canvas;
class Macro;
class PictureBudget;

// One live instance of a composition. Instances know nothing of each other. Each is used by one thread at a time, and
// may be destroyed on any. One that outgrows its PatchBudget says so in the log and draws nothing from then on; one
// whose pictures outgrow their PictureBudget does so until they fit again.
class CompositionRenderer {
public:
    explicit CompositionRenderer(CompositionRef composition);
    ~CompositionRenderer();
    CompositionRenderer(const CompositionRenderer&) = delete;

    // Draws over what is on the canvas, all over its size, and leaves transform and clip as they were. Seconds below 0
    // count as 0; the time may jump. Patches that fail are left out. False for a canvas without a size.
    bool render(Canvas& canvas, double time, const RenderArguments& arguments = {});
    // As above, into a picture of its own.
    PixelBufferRef renderImage(QSize size, double time, const RenderArguments& arguments = {});
    // What the last render drew, alone, in that size.
    PixelBufferRef snapshot(QSize size);

    const CompositionRef& composition() const { return composition_; }
    const QStringList& inputKeys() const { return composition_->inputKeys(); }
    const QStringList& outputKeys() const { return composition_->outputKeys(); }
    const QVariantMap& attributes() const { return composition_->attributes(); }

    // Values are bool, numbers, QString, QColor, Image (also set as PixelBufferRef or QImage), QVariantList and
    // QVariantMap. A value can be read back at once, in the port's type; an absent one clears a
    // picture or a structure and gives other ports the composition's default. False for an unknown key.
    bool setValue(const QVariant& value, const QString& inputKey);
    QVariant valueForInputKey(const QString& key) const;
    // As of the last render. Invalid for an unknown key.
    QVariant valueForOutputKey(const QString& key) const;
    // The output's value as another type; invalid when there is no way.
    QVariant valueForOutputKey(const QString& key, PortType type) const;

    // All inputs but those without a value; colours and pictures as propertyListFromPortValue gives them.
    QVariantMap propertyListFromInputValues() const;
    // Unknown keys are passed over, inputs that the list lacks keep their values.
    void setInputValuesWithPropertyList(const QVariantMap& values);

    // The graph, for monitors: names and durations of patches. Only from the rendering thread.
    Patch& patch() const;
    QVariantMap userInfo; // for the owner

private:
    void withinBudget(const std::function<void()>& work);
    void drawWithinBudget(Canvas& canvas);
    void setDefaults(const QVariantMap& values);
    Port* publishedInput(const QString& key) const;

    CompositionRef composition_;
    PatchBudget budget_;
    std::shared_ptr<PictureBudget> pictureBudget_;
    bool hadTooManyPictures_ = false;
    std::unique_ptr<Macro> root_;
    uint64_t frame_ = 0;
};

} // namespace vela
