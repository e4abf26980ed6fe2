#include "app/window/editors/HYCompositionParameterView.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/window/editors/HYImageParameterView.h"
#include "app/window/editors/ParameterGroupView.h"
#include "app/window/editors/inputs/EditorChoice.h"
#include "platform/composition/Port.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/threads/MainThread.h"

#include <QApplication>
#include <QVBoxLayout>

namespace vela {

static const QString hiddenGroup = QStringLiteral("Hidden Inputs"), lastGroup = QStringLiteral("Parameters");

HYCompositionParameterView::HYCompositionParameterView(QWidget* parent) : QWidget(parent) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(1);
    column->addStretch(1);
}

HYCompositionParameterView::~HYCompositionParameterView() {
    detach();
    dropEditors();
}

HYCompositionParameterView* HYCompositionParameterView::forLayerSetting(const Ref<HYVideoLayerSetting>& setting) {
    auto* view = new HYCompositionParameterView;
    view->representedHYObject = setting;
    if (const auto layer = setting->layer()) view->televisionDocument = layer->document();
    view->setCompositionRenderer(setting);
    view->restoreUIStateFromDictionaryRepresentation(setting->cachedParameterViewUIState());
    connect(view, &HYCompositionParameterView::uiStateDidChange, view,
            [view, weak = Weak<HYVideoLayerSetting>(setting)] {
                if (const auto edited = weak.lock())
                    edited->cachedParameterViewUIState = view->dictionaryRepresentationOfUIStates();
            });
    return view;
}

// ---- Building

void HYCompositionParameterView::setCompositionRenderer(const Ref<HYProtocolRenderer>& renderer) {
    if (renderer == renderer_) return;
    detach();
    renderer_ = renderer;
    if (!renderer) return;
    buildRows();
    observeHideOutputs();
}

void HYCompositionParameterView::detach() {
    hideOutputTokens_.clear();
    for (const auto& editor : std::as_const(editors_)) editor->detach();
}

// An editor that waits for the answer of a panel lives on, and its row with it: one of its controls is still calling.
void HYCompositionParameterView::dropEditors() {
    for (const auto& editor : std::exchange(editors_, {})) {
        if (editor.use_count() == 1) continue;
        editor->view()->hide();
        editor->view()->setParent(nullptr);
    }
}

void HYCompositionParameterView::buildRows() {
    dropEditors();
    for (ParameterGroupView* group : std::exchange(groups_, {})) {
        group->hide();
        deleteWidget(group);
    }
    for (const auto& [name, keys] : inputsByGroup())
        if (!keys.isEmpty()) addGroup(name, keys);
}

QList<std::pair<QString, QStringList>> HYCompositionParameterView::inputsByGroup() const {
    QStringList order{"Control", "Switch", "Content", "Transition", "In Transition", "Out Transition"};
    QHash<QString, QStringList> keys;
    for (const QString& key : renderer_->inputKeys()) {
        if (shouldDisplayParameter && !shouldDisplayParameter(key, renderer_->attributes().value(key).toMap()))
            continue;
        const bool namesImage = key.endsWith(HYProtocolSuffixName) &&
                                renderer_->portType(key.chopped(HYProtocolSuffixName.size())) == PortTypeImage;
        const bool isHidden = namesImage || renderer_->ports().hiddenInputKeys.contains(key);
        const QString group = isHidden ? hiddenGroup : groupNameFromInputKey(key);
        if (!order.contains(group) && group != hiddenGroup && group != lastGroup) order.append(group);
        keys[group].append(key);
    }
    order.append(lastGroup);
    if (UserDefaults::standard().boolValue("Debug")) order.append(hiddenGroup);

    QList<std::pair<QString, QStringList>> groups;
    for (const QString& name : std::as_const(order)) groups.append({name, keys.value(name)});
    return groups;
}

void HYCompositionParameterView::addGroup(const QString& name, const QStringList& keys) {
    auto* group = new ParameterGroupView(name, keys, std::dynamic_pointer_cast<HYVideoLayerSetting>(renderer_));
    for (const QString& key : keys) {
        const auto editor = parameterControllerFor({.key = key,
                                                    .renderer = renderer_,
                                                    .document = televisionDocument,
                                                    .representedHYObject = representedHYObject,
                                                    .hasShortcutRecorder = !shouldRemoveShortCutRecorders,
                                                    .didChangeParameter = didChangeParameter});
        if (!editor) continue;
        editors_.insert(key, editor);
        group->addRow(editor->view());
    }
    if (name == hiddenGroup || name == QLatin1String("Debug Inputs")) group->setExpanded(false);
    connect(group, &ParameterGroupView::toggled, this, [this, group] { groupWasToggled(group); });
    static_cast<QVBoxLayout*>(layout())->insertWidget(int(groups_.size()), group);
    groups_.append(group);
}

// The outputs tell on the thread that renders.
void HYCompositionParameterView::observeHideOutputs() {
    for (const QString& output : renderer_->outputKeys()) {
        if (!output.startsWith(HYCompositionParameterPrefixHideInput)) continue;
        const auto editor = editors_.value(output.mid(HYCompositionParameterPrefixHideInput.size()));
        if (!editor) continue;
        const QString path = HYParameterViewController::keyPathFor(output);
        const auto follow = [weak = weakOf(editor.get()), path] {
            const auto hidden = weak.lock();
            if (const auto renderer = hidden ? hidden->renderer() : nullptr)
                hidden->view()->setHidden(renderer->valueForKeyPath(path).toBool());
        };
        hideOutputTokens_.push_back(
            renderer_->observe(path, Initial, [follow](const Change&) { dispatch_async_to_main_if_needed(follow); }));
    }
}

void HYCompositionParameterView::noteRendererParametersChanged() {
    for (const auto& editor : std::as_const(editors_))
        if (editor->renderer()) editor->rendererDidChange();
}

void HYCompositionParameterView::pauseAllImageParameterViews(bool pauses) {
    for (HYImageParameterView* well : findChildren<HYImageParameterView*>())
        pauses ? well->pauseUpdating() : well->resumeUpdating();
}

// ---- Folding

void HYCompositionParameterView::groupWasToggled(const ParameterGroupView* group) {
    if (QApplication::keyboardModifiers() & (Qt::ControlModifier | Qt::AltModifier))
        for (ParameterGroupView* below : groups_.mid(groups_.indexOf(group) + 1))
            below->setExpanded(group->isExpanded());
    Q_EMIT uiStateDidChange();
}

QVariantMap HYCompositionParameterView::dictionaryRepresentationOfUIStates() const {
    QVariantMap states;
    for (const ParameterGroupView* group : groups_)
        if (!group->isExpanded()) states[group->name()] = QVariantMap{{"collapsed", true}};
    return states;
}

void HYCompositionParameterView::restoreUIStateFromDictionaryRepresentation(const QVariantMap& states) {
    for (ParameterGroupView* group : std::as_const(groups_))
        if (const auto isCollapsed = boolValue(states.value(group->name()).toMap().value("collapsed")))
            group->setExpanded(!*isCollapsed);
}

} // namespace vela
