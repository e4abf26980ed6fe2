#pragma once

#include "platform/object/Object.h"

#include <QWidget>

namespace vela {

class HeaderStrip;
class HYVideoLayerSetting;
class Menu;

// One group of a parameter view: a strip with its name above rows that can be folded away.
class ParameterGroupView : public QWidget {
    Q_OBJECT
public:
    // The keys are all of the group, also those without a row. The variant is null for other renderers.
    ParameterGroupView(const QString& name, const QStringList& inputKeys, const Ref<HYVideoLayerSetting>& setting);

    const QString& name() const { return name_; }
    const QStringList& inputKeys() const { return inputKeys_; }
    void addRow(QWidget* row);

    void setExpanded(bool isExpanded);
    bool isExpanded() const { return isExpanded_; }

    // Copies and pastes the group's values between variants.
    Menu* makeContextMenu();

Q_SIGNALS:
    // By the user.
    void toggled();

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    const QString name_;
    const QStringList inputKeys_;
    const Weak<HYVideoLayerSetting> setting_;
    HeaderStrip* const strip_;
    QWidget* const body_;
    bool isExpanded_ = true;
};

} // namespace vela
