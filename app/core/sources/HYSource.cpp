// Who a source is, and who uses it. Saving stands in HYSourceSaving.cpp, the way of its frames in HYSourceFrames.cpp.
#include "app/core/sources/HYSource.h"

#include "app/base/keys/HYMediaCommand.h"
#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/rendering/HYAsyncImageBufferUploader.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceControls.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/FrameSchedule.h"
#include "app/core/sources/base/SourceFilters.h"
#include "app/core/sources/base/SourceStatistics.h"
#include "app/core/sources/base/SourceSuppliers.h"
#include "app/core/sources/base/SourceTally.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

namespace vela {

const Fields HYSource::fields;

HYSource::HYSource(const Ref<Show>& show)
    : show_(show),
      schedule_(std::make_unique<FrameSchedule>()),
      statistics_(std::make_unique<SourceStatistics>()),
      tally_(std::make_unique<SourceTally>(tallyState_)),
      filterChain_(std::make_unique<SourceFilters>(*this)),
      suppliers_(std::make_unique<SourceSuppliers>(*this)) {
    troubles = make<Troubles>();
    unsafeRenewIdentifier();
    nameFallback = identifier();
}

HYSource::~HYSource() = default;

void HYSource::setup() {
    bufferUploader_ = std::make_unique<HYAsyncImageBufferUploader>(this);
    observations_[0] = postOnChange(QStringLiteral("name"), HYSourceNameDidChangeNotification);
    observations_[1] = postOnChange(QStringLiteral("tallyState"), HYSourceTallyStateDidChangeNotification);
    // Menus list sources by what they have.
    observations_[2] = postOnChange(QStringLiteral("hasVideo"), HYSourceRepositorySourceMenuesNeedsUpdateNotification);
    observations_[3] = postOnChange(QStringLiteral("hasAudio"), HYSourceRepositorySourceMenuesNeedsUpdateNotification);
}

Token HYSource::postOnChange(const QString& key, const QString& notification) {
    return observe(this, key, [this, notification](const Change&) {
        Queue::main().async([weak = weakOf(this), notification] {
            if (const auto self = weak.lock()) NotificationCenter::shared().post(notification, self.get());
        });
    });
}

void HYSource::cleanup() {
    {
        std::lock_guard lock(activationMutex_);
        if (isCleanedUp_.exchange(true)) return;
        renderingTarget_ = HYRenderingTargetNone;
        if (active()) {
            active = false;
            didDeactivate();
        }
    }
    filterChain_->cleanup();
}

// ---- Who it is

void HYSource::unsafeRenewIdentifier() {
    identifier_ = UUIDString();
}

QString HYSource::identifierWithDocument(const Show& show) const {
    return show.identifier() + '-' + identifier();
}

QString HYSource::name() const {
    if (QString stored = storedName_; !stored.isEmpty()) return stored;
    const QString fallback = nameFallback;
    return fallback.isEmpty() ? QStringLiteral("Unknown") : fallback;
}

void HYSource::setName(const QString& name) {
    if (name.isNull() && storedName_().isEmpty()) return;
    storedName_ = name;
    if (!name.isEmpty()) return;
    // The text field that was emptied does not listen while it writes, and has to show the fallback.
    Queue::main().async([weak = weakOf(this)] {
        const auto self = weak.lock();
        if (!self) return;
        SourceUndoDisabled noUndo(*self);
        self->willChangeValueForKey(QStringLiteral("name"));
        self->didChangeValueForKey(QStringLiteral("name"));
    });
}

QString HYSource::typeIdentifier() const {
    return SourceKind::of(*this).typeIdentifier;
}

bool HYSource::isPlaceholderSource() const {
    return compositionIdentifier() == HYPlaceholderCompositionIdentifier;
}

QString HYSource::description() const {
    QString text = QStringLiteral("<%1: 0x%2 identifier=\"%3\" name=\"%4\">")
                       .arg(className(), QString::number(quintptr(this), 16), identifier(), name());
    for (const auto& filter : filters()) text += QStringLiteral(" (+filter: %1)").arg(filter->description());
    return text;
}

void HYSource::setNumberedIcons(const QString& imageType) {
    numberObservation_ = sourceNumber.observe(
        this, [this, imageType](quint64 number) { setIcons(imageType, int(number)); }, New | Initial);
}

void HYSource::setIcons(const QString& imageType, std::optional<int> number) {
    const QIcon large = numberedImage(number, imageType, HYImageRepositoryPurpose);
    layerSettingIcon = numberedImage(number, imageType, HYImageLayerSettingPurpose);
    sourceRepositoryIcon = large;
    bigPreviewIcon = large;
    fileTypeIcon = large;
}

// ---- What functions answer, by name

using Reader = QVariant (*)(const HYSource&);

static Reader readerOf(const QString& key) {
    static const QHash<QString, Reader> readers{
        {"name", [](const HYSource& source) { return QVariant(source.name()); }},
        {"hasVideo", [](const HYSource& source) { return QVariant(source.hasVideo()); }},
        {"hasAudio", [](const HYSource& source) { return QVariant(source.hasAudio()); }},
        {"summaryLine", [](const HYSource& source) { return QVariant(source.summaryLine()); }},
        {"isAvailableForUse", [](const HYSource& source) { return QVariant(source.isAvailableForUse()); }}};
    return readers.value(key);
}

bool HYSource::hasKey(const QString& key) const {
    return readerOf(key) || Object::hasKey(key);
}

QVariant HYSource::valueForUndefinedKey(const QString& key) const {
    const Reader read = readerOf(key);
    return read ? read(*this) : Object::valueForUndefinedKey(key);
}

bool HYSource::setValueForUndefinedKey(const QString& key, const QVariant& value) {
    if (key != u"name") return Object::setValueForUndefinedKey(key, value);
    if (value.isValid() && !stringValue(value)) return false;
    setName(value.toString());
    return true;
}

QStringList HYSource::keyPathsAffecting(const QString& key) const {
    if (key == u"name") return {storedName_.name(), nameFallback.name()};
    QStringList keys;
    if (key == u"summaryLine")
        for (const Field& field : *SourceKind::of(*this).fields)
            if (field.key != key) keys.append(field.key);
    return keys;
}

// ---- Being used

void HYSource::activateForRenderingTarget(HYRenderingTarget target) {
    changeActivations(target, +1);
}

void HYSource::deactivateForRenderingTarget(HYRenderingTarget target) {
    changeActivations(target, -1);
}

void HYSource::changeActivations(HYRenderingTarget target, int change) {
    if (target == HYRenderingTargetNone || target >= activations_.size()) return;
    std::unique_lock lock(activationMutex_);
    if (isCleanedUp_) return;
    const HYRenderingTarget before = renderingTarget_;
    if (activations_[target] + change >= 0)
        activations_[target] += change;
    else
        velaLog(LogSources, 2,
                QStringLiteral("-deactivate was called with nonexistent target entry: %1").arg(description()));
    velaLog(LogSources, 3,
            QStringLiteral("-%1 sent to object %2 \"%3\"")
                .arg(QLatin1String(change > 0 ? "activate" : "deactivate"), Object::description(), name()));

    renderingTarget_ = SourceSuppliers::foremostTarget(activations_);
    const bool isHeld = renderingTarget_ != HYRenderingTargetNone;
    active = isHeld;
    if (!isHeld)
        didDeactivate();
    else if (before == HYRenderingTargetNone)
        didActivate();
    if (!suppliers_->activationsDidChange(activations_)) return;
    lock.unlock();
    suppliers_->follow();
}

void HYSource::compositionDidChange() {
    suppliers_->renderersDidChange();
}

void HYSource::didActivate() {
    resetPerformanceMetering();
}

void HYSource::resetPerformanceMetering() {
    statistics_->reset();
    filterChain_->resetPerformanceMetering();
}

void HYSource::didDeactivate() {
    resetScheduledFrameBuffer();
    filterChain_->resetPerformanceMetering();
}

void HYSource::updateTallyState(HYTallyState state, const Object* holder) {
    if (holder) tally_->update(state, *holder);
}

void HYSource::startRolling(double time) {
    double before = rollStart_;
    if (active() && std::isnan(before)) rollStart_.compare_exchange_strong(before, time);
}

void HYSource::stopRolling() {
    rollStart_ = NAN;
}

double HYSource::rollTimeOffset() const {
    const double start = rollStart_;
    return std::isnan(start) ? 0 : start;
}

// ---- Commands

void HYSource::processMetaData(const QVariantMap& metaData) {
    if (const auto command = stringValue(metaData.value(HYSourceMediaControlCommandKey)))
        processMediaControlCommand(*command);
}

bool HYSource::processMediaControlCommand(const QString& command) {
    auto* player = dynamic_cast<HYMediaControllable*>(this);
    double seekTime = 0;
    const auto control = player ? HYMediaCommand::controlFromString(command, &seekTime) : HYMediaCommand::None;
    if (control == HYMediaCommand::None) return false;
    return player->activateMediaControls(
        control, control == HYMediaCommand::SeekToTime ? QVariantMap{{"time", seekTime}} : QVariantMap());
}

void HYSource::processPTZValues(const QVariantMap& values) {
    if (auto* camera = dynamic_cast<HYSourcePTZControls*>(this); camera && hasPTZSupport())
        camera->updatePTZValues(values);
}

bool HYSource::handleKeyEquivalent(const QKeyEvent& event) {
    const NMHotkey pressed = NMHotkey::hotkeyWithEvent(event);
    velaLog(LogTriggers, 4,
            QStringLiteral("handleKeyEquivalent <0x%1> - %2 handles %3")
                .arg(QString::number(quintptr(this), 16), description(), pressed.debugDescription()));
    return filterChain_->triggerInputs(pressed);
}

bool HYSource::hasRoomForFilter() const {
    constexpr int mostFilters = 5;
    return isVideoSource() && hasVideo() && filters.size() < mostFilters;
}

} // namespace vela
