#pragma once

#include "app/core/sources/base/InputUndo.h"
#include "platform/ui/ViewController.h"

#include <map>

class QGridLayout;

namespace vela {

class HYFilterRenderingEngine;
class HYParameterScrollView;
class HYParameterSettingsLayoutSwitchView;
class HYProtocolRenderer;
class HYRendererSyncGroup;
class HYRenderingEngineView;
class Show;

// The editors of a composition's inputs, beside or below a preview. Both work on a copy of the live renderer, which is
// drawn while they are shown. Each edit reaches the live one at once; undo and remote control come back from there.
class SourceParametersViewController : public ViewController {
public:
    ~SourceParametersViewController() override;
    const Ref<HYProtocolRenderer>& privateCopy() const { return copy_; }
    const Ref<HYFilterRenderingEngine>& renderingEngine() const { return renderingEngine_; }

protected:
    // `edited` is the source or filter, `size` that of its picture.
    SourceParametersViewController(const Ref<Show>& document, const Ref<Object>& edited, Ref<HYProtocolRenderer> live,
                                   QSize size);

    // A new renderer of the live one's composition, with its values.
    virtual Ref<HYProtocolRenderer> makeCopy(const HYProtocolRenderer& live) const = 0;
    virtual QString headline() const;
    // Inputs that are not edited don't travel either.
    virtual bool isEdited(const QString& inputKey) const;
    void setVideoSize(QSize size);

    void setup() override;
    QWidget* loadView() override;
    void viewWillAppear() override;
    void viewDidDisappear() override;

private:
    void didEdit(const QString& key);
    QWidget* makeParameterView();
    void updateUIlayout();

    const Weak<Show> document_;
    const Weak<Object> edited_;
    const Ref<HYProtocolRenderer> live_;
    QSize videoSize_;
    Ref<HYProtocolRenderer> copy_;
    Ref<HYFilterRenderingEngine> renderingEngine_;
    Ref<HYRendererSyncGroup> shareGroup_;
    std::map<QString, InputState> known_; // of the live one, by key
    InputUndo undo_;
    Token undoObservation_;

    QGridLayout* grid_ = nullptr;
    HYParameterSettingsLayoutSwitchView* layoutSwitch_ = nullptr;
    HYRenderingEngineView* renderingEngineView_ = nullptr;
    HYParameterScrollView* parameterContainerView_ = nullptr;
};

} // namespace vela
