#include "app/window/multiview/HYMultiViewViewController.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/fields/HYClickableTextField.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/core/document/DraggedSources.h"
#include "app/core/layers/LayerPasteboard.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceMenus.h"
#include "app/window/editors/HYImageParameterView.h"
#include "app/window/multiview/HYMultiViewSettingsViewController.h"
#include "app/window/multiview/MonitoredOutput.h"
#include "app/window/multiview/MultiviewLayout.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Button.h"
#include "platform/ui/Popover.h"

namespace vela {

namespace {

const QString programKey = QStringLiteral("ProgramOut"), sourcesKey = QStringLiteral("multiviewSources"),
              layoutKey = QStringLiteral("multiviewLayoutIndentifier"),
              countKey = QStringLiteral("multiviewAutoSourceCount"),
              exposedKey = QStringLiteral("multiviewAutoFirstSourceExposed");
const char* const optionKeys[] = {"showPTZForSource", "showAudioMeterForSource", "showTallyStateForSource"};

class Container : public HYThemeView {
public:
    explicit Container(Block didResize)
        : HYThemeView(HYTheme::sharedTheme().wellColor), didResize_(std::move(didResize)) {}

private:
    void resizeEvent(QResizeEvent*) override { didResize_(); }
    const Block didResize_;
};

QString keyOf(const Ref<HYSource>& entry) {
    return entry ? entry->identifier() : programKey;
}

bool accepts(const HYOutputDestination& output) {
    return output.outputType() != HYShowStateProvider::FileUploader;
}

Ref<HYSource> placeholderAt(Show& show, qsizetype position) {
    const auto placeholder = DocumentSources(show).placeholderSourceForLetter(QChar(char16_t(u'@' + position)));
    return placeholder ? placeholder : HYNoneVideoSource::sharedNoneSource();
}

bool isPlaceholderOf(const Ref<HYSource>& entry, qsizetype position) {
    const auto composition = entry && entry->isPlaceholderSource() ? entry->composition() : nullptr;
    return composition &&
           doubleValue(composition->valueForInputKey(HYPlaceholderLetterInputKey)) == double(position - 1);
}

MenuItem* addItem(Menu& menu, const QString& title, bool isOn, Block handler, int index = -1) {
    MenuItem* item = menu.addItem(new MenuItem(title), index);
    item->setState(isOn);
    if (handler) item->setHandler([handler](MenuItem&) { handler(); });
    item->setEnabled(bool(handler));
    return item;
}

void addSection(Menu& menu, const QString& title) {
    menu.addSeparator();
    addItem(menu, title, false, {});
}

} // namespace

HYMultiViewViewController::HYMultiViewViewController(const Ref<Show>& document, const QString& title)
    : selectedMultiviewLayout(this, "selectedMultiviewLayout", MultiviewLayout::automatic),
      document_(document),
      header_(title) {}

void HYMultiViewViewController::setup() {
    addAction("showMultiviewSettings:", [this](const ActionSender&) { showSettings(actionButton_); });
    for (const char* key : {"selectedMultiviewLayout", "autoLayoutSourceCount", "exposeFirstSource"})
        observations_.push_back(observe(this, key, [this](const Change&) { performFullLayoutUpdate(); }));
    const auto show = document_.lock();
    const auto follow = [this](const QString& name, const Object* sender, std::function<void(Notification&)> handler) {
        observations_.push_back(
            NotificationCenter::shared().observe(this, name, sender, std::move(handler), Queue::main()));
    };
    follow(HYDocumentVideoSizeDidChangeNotification, show.get(), [this](Notification&) { updateMultiviewLayout(); });
    // A source that has been deleted would be switched on again with the next layout.
    follow(HYSourceRepositoryDidRemoveSourceNotification, show->sourceRepository.get(), [this](Notification& notice) {
        const QVariant gone = notice.userInfo[HYSourceRepositoryNotificationSourceIdentifierKey];
        takeAway([gone](const Entry& entry) { return keyOf(entry) == gone; });
    });
    follow(HYSourceRepositoryDidAddSourceNotification, show->sourceRepository.get(),
           [this](Notification&) { bringBack(); });
    // An output that has been deleted would seem to be on air still.
    const auto outputs = show->outputDestinationManager;
    follow(HYOutputDestinationManagerContentDidChangeNotification, outputs.get(),
           [this, manager = Weak<HYOutputDestinationManager>(outputs)](Notification&) {
               const auto present = manager.lock();
               if (!present) return;
               takeAway([&](const Entry& entry) {
                   return std::dynamic_pointer_cast<MonitoredOutput>(entry) &&
                          !present->outputDestinationForUUID(keyOf(entry));
               });
               bringBack();
               performFullLayoutUpdate();
           });
}

QWidget* HYMultiViewViewController::loadView() {
    multiviewContainerView_ = new Container([weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->updateMultiviewLayout();
    });
    // A panel has a gear of its own.
    actionButton_ = symbolButton(header_.isEmpty() ? "Grid" : "Gear", "showMultiviewSettings:", "Multiview Settings");
    if (header_.isEmpty()) {
        actionButton_->setParent(multiviewContainerView_);
        actionButton_->move(6, 6);
        return multiviewContainerView_;
    }
    auto* header = new HeaderStrip(header_);
    header->addWidget(actionButton_);
    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(header);
    column->addWidget(multiviewContainerView_, 1);
    return view;
}

void HYMultiViewViewController::cleanup() {
    observations_.clear();
    if (const auto popover = std::exchange(multiviewSettingsPopover_, nullptr)) popover->close();
    setViewVisible(false);
    multiviewSources_.clear();
}

void HYMultiViewViewController::showSettings(QWidget* button) {
    const auto settings = make<HYMultiViewSettingsViewController>(refOf(this));
    multiviewSettingsPopover_ = make<Popover>(settings);
    multiviewSettingsPopover_->show(button, Popover::Edge::Bottom);
}

// ---- Monitors

void HYMultiViewViewController::setViewVisible(bool isVisible) {
    isViewVisible_ = isVisible;
    performFullLayoutUpdate();
}

const MultiviewLayout* HYMultiViewViewController::fixedLayout() const {
    for (const MultiviewLayout& layout : MultiviewLayout::all())
        if (!layout.areas.isEmpty() && layout.identifier == selectedMultiviewLayout()) return &layout;
    return nullptr;
}

bool HYMultiViewViewController::option(Option option, const Entry& entry) const {
    return boolValue(options_[option].value(keyOf(entry))).value_or(true);
}

void HYMultiViewViewController::show(int position, const Entry& entry) {
    if (position >= multiviewSources_.size()) return;
    deleted_.remove(position);
    multiviewSources_[position] = entry;
    performFullLayoutUpdate();
}

void HYMultiViewViewController::takeAway(const std::function<bool(const Entry&)>& isGone) {
    for (int i = 0; i < multiviewSources_.size(); ++i) {
        Entry& entry = multiviewSources_[i];
        if (!entry || !isGone(entry)) continue;
        deleted_.insert(i, keyOf(entry));
        entry = HYNoneVideoSource::sharedNoneSource();
    }
}

// By undo, which makes a source anew.
void HYMultiViewViewController::bringBack() {
    const auto deleted = deleted_;
    for (const auto& [position, key] : deleted.asKeyValueRange())
        if (const Entry entry = entryFor(key)) show(position, entry);
}

auto HYMultiViewViewController::entryFor(const QString& key) const -> Entry {
    const auto show = document_.lock();
    if (!show) return nullptr;
    if (const auto source = show->sourceRepository->sourceForIdentifier(key)) return source;
    const auto output = show->outputDestinationManager->outputDestinationForUUID(key);
    return output ? make<MonitoredOutput>(show, output) : nullptr;
}

void HYMultiViewViewController::performFullLayoutUpdate() {
    createMultiViewViews();
    updateMultiviewLayout();
}

void HYMultiViewViewController::createMultiViewViews() {
    const auto show = document_.lock();
    const MultiviewLayout* fixed = fixedLayout();
    const bool isSeen = show && !show->documentIsClosing() && isViewVisible_ && multiviewContainerView_;
    const int count = !isSeen ? 0
                      : fixed ? int(fixed->areas.size())
                              : std::clamp(autoLayoutSourceCount(), 0, mostMonitors);
    while (multiviewSources_.size() < count) multiviewSources_.append(placeholderAt(*show, multiviewSources_.size()));
    while (monitors_.size() > count) deleteWidget(monitors_.takeLast());
    monitors_.resize(count);
    for (int i = 0; i < count; ++i) {
        const Entry& entry = multiviewSources_[i];
        if (!monitors_[i] || bool(entry) != bool(qobject_cast<HYImageParameterView*>(monitors_[i]))) {
            deleteWidget(monitors_[i]);
            monitors_[i] = makeMonitor(i);
        }
        if (auto* well = qobject_cast<HYImageParameterView*>(monitors_[i])) {
            well->updateSource(entry);
            well->setShowPTZControls(option(PTZ, entry));
            well->setShowAudioMeter(option(AudioMeter, entry));
            well->setShowTallyLight(option(Tally, entry));
        } else {
            static_cast<HYRenderingEngineView&>(*monitors_[i]).setShowAudioMeter(option(AudioMeter, entry));
        }
        monitors_[i]->show();
    }
    if (actionButton_) actionButton_->raise();
    driveSources();
}

// Films and the like have pictures only while somebody tells them the time, and a source that is shown nowhere else has
// no layer that does. To hear the same time twice costs a source nothing.
void HYMultiViewViewController::driveSources() {
    QList<Weak<HYSource>> sources;
    for (const Entry& entry : multiviewSources_.first(monitors_.size()))
        if (entry) sources.append(entry);
    if (sources.isEmpty()) return sourceTimer_.cancel();
    sourceTimer_ = Timer(sourceQueue_, Seconds(0.01), [document = document_, sources] {
        const auto show = document.lock();
        if (!show) return;
        const double time = show->masterRenderTime, frame = show->frameRate().seconds();
        for (const auto& weak : sources) {
            const auto source = weak.lock();
            if (!source || !source->active()) continue;
            source->startRolling(time);
            source->cycleWithLayerTime(time, frame);
        }
    });
}

QWidget* HYMultiViewViewController::makeMonitor(int position) {
    const auto show = document_.lock();
    const auto openMenu = [weak = weakOf(this), position](QWidget* label) {
        if (const auto self = weak.lock()) self->contextMenu(position)->popUp(label);
    };
    if (!multiviewSources_[position]) {
        auto* program = new HYRenderingEngineView(multiviewContainerView_);
        program->audioGraph = show->audioMixer;
        program->setShowSourceLabel(true);
        program->setDrawProgramOutIndicator(true);
        program->receivedClickOnSourceLabel = [=](QMouseEvent&) { openMenu(program->sourceLabel()); };
        program->updateRenderingEngine(show->programRenderingEngine);
        return program;
    }
    auto* well = new HYImageParameterView(multiviewContainerView_);
    well->setShowSourceLabel(true);
    well->setDrawBorder(false);
    well->receivedClick = [well, document = document_](QMouseEvent&) {
        const auto show = document.lock();
        // The program would keep it for the first layer that goes on air, which would switch then.
        if (!show || !well->source() || show->layers->arrangement()->onAir.isEmpty()) return;
        show->programRenderingEngine->storeEvent(HYProtocolEventMultiviewDidSelectSourceEventID,
                                                 {{"sourceIdentifier", well->source()->identifier()}});
    };
    well->receivedClickOnSourceLabel = [=](QMouseEvent&) {
        openMenu(well->sourceLabelTextField());
        return true;
    };
    well->processDragOperation = [weak = weakOf(this), position](const DragInfo& drag, bool performActions) {
        const auto self = weak.lock();
        return self && self->processDragOperation(drag, position, performActions);
    };
    return well;
}

void HYMultiViewViewController::updateMultiviewLayout() {
    const auto show = document_.lock();
    if (!show || monitors_.isEmpty()) return;
    const QSizeF room = multiviewContainerView_->size(), video = show->videoSize();
    const MultiviewLayout* fixed = fixedLayout();
    const QList<QRectF> frames =
        fixed ? fixed->frames(room, video)
              : MultiviewLayout::automaticFrames(room, video, int(monitors_.size()), exposeFirstSource);
    // Edges are rounded, so that neighbours neither overlap nor leave a gap.
    for (qsizetype i = 0; i < std::min(frames.size(), monitors_.size()); ++i)
        monitors_[i]->setGeometry({frames[i].topLeft().toPoint(), frames[i].bottomRight().toPoint() - QPoint(1, 1)});
}

// ---- Choosing what they show

bool HYMultiViewViewController::processDragOperation(const DragInfo& drag, int position, bool performActions) {
    const auto show = document_.lock();
    if (!show) return false;
    const DraggedSources dragged(show, dragItems(*drag.data));
    if (const auto source = dragged.sources().value(0)) {
        if (!source->hasVideo()) return false;
        const auto taken = performActions ? dragged.take().value(0) : source;
        if (performActions && taken) this->show(position, taken);
        return taken != nullptr;
    }
    const QVariantMap outputs = dragValues(*drag.data, HYOutputDestinationPasteboardType).value(0).toMap();
    const auto output = !isFromDocument(outputs, *show)
                            ? nullptr
                            : show->outputDestinationManager->outputDestinationForUUID(
                                  outputs["outputDestinations"].toList().value(0).toMap()["uuid"].toString());
    if (!output || !accepts(*output)) return false;
    if (performActions) this->show(position, make<MonitoredOutput>(show, output));
    return true;
}

std::unique_ptr<Menu> HYMultiViewViewController::contextMenu(int position) {
    const auto show = document_.lock();
    const Entry current = multiviewSources_.value(position);
    const auto showing = [weak = weakOf(this), position](std::function<Entry()> entry) {
        return [=] {
            if (const auto self = weak.lock()) self->show(position, entry());
        };
    };
    auto menu =
        sourcesMenu(*show->sourceRepository, {.filter = [](const HYSource& source) { return source.hasVideo(); },
                                              .includePlaceholders = true,
                                              .includeZoomSources = true,
                                              .selectedSource = current});
    for (MenuItem* item : menu->items())
        if (const Entry source = fromVariant<Entry>(item->representedObject).value_or(nullptr))
            item->setHandler([choose = showing([source] { return source; })](MenuItem&) { choose(); });
    menu->insertSeparator(menu->actions().value(0));
    addItem(*menu, "Program Out", !current, showing([] { return Entry(); }), 0);

    const auto outputs = show->outputDestinationManager->toArray();
    if (!outputs.isEmpty()) addSection(*menu, "Output Destinations");
    for (const auto& output : outputs)
        if (accepts(*output))
            addItem(*menu, output->title(), keyOf(current) == output->uuid(), showing([show, output] {
                return make<MonitoredOutput>(show, output);
            }))->setIcon(output->listIcon());
    addOptions(*menu, current);
    return menu;
}

void HYMultiViewViewController::addOptions(Menu& menu, const Entry& entry) {
    addSection(menu, "Options");
    const std::tuple<const char*, Option, bool> items[] = {{"Audio Meter", AudioMeter, !entry || entry->hasAudio()},
                                                           {"Tally State", Tally, bool(entry)},
                                                           {"PTZ Controls", PTZ, entry && entry->hasPTZSupport()}};
    for (const auto& [title, which, isOffered] : items) {
        const Block toggle = [self = refOf(this), which = which, entry] {
            self->options_[which][keyOf(entry)] = !self->option(which, entry);
            self->performFullLayoutUpdate();
        };
        addItem(menu, title, isOffered && option(which, entry), isOffered ? toggle : Block());
    }
}

// ---- What is stored with the show

QVariantMap HYMultiViewViewController::dictionaryRepresentationOfVolatileState() const {
    // Those at the end that are there by themselves come again when they are seen.
    qsizetype count = multiviewSources_.size();
    while (count > 1 && isPlaceholderOf(multiviewSources_[count - 1], count - 1)) --count;
    QVariantList keys;
    for (const Entry& entry : multiviewSources_.first(count)) keys.append(keyOf(entry));
    QVariantMap state{{sourcesKey, keys},
                      {layoutKey, selectedMultiviewLayout()},
                      {countKey, autoLayoutSourceCount()},
                      {exposedKey, exposeFirstSource()}};
    for (int i = 0; i < OptionCount; ++i) state.insert(optionKeys[i], options_[i]);
    return state;
}

void HYMultiViewViewController::updateWithVolatileState(const QVariantMap& state) {
    const auto show = document_.lock();
    if (!show) return;
    for (int i = 0; i < OptionCount; ++i) options_[i] = mapValue(state[optionKeys[i]]).value_or(options_[i]);
    if (const auto keys = listValue(state[sourcesKey])) {
        multiviewSources_.clear();
        deleted_.clear();
        for (const QVariant& stored : keys->mid(0, mostMonitors)) {
            const QString key = stored.toString();
            const Entry entry = entryFor(key);
            multiviewSources_.append(entry || key == programKey ? entry
                                                                : placeholderAt(*show, multiviewSources_.size()));
        }
    }
    const QString layout = state[layoutKey].toString();
    if (!layout.isEmpty() && std::ranges::count(MultiviewLayout::all(), layout, &MultiviewLayout::identifier) > 0)
        selectedMultiviewLayout = layout;
    if (const auto count = integerValue(state[countKey]))
        autoLayoutSourceCount = int(std::clamp<qint64>(*count, 0, mostMonitors));
    if (const auto isExposed = boolValue(state[exposedKey])) exposeFirstSource = *isExposed;
    performFullLayoutUpdate();
}

} // namespace vela
