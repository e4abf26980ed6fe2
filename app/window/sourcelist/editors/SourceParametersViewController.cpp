#include "app/window/sourcelist/editors/SourceParametersViewController.h"

#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/engines/HYFilterRenderingEngine.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/HYRendererSyncGroup.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/window/editors/HYCompositionParameterView.h"
#include "app/window/editors/controls/HYParameterScrollView.h"
#include "app/window/editors/controls/HYParameterSettingsLayoutSwitchView.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"

#include <QGridLayout>

namespace vela {

namespace {

const QString horizontalKey = QStringLiteral("HYUserDefaultsOpenCompositionParameterViewHorizontally");
// All of it fits beside the sources of the smallest window.
constexpr int editorsWidth = 370, leastEditorsHeight = 250, mostEditorsHeight = 400, widestPreviewBeside = 520;
constexpr QSize largestPreviewAbove(editorsWidth, 210);

} // namespace

SourceParametersViewController::SourceParametersViewController(const Ref<Show>& document, const Ref<Object>& edited,
                                                               Ref<HYProtocolRenderer> live, QSize size)
    : document_(document),
      edited_(edited),
      live_(std::move(live)),
      videoSize_(size.expandedTo({1, 1})),
      undo_(document, std::dynamic_pointer_cast<HYSource>(edited), live_) {}

SourceParametersViewController::~SourceParametersViewController() {
    shareGroup_ = nullptr; // what the copy lets go of stays with the live one
    renderingEngine_->stopRendering();
    copy_->cleanup();
}

void SourceParametersViewController::setup() {
    ViewController::setup();
    const auto document = document_.lock();
    renderingEngine_ = make<HYFilterRenderingEngine>(videoSize_, document ? document->frameRate() : MediaTime());
    copy_ = makeCopy(*live_);

    shareGroup_ = make<HYRendererSyncGroup>();
    shareGroup_->shouldSyncForInputKey = [this](const QString& key, const HYProtocolRenderer& from) {
        return &from == copy_.get() && isEdited(key) && from.ports().role(key) != InputRole::Fed;
    };
    shareGroup_->didSync = [this](const QString& key) { didEdit(key); };
    shareGroup_->addRenderer(copy_);
    shareGroup_->addRenderer(live_);
    for (const QString& key : live_->inputKeys())
        if (isEdited(key)) known_[key] = InputState::of(*live_, key);
    undoObservation_ =
        NotificationCenter::shared().observe(this, InputDidChangeElsewhere, live_.get(), [this](Notification& told) {
            const QString key = told.userInfo.value(ChangedInputKey).toString();
            known_[key] = InputState::of(*live_, key); // first, or it would count as another edit
            copy_->setInput(live_->input(key), key);
        });
}

void SourceParametersViewController::didEdit(const QString& key) {
    undo_.didEdit(key, std::exchange(known_[key], InputState::of(*live_, key)));
}

QString SourceParametersViewController::headline() const {
    return copy_->attributes().value("name").toString();
}

bool SourceParametersViewController::isEdited(const QString& inputKey) const {
    return inputKey != CompositionInputXKey && inputKey != CompositionInputYKey &&
           inputKey != CompositionInputPreviewModeKey;
}

QWidget* SourceParametersViewController::loadView() {
    renderingEngineView_ = new HYRenderingEngineView;
    renderingEngineView_->setBackgroundStyle(HYRenderingEngineView::BackgroundStyle::Checkerboard);
    renderingEngineView_->updateRenderingEngine(renderingEngine_);

    layoutSwitch_ = new HYParameterSettingsLayoutSwitchView;
    layoutSwitch_->setTitle(headline());
    layoutSwitch_->setHelpURL(live_->compositionTemplate() ? live_->compositionTemplate()->helpURL() : QUrl());
    layoutSwitch_->didSwitchLayout = [this] {
        UserDefaults::standard().setValue(horizontalKey, !UserDefaults::standard().boolValue(horizontalKey));
        updateUIlayout();
    };

    parameterContainerView_ = new HYParameterScrollView;
    parameterContainerView_->setWidget(makeParameterView());

    auto* root = new QWidget;
    grid_ = new QGridLayout(root);
    grid_->setContentsMargins(4, 4, 4, 4);
    grid_->setSpacing(0);
    grid_->addWidget(layoutSwitch_, 1, 0);
    grid_->addWidget(parameterContainerView_, 2, 0);
    updateUIlayout();
    return root;
}

QWidget* SourceParametersViewController::makeParameterView() {
    auto* parameters = new HYCompositionParameterView;
    parameters->representedHYObject = edited_;
    parameters->televisionDocument = document_;
    parameters->shouldRemoveShortCutRecorders = true;
    parameters->shouldDisplayParameter = [weak = weakOf(this)](const QString& key, const QVariantMap&) {
        const auto self = weak.lock();
        return self && self->isEdited(key);
    };
    parameters->setCompositionRenderer(copy_);
    return parameters;
}

void SourceParametersViewController::setVideoSize(QSize size) {
    if (std::exchange(videoSize_, size) == size) return;
    renderingEngine_->updateVideoSize(size);
    if (isViewLoaded()) updateUIlayout();
}

void SourceParametersViewController::updateUIlayout() {
    const bool isHorizontal = UserDefaults::standard().boolValue(horizontalKey);
    layoutSwitch_->setShowsSidePreview(isHorizontal);
    const int editorsHeight = std::clamp(parameterContainerView_->widget()->sizeHint().height(),
                                         isHorizontal ? leastEditorsHeight : 0, mostEditorsHeight);
    parameterContainerView_->setFixedSize(editorsWidth, editorsHeight);
    grid_->removeWidget(renderingEngineView_);
    if (isHorizontal) {
        const int height = editorsHeight + HeaderStrip::stripHeight;
        const int width = videoSize_.scaled(widestPreviewBeside, height, Qt::KeepAspectRatio).width();
        renderingEngineView_->setFixedSize(width, height);
        grid_->addWidget(renderingEngineView_, 1, 1, 2, 1);
    } else {
        renderingEngineView_->setFixedSize(editorsWidth,
                                           videoSize_.scaled(largestPreviewAbove, Qt::KeepAspectRatio).height());
        grid_->addWidget(renderingEngineView_, 0, 0);
    }
    grid_->activate();
    setPreferredContentSize(grid_->sizeHint());
}

void SourceParametersViewController::viewWillAppear() {
    renderingEngine_->startRenderingWithRenderer(copy_);
}

void SourceParametersViewController::viewDidDisappear() {
    renderingEngine_->stopRendering();
}

} // namespace vela
