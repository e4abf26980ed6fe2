#pragma once

#include "app/base/uikit/controls/views/HYControlClickableView.h"
#include "platform/object/Object.h"

#include <functional>

namespace vela {

class HYVideoLayer;
class Menu;

// The card of a layer, or the line of one of its variants.
class HYLayerEntryBackgroundView : public HYControlClickableView {
public:
    enum Type { LayerRow = 0, VariantRow = 1 };
    static constexpr int layerHeight = 48, variantHeight = 22;
    // Where names begin, and what the Live buttons take at the right.
    static constexpr int nameLeft = 78, liveWidth = 48, liveMargin = 8;

    explicit HYLayerEntryBackgroundView(Type type) : type_(type) {}

    void setSelected(bool isSelected) { change(isSelected_, isSelected); }
    bool isSelected() const { return isSelected_; }
    void setObscured(bool isObscured) { change(isObscured_, isObscured); }
    void setHighlighted(bool isHighlighted) { change(isHighlighted_, isHighlighted); }
    void setBackgroundColorName(const QString& name) { change(backgroundColorName_, name); }
    int liveLeft() const { return width() - liveMargin - liveWidth; }

    // "None" and a swatch for each named colour, which give it to the layer.
    static void addBackgroundColors(Menu& menu, const Ref<HYVideoLayer>& layer);

    std::function<void()> onResize;
    std::function<Menu*()> contextMenu;

protected:
    void paintEvent(QPaintEvent*) override;
    void resizeEvent(QResizeEvent*) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    template <typename T> void change(T& member, const T& value) {
        if (std::exchange(member, value) != value) update();
    }
    void drawLayerRow(QPainter& painter) const;
    void drawVariantRow(QPainter& painter) const;

    const Type type_;
    bool isSelected_ = false, isObscured_ = false, isHighlighted_ = false;
    QString backgroundColorName_;
};

} // namespace vela
