#pragma once

#include "platform/object/Object.h"

#include <QWidget>

namespace vela {

class Button;
class HYPlaylistItem;
class Label;

// One item of a playlist: its number or the sign that it plays, its title and its duration. Under the pointer it has
// buttons, which send "activatePlaylistItem:" and "removePlaylistItem:" and represent the item.
class HYPlaylistSourceSettingsTableRowView : public QWidget {
public:
    static constexpr int rowHeight = 22;
    HYPlaylistSourceSettingsTableRowView();
    void setItem(const Ref<HYPlaylistItem>& item);

protected:
    void enterEvent(QEnterEvent*) override { updateView(); }
    void leaveEvent(QEvent*) override { updateView(); }
    void paintEvent(QPaintEvent*) override;

private:
    void updateView();

    Ref<HYPlaylistItem> item_;
    Label *const trackIndex_, *const title_, *const duration_;
    Button *const activateButton_, *const minusButton_;
    std::vector<Token> observers_;
};

} // namespace vela
