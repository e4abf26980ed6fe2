#pragma once

#include "platform/object/Object.h"

#include <QWidget>

namespace vela {

class Button;
class HYLayerSet;
class HYRecallButton;
class NameLabel;

// The row of one layer set: its name and hot key, and the buttons that edit and recall it.
class HYLayerSetTableCellView : public QWidget {
public:
    static constexpr int rowHeight = 30; // with the distance above it
    HYLayerSetTableCellView();

    void setLayerSet(const Ref<HYLayerSet>& layerSet);
    const Ref<HYLayerSet>& layerSet() const { return layerSet_; }
    void setSelected(bool isSelected);

    NameLabel *const textField, *const shortcutLabel;
    Button* const settingsButton;
    HYRecallButton* const recallButton;

protected:
    void paintEvent(QPaintEvent*) override;

private:
    void showLayerSet();

    Ref<HYLayerSet> layerSet_;
    bool isSelected_ = false;
    std::vector<Token> tokens_;
};

} // namespace vela
