#include "app/core/rendering/compositions/HYFilter.h"

#include "app/core/rendering/HYSharedTextureHelper.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Values.h"
#include "platform/threads/HostClock.h"

namespace vela {

HYFilter::HYFilter(const CompositionRef& composition) : HYProtocolRenderer(composition) {}
HYFilter::HYFilter(const Ref<HYCompositionTemplate>& filterTemplate) : HYProtocolRenderer(filterTemplate) {}
HYFilter::~HYFilter() = default;

void HYFilter::setup() {
    HYProtocolRenderer::setup();
    identifier = UUIDString();
    for (const QString& key : ports().sourceInputKeys) setSource(defaultSourceForInputKey(key), key);
}

bool HYFilter::isOutputOpaque() const {
    return boolValue(attributes().value(HYProtocolPropertyFilterOutputIsOpaque)).value_or(true);
}

std::optional<QSize> HYFilter::requestedSize() const {
    constexpr double longestSide = 16384;
    const double width = valueForOutputKey(HYProtocolOutputFilterResultWidth).toDouble();
    const double height = valueForOutputKey(HYProtocolOutputFilterResultHeight).toDouble();
    if (!(width >= 1 && width <= longestSide && height >= 1 && height <= longestSide)) return std::nullopt;
    return QSize(int(width), int(height));
}

bool HYFilter::draw(QSize size, double time) {
    if (!target_) target_ = std::make_unique<HYSharedTextureHelper>();
    target_->setup(size);
    return renderAtTime(target_->canvas(), time);
}

PixelBufferRef HYFilter::filteredPicture(const Image& picture, QSize size, double time) {
    const uint64_t start = hostTime();
    const bool takesPicture = inputKeys().contains(CompositionInputImageKey);
    if (takesPicture) feedValue(QVariant::fromValue(picture), CompositionInputImageKey);
    setValueForSignalInputKeysForType(true, *this);

    // A composition tells its size only by rendering. So far nothing has been painted: a second try is cheap.
    const QSize expected = requestedSize().value_or(size);
    bool isDrawn = draw(expected, time);
    if (const QSize wanted = requestedSize().value_or(size); wanted != expected) isDrawn = draw(wanted, time);
    PixelBufferRef result = isDrawn ? target_->finishPicture() : nullptr;

    if (takesPicture) feedValue({}, CompositionInputImageKey);
    updateTimeRequiredToRender(hostTime() - start);
    return result;
}

PixelBufferRef HYFilter::pictureBefore() const {
    std::lock_guard lock(mutex_);
    return pictureBefore_;
}

void HYFilter::setPictureBefore(const PixelBufferRef& picture) {
    std::lock_guard lock(mutex_);
    pictureBefore_ = picture;
}

void HYFilter::finishFiltering() {
    disposeRenderer();
    setPictureBefore(nullptr);
    target_.reset();
}

uint64_t HYFilter::updateTimeRequiredToRender(uint64_t duration) {
    std::lock_guard lock(mutex_);
    return uint64_t(renderTimes_.averageWith(double(duration)));
}

uint64_t HYFilter::averagedTimeRequiredToRender() const {
    std::lock_guard lock(mutex_);
    return uint64_t(renderTimes_.currentAverage());
}

void HYFilter::resetFilterPerformanceMetering() {
    std::lock_guard lock(mutex_);
    renderTimes_.clearWith(0);
}

} // namespace vela
