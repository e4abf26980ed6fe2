#pragma once

#include "platform/threads/Queue.h"
#include "platform/ui/ViewController.h"

namespace vela {

class HYImageParameterView;
class HYSource;
class Menu;
class Popover;
class Show;
struct DragInfo;

// A wall of live monitors: the program, sources and outputs, in a grid or a fixed layout. Monitors exist only while it
// is seen, so that what only they show is switched off. A click on one tells the compositions which source it is.
class HYMultiViewViewController : public ViewController {
public:
    static constexpr int mostMonitors = 64;
    // Without a title it has no header, and its settings button lies in the corner.
    HYMultiViewViewController(const Ref<Show>& document, const QString& title);
    void cleanup();

    Property<QString> selectedMultiviewLayout; // its identifier
    Property<int> autoLayoutSourceCount{this, "autoLayoutSourceCount", 4};
    Property<bool> exposeFirstSource{this, "exposeFirstSource"};
    Computed<bool> isAutoLayout{this, "isAutoLayout", {"selectedMultiviewLayout"}, [this] { return !fixedLayout(); }};

    // For a window that is covered.
    void setViewVisible(bool isVisible);
    const QList<QPointer<QWidget>>& monitors() const { return monitors_; }
    std::unique_ptr<Menu> contextMenu(int position);

    QVariantMap dictionaryRepresentationOfVolatileState() const;
    void updateWithVolatileState(const QVariantMap& state);

protected:
    void setup() override;
    QWidget* loadView() override;
    void viewWillAppear() override { setViewVisible(true); }
    void viewDidDisappear() override { setViewVisible(false); }

private:
    using Entry = Ref<HYSource>; // null is the program
    enum Option { PTZ, AudioMeter, Tally, OptionCount };

    const struct MultiviewLayout* fixedLayout() const;
    bool option(Option option, const Entry& entry) const;
    void show(int position, const Entry& entry);
    void takeAway(const std::function<bool(const Entry&)>& isGone);
    void bringBack();
    Entry entryFor(const QString& key) const; // null when the show has no such source or output
    void performFullLayoutUpdate();
    void createMultiViewViews();
    QWidget* makeMonitor(int position);
    void driveSources();
    void updateMultiviewLayout();
    bool processDragOperation(const DragInfo& drag, int position, bool performActions);
    void addOptions(Menu& menu, const Entry& entry);
    void showSettings(QWidget* button);

    const Weak<Show> document_;
    const QString header_;
    QList<Entry> multiviewSources_{nullptr}; // never gets shorter
    QMap<int, QString> deleted_;             // by position, the keys of those that were shown there
    QVariantMap options_[OptionCount];       // by key; what is missing is on
    QPointer<QWidget> multiviewContainerView_, actionButton_;
    QList<QPointer<QWidget>> monitors_;
    bool isViewVisible_ = false;
    const Queue sourceQueue_{QStringLiteral("HYMultiViewViewController"), Queue::Serial, Queue::Quality::UserInitiated};
    Timer sourceTimer_;
    Ref<Popover> multiviewSettingsPopover_;
    std::vector<Token> observations_;
};

} // namespace vela
