#pragma once

#include "app/base/uikit/controls/buttons/HYThemeLiveStateButton.h"
#include "app/base/uikit/values/HYShowStateProvider.h"

#include <QVariantAnimation>

namespace vela {

class ToolbarItem;

// "Start Show" or "Stop Show", followed by a small icon for each kind of output that goes with it, in the colour of
// that output's state. Resizes itself and the toolbar item that holds it.
class HYThemeShowStateButton : public HYThemeLiveStateButton {
    Q_OBJECT
public:
    explicit HYThemeShowStateButton(const QString& action = {}, QWidget* parent = nullptr);

    void setShowController(const Ref<HYShowStateProvider>& controller);
    Ref<HYShowStateProvider> showController() const { return showController_.lock(); }
    void setToolbarItem(ToolbarItem* item);
    void setLiveState(int liveState) override;

    // An icon that is shown, and where.
    struct Icon {
        QString image;
        QRectF place;
        QColor color;
    };
    const QList<Icon>& icons() const { return icons_; }
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent*) override;
    void changeEvent(QEvent*) override;

private:
    void layoutIcons();
    void animateIconChange();
    double titleWidth() const;

    Weak<HYShowStateProvider> showController_;
    QPointer<ToolbarItem> toolbarItem_;
    QList<Icon> icons_;
    int width_ = 0;
    bool isChangePending_ = false;
    QVariantAnimation resizing_;
    Token stateToken_, optionsToken_, outputsToken_;
};

} // namespace vela
