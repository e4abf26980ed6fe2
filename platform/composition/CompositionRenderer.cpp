#include "platform/composition/CompositionRenderer.h"

#include "platform/composition/CompositionLog.h"
#include "platform/composition/Macro.h"
#include "platform/data/Values.h"
#include "platform/graphics/Canvas.h"
#include "platform/graphics/PictureBudget.h"

#include <algorithm>
#include <cmath>

namespace vela {

CompositionRenderer::CompositionRenderer(CompositionRef composition)
    : composition_(std::move(composition)), root_(std::make_unique<Macro>()) {
    pictureBudget_ = std::make_shared<PictureBudget>();
    withinBudget([this] { root_->build(composition_->rootPatch()); });
    setDefaults(mapValue(attributes().value(QStringLiteral("inputParameters"))).value_or(QVariantMap()));
}

CompositionRenderer::~CompositionRenderer() {
    root_->stop();
}

void CompositionRenderer::withinBudget(const std::function<void()>& work) {
    if (budget_.isExceeded()) return;
    const PatchBudget::Scope scope(budget_);
    work();
    if (budget_.isExceeded())
        logComposition(
            QStringLiteral("Composition \"%1\" needs more than %2 patches and is not drawn")
                .arg(attributes().value(QStringLiteral("name")).toString(), QString::number(PatchBudget::mostPatches)));
}

void CompositionRenderer::setDefaults(const QVariantMap& values) {
    for (auto value = values.begin(); value != values.end(); ++value)
        if (Port* port = publishedInput(value.key())) port->setDefault(*value);
}

Port* CompositionRenderer::publishedInput(const QString& key) const {
    Port* port = root_->input(key);
    return port == &root_->enable ? nullptr : port;
}

static double pixelsPerUnit(QSize size) {
    return std::min(size.width(), size.height()) / 1080.0;
}

static void drawCentred(Canvas& canvas, const Macro& root) {
    const QSize size = canvas.size();
    const double scale = pixelsPerUnit(size);
    canvas.save();
    canvas.setTransform(QTransform(scale, 0, 0, scale, size.width() / 2.0, size.height() / 2.0));
    root.draw(canvas);
    canvas.restore();
}

// What a drawing takes is known only when it is recorded. So the first one that takes too much lacks just its pictures.
void CompositionRenderer::drawWithinBudget(Canvas& canvas) {
    if (budget_.isExceeded()) return;
    const PictureBudget::Scope scope(pictureBudget_);
    if (hadTooManyPictures_) {
        Canvas unseen(canvas.size());
        drawCentred(unseen, *root_);
        if (pictureBudget_->isExceeded()) return;
    }
    drawCentred(canvas, *root_);
    hadTooManyPictures_ = pictureBudget_->isExceeded();
    if (hadTooManyPictures_)
        logComposition(QStringLiteral("Composition \"%1\" needs too much memory for its pictures and is not drawn")
                           .arg(attributes().value(QStringLiteral("name")).toString()));
}

bool CompositionRenderer::render(Canvas& canvas, double time, const RenderArguments& arguments) {
    const double scale = pixelsPerUnit(canvas.size());
    if (!(scale > 0)) return false;
    const Execution frame{.frame = ++frame_,
                          .time = time > 0 ? time : 0,
                          .arguments = arguments,
                          .size = QSizeF(canvas.size()) / scale,
                          .pixelsPerUnit = scale};
    pictureBudget_->setFrameSize(canvas.size());
    const PictureBudget::Scope scope(pictureBudget_);
    withinBudget([&] { root_->run(frame); });
    drawWithinBudget(canvas);
    return true;
}

PixelBufferRef CompositionRenderer::renderImage(QSize size, double time, const RenderArguments& arguments) {
    Canvas canvas(size);
    render(canvas, time, arguments);
    return canvas.finish();
}

PixelBufferRef CompositionRenderer::snapshot(QSize size) {
    Canvas canvas(size);
    drawWithinBudget(canvas);
    return canvas.finish();
}

bool CompositionRenderer::setValue(const QVariant& value, const QString& inputKey) {
    Port* port = publishedInput(inputKey);
    if (port) port->setVariant(value);
    return port;
}

QVariant CompositionRenderer::valueForInputKey(const QString& key) const {
    const Port* port = publishedInput(key);
    return port ? port->variant() : QVariant();
}

QVariant CompositionRenderer::valueForOutputKey(const QString& key) const {
    const Port* port = root_->output(key);
    return port ? port->variant() : QVariant();
}

QVariant CompositionRenderer::valueForOutputKey(const QString& key, PortType type) const {
    return convertedPortValue(valueForOutputKey(key), type);
}

QVariantMap CompositionRenderer::propertyListFromInputValues() const {
    QVariantMap values;
    for (const QString& key : inputKeys())
        if (const QVariant value = propertyListFromPortValue(valueForInputKey(key)); value.isValid())
            values.insert(key, value);
    return values;
}

void CompositionRenderer::setInputValuesWithPropertyList(const QVariantMap& values) {
    for (auto value = values.begin(); value != values.end(); ++value) setValue(*value, value.key());
}

Patch& CompositionRenderer::patch() const {
    return *root_;
}

} // namespace vela
