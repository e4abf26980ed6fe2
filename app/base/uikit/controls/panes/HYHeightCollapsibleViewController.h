#pragma once

#include "platform/ui/ViewController.h"

#include <QSize>

class QLabel;

namespace vela {

class HYExpandableViewController;

// Lays out a column of panes anew when one of them changes its size.
class HYVariableSizeViewControllerDelegate {
public:
    virtual ~HYVariableSizeViewControllerDelegate() = default;
    virtual void viewControllerDidChangeSize(HYExpandableViewController& controller, const QSize& size,
                                             bool animated) = 0;
};

class HYExpandableViewController : public ViewController {
public:
    Weak<HYVariableSizeViewControllerDelegate> sizeChangedDelegate;
    virtual bool expanded() const = 0;
    virtual void setExpanded(bool expanded) = 0;

protected:
    void tellSize(const QSize& size, bool animated);
};

// A pane in a column that can collapse to no height.
class HYHeightCollapsibleViewController : public HYExpandableViewController {
public:
    bool expanded() const override { return !isCollapsed_; }
    // Tells the delegate of the size before the change, also when there is none.
    void setExpanded(bool expanded) override;

private:
    bool isCollapsed_ = false;
    int leastHeight_ = 0, mostHeight_ = QWIDGETSIZE_MAX; // while expanded
};

class Button;

// A pane whose rarer settings are hidden at first, behind a line that sums them up. A subclass puts what
// `makeAdvancedSection` answers into its view.
class HYSettingsWithAdvancedSectionViewController : public HYHeightCollapsibleViewController {
public:
    HYSettingsWithAdvancedSectionViewController();
    bool advancedSettingsVisible() const { return isAdvancedVisible_; }
    // For the user, as the disclosure button does.
    void discloseAdvancedSettings();
    // To be called when a value has changed that the summary names. From any thread.
    void updateAdvancedSettingsSummaryTitle();

protected:
    void viewDidLoad() override;
    QWidget* makeAdvancedSection(QWidget* advancedSettings, QWidget* helpButton = nullptr);
    virtual QString advancedSettingsSummary() const;

    QPointer<Button> advancedSettingsDisclosureButton, advancedSettingsSummaryButton;
    QPointer<QWidget> advancedSettingsView;

private:
    void updateViewDimensions();
    bool isAdvancedVisible_ = false;
};

} // namespace vela
