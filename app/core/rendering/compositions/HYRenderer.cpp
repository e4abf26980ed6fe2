#include "app/core/rendering/compositions/HYRenderer.h"

#include "app/core/rendering/compositions/HYQCPatchProxy.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "platform/composition/OutsideCalls.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <QDebug>
#include <cmath>
#include <sstream>

namespace vela {

static QString textForLog(const QString& key, const QVariant& value) {
    if (isSecretInputKey(key)) return QStringLiteral("(not shown)");
    QString text;
    QDebug(&text).noquote() << value;
    return text;
}

static QString textForLog(const QVariantMap& values) {
    QStringList lines;
    for (auto value = values.begin(); value != values.end(); ++value)
        lines.append(value.key() + QStringLiteral(" = ") + textForLog(value.key(), *value));
    return lines.join('\n');
}

static QString threadName(std::thread::id thread) {
    std::ostringstream text;
    text << thread;
    return QString::fromStdString(text.str());
}

HYRenderer::HYRenderer(CompositionRef composition) : composition_(std::move(composition)) {}

HYRenderer::HYRenderer(Ref<HYCompositionTemplate> compositionTemplate)
    : composition_(compositionTemplate->composition()), compositionTemplate_(std::move(compositionTemplate)) {}

HYRenderer::~HYRenderer() {
    if (auto proxy = patchProxy()) proxy->detach();
}

void HYRenderer::cleanup() {
    std::lock_guard instance(rendererInstanceLock_);
    std::lock_guard state(stateLock_);
    if (auto proxy = patchProxy()) proxy->detach();
    renderedOnce_ = false;
    renderThread_ = std::thread::id();
    instance_.reset();
    patchProxy = nullptr;
    dispatch_async_to_main_if_needed([weak = weakOf(this)] {
        if (auto self = weak.lock()) self->patchProxyUI = self->patchProxy();
    });
}

const QVariantMap& HYRenderer::attributes() const {
    static const QVariantMap none;
    return composition_ ? composition_->attributes() : none;
}

const QStringList& HYRenderer::inputKeys() const {
    static const QStringList none;
    return composition_ ? composition_->inputKeys() : none;
}

const QStringList& HYRenderer::outputKeys() const {
    static const QStringList none;
    return composition_ ? composition_->outputKeys() : none;
}

QString HYRenderer::portType(const QString& key) const {
    return attributes().value(key).toMap().value(PortAttributeTypeKey).toString();
}

// ---- Locks

void HYRenderer::lockStateLock() {
    const bool announces = !stateLock_.isHeldByCurrentThread() && !renderedOnce_;
    if (announces) NotificationCenter::shared().post(HYRendererWillUpdatePatchParams, this);
    stateLock_.lock();
    if (announces) needToPostDidChange_ = true;
}

void HYRenderer::unlockStateLock() {
    const bool announces = stateLock_.recursiveCount() == 1 && std::exchange(needToPostDidChange_, false);
    stateLock_.unlock();
    if (announces) NotificationCenter::shared().post(HYRendererDidUpdatePatchParams, this);
}

// ---- The instance

bool HYRenderer::isRenderThread() const {
    return renderThread_.load() == std::this_thread::get_id();
}

void HYRenderer::logWrongThread(const char* what) const {
    velaLog(LogRendering, 2,
            QStringLiteral("Tried to %1 %2 on wrong thread. Current Thread: %3 - Correct Thread: %4")
                .arg(QLatin1String(what), description(), threadName(std::this_thread::get_id()),
                     threadName(renderThread_)));
}

bool HYRenderer::renderAtTime(Canvas& canvas, double time, const RenderArguments& arguments) {
    const uint64_t start = hostTime();
    std::lock_guard instance(rendererInstanceLock_);
    if (instance_ && !isRenderThread()) {
        logWrongThread("render");
        return false;
    }
    if (!composition_) {
        velaLog(LogRendering, 2, QStringLiteral("Failed to load composition for renderer %1").arg(description()));
        return false;
    }
    werePicturesRefused_ = false;
    const std::function<bool()> mayLoad = [this] {
        const bool may = mayLoadPictures();
        if (!may) werePicturesRefused_ = true;
        return may;
    };
    const PictureLoading pictures(mayLoad);
    bool isRendered;
    {
        RendererStateGuard state(*this);
        if (!instance_) makeInstance();
        const auto proxy = patchProxy();
        proxy->setInputValuesForNextRenderCycle(*instance_);
        const DrawingCost::Scope charged(drawingCost_);
        isRendered = instance_->render(canvas, time, arguments);
        drawingCost_->nanoseconds = 0; // what was carried out until now is part of the render
        proxy->updateOutputValues(*instance_);
    }
    renderDuration_ = hostTime() - start;
    return isRendered;
}

bool HYRenderer::mayLoadPictures() const {
    if (!compositionTemplate_) return false;
    return compositionTemplate_->isFromDocument ? !CompositionReach::of(*compositionTemplate_).pictures.isHeldBack()
                                                : !arePicturesHeldBack(*this);
}

bool HYRenderer::wereRefusedPicturesAllowed() const {
    return werePicturesRefused_ && mayLoadPictures();
}

void HYRenderer::makeInstance() {
    instance_ = std::make_unique<CompositionRenderer>(composition_);
    if (initialValues_) instance_->setInputValuesWithPropertyList(*initialValues_);
    initialValues_.reset();
    auto proxy = make<HYQCPatchProxy>(*instance_);
    const QVariantMap cached = std::exchange(cachedInputValues_, {});
    for (auto value = cached.begin(); value != cached.end(); ++value) proxy->setValue(*value, value.key());

    // Observers already find the instance when they hear of the proxy.
    Notices notices;
    patchProxy.set(proxy, notices);
    renderThread_ = std::this_thread::get_id();
    renderedOnce_ = true;
    notices.deliver();
    Queue::main().async([weak = weakOf(this)] {
        if (auto self = weak.lock()) self->patchProxyUI = self->patchProxy();
    });
}

void HYRenderer::disposeRenderer() {
    std::lock_guard instance(rendererInstanceLock_);
    if (!instance_) return;
    if (!isRenderThread()) return logWrongThread("dispose renderer");
    NotificationCenter::shared().post(HYRendererWillUpdatePatchParams, this);
    {
        std::lock_guard state(stateLock_);
        // Values written from here on wait for the lock and then count as set later.
        patchProxy()->detach();
        initialValues_ = propertyListFromInputValues();
        cachedInputValues_ = systemValues();
        renderedOnce_ = false;
        renderThread_ = std::thread::id();
        instance_.reset();
    }
    NotificationCenter::shared().post(HYRendererDidUpdatePatchParams, this);
}

PixelBufferRef HYRenderer::createSnapshotImage(QSize size) {
    std::lock_guard state(stateLock_);
    if (!instance_) return nullptr;
    if (!isRenderThread()) logWrongThread("create snapshot image of render"); // it waited for a frame
    return instance_->snapshot(size);
}

bool HYRenderer::visitPatch(const std::function<void(Patch&)>& visit) {
    std::lock_guard state(stateLock_);
    if (instance_) visit(instance_->patch());
    return bool(instance_);
}

// ---- Values

Ref<HYQCPatchProxy> HYRenderer::liveProxy() const {
    return renderedOnce_ ? patchProxy() : nullptr;
}

QVariant HYRenderer::valueForInputKey(const QString& key) const {
    if (auto proxy = liveProxy()) return proxy->inputValue(key);
    std::lock_guard state(stateLock_);
    if (auto proxy = liveProxy()) return proxy->inputValue(key);
    if (!inputKeys().contains(key)) {
        velaLog(LogRendering, 1, QStringLiteral("%1 does not have an input named %2").arg(description(), key));
        return {};
    }
    const QVariant value = storedValue(key);
    const QString type = portType(key);
    if (type == PortTypeImage && value.typeId() == QMetaType::QByteArray)
        return convertedPortValue(value, PortType::Image);
    if (type == PortTypeColor && value.typeId() == QMetaType::QVariantMap)
        return convertedPortValue(value, PortType::Color);
    return value;
}

QVariant HYRenderer::storedValue(const QString& key) const {
    const auto found = [&](const QVariant& value, const char* where) {
        velaLog(LogRendering, 3,
                QStringLiteral("HYRenderer::valueForInputKey - Accessing method without initialized QCRenderer, "
                               "getting value from %1. (%2 - %3)")
                    .arg(QLatin1String(where), textForLog(key, value), key));
        return value;
    };
    if (cachedInputValues_.contains(key)) return found(cachedInputValues_[key], "stored values");
    if (initialValues_ && initialValues_->contains(key)) return found(initialValues_->value(key), "initial values");
    const QVariant value = compositionTemplate_ ? compositionTemplate_->defaultValueForInputKey(key) : QVariant();
    if (value.isValid()) return found(value, "template default values");
    // What the instance would begin with: a document that is saved before the first frame must not clear it.
    return attributes().value(key).toMap().value(PortAttributeDefaultValueKey);
}

bool HYRenderer::setValue(const QVariant& value, const QString& key) {
    if (auto proxy = liveProxy(); proxy && proxy->setValue(value, key, InputsTogether::keepBack(*this))) return false;
    if (!inputKeys().contains(key)) {
        velaLog(LogRendering, 1, QStringLiteral("%1 does not have an input named %2").arg(description(), key));
        return false;
    }
    std::lock_guard state(stateLock_);
    if (auto proxy = liveProxy()) { // it came while we waited
        proxy->setValue(value, key);
        return false;
    }
    cachedInputValues_.insert(key, value);
    velaLog(LogRendering, 3,
            QStringLiteral("HYRenderer::setValue - Accessing method without initialized QCRenderer, storing values for "
                           "later use"));
    velaLog(LogRendering, 4, QStringLiteral("%1\nValue: %2\tKey: %3 ").arg(description(), textForLog(key, value), key));
    return true;
}

void HYRenderer::takeWaitingInputs() {
    if (const auto proxy = liveProxy()) proxy->takeWaitingValues();
    needsRender(); // a render that came in between has shown none of them
}

static thread_local InputsTogether* outermost = nullptr;

InputsTogether::InputsTogether() {
    if (!outermost) outermost = this;
}

InputsTogether::~InputsTogether() {
    if (outermost != this) return;
    outermost = nullptr; // first: who hears of it may write in turn
    show();
}

void InputsTogether::showSoFar() {
    if (outermost) outermost->show();
}

void InputsTogether::show() {
    const auto written = std::exchange(renderers_, {});
    for (const auto& renderer : written) renderer->takeWaitingInputs();
}

bool InputsTogether::keepBack(HYRenderer& renderer) {
    if (!outermost) return false;
    if (const auto written = refOf(&renderer); !outermost->renderers_.contains(written))
        outermost->renderers_.append(written);
    return true;
}

QVariant HYRenderer::valueForOutputKey(const QString& key) const {
    const auto proxy = liveProxy();
    return proxy ? proxy->outputValue(key) : QVariant();
}

QVariant HYRenderer::valueForOutputKey(const QString& key, PortType type) const {
    return convertedPortValue(valueForOutputKey(key), type);
}

// ---- Stored values

void HYRenderer::forgetRestoredValue(const QString& inputKey) {
    std::lock_guard state(stateLock_);
    if (initialValues_) initialValues_->remove(inputKey);
}

bool HYRenderer::setValueFromPropertyList(const QVariant& value, const QString& key) {
    const bool isColor = value.typeId() == QMetaType::QVariantMap && portType(key) == PortTypeColor;
    return setValue(isColor ? convertedPortValue(value, PortType::Color) : value, key);
}

void HYRenderer::setInputValuesWithPropertyList(const QVariantMap& values) {
    if (logs(LogLoading, 2)) {
        QVariantMap unknown = values;
        for (const QString& key : inputKeys()) unknown.remove(key);
        if (!unknown.isEmpty())
            logMessage(QStringLiteral("The following keys were detected when restoring a setting plist of layer "
                                      "\"%1\", but not available in the layer:\n%2")
                           .arg(attributes().value(HYProtocolPropertyLayerIdentifier).toString(), textForLog(unknown)));
    }
    {
        std::unique_lock state(stateLock_, std::defer_lock);
        if (!renderedOnce_) state.lock();
        if (!renderedOnce_) {
            initialValues_ = values;
            velaLog(LogRendering, 3,
                    QStringLiteral("HYRenderer::setInputValuesWithPropertyList - Accessing method without initialized "
                                   "QCRenderer, storing values for later use."));
            velaLog(LogRendering, 4, QStringLiteral("%1\n%2").arg(description(), textForLog(values)));
            return;
        }
    }
    for (const QString& key : inputKeys())
        if (values.contains(key)) setValueFromPropertyList(values[key], key);
}

QVariantMap HYRenderer::propertyListFromInputValues() const {
    std::lock_guard state(stateLock_);
    QVariantMap values;
    if (renderedOnce_) {
        for (const QString& key : inputKeys()) values.insert(key, patchProxy->inputValue(key));
    } else {
        if (initialValues_)
            values = *initialValues_;
        else if (compositionTemplate_)
            values = mapValue(compositionTemplate_->rootValueForKey(QStringLiteral("inputParameters")))
                         .value_or(QVariantMap());
        values.insert(cachedInputValues_);
    }
    for (auto value = values.begin(); value != values.end();) {
        *value = propertyListFromPortValue(*value);
        value = value->isValid() ? std::next(value) : values.erase(value);
    }
    return values;
}

QVariant HYRenderer::propertyListValueForInputKey(const QString& key) const {
    return propertyListFromPortValue(valueForInputKey(key));
}

QVariant HYRenderer::propertyListValueForOutputKey(const QString& key) const {
    return propertyListFromPortValue(valueForOutputKey(key));
}

QVariantMap HYRenderer::propertyListFromInputValuesWithInputKeys(const QStringList& keys) const {
    QVariantMap values;
    for (const QString& key : keys) {
        QVariant value = propertyListValueForInputKey(key);
        if (!value.isValid()) value = QString();
        if (isNumber(value) && (std::isnan(value.toDouble()) || value.toDouble() == -INFINITY)) value = 0.0;
        values.insert(key, value);
    }
    return values;
}

QVariantMap HYRenderer::propertyListFromOutputValuesWithOutputKeys(const QStringList& keys) const {
    QVariantMap values;
    for (const QString& key : keys)
        if (const QVariant value = propertyListValueForOutputKey(key); value.isValid()) values.insert(key, value);
    return values;
}

} // namespace vela
