#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class Form;
class HYShowSettings;
class Show;

// What both views of the show's settings share.
class ShowSettingsPane : public ViewController {
public:
    explicit ShowSettingsPane(const Ref<Show>& document);

protected:
    void setup() override;
    // Adds the show's file and the help button, and ends the form.
    QWidget* finish(Form& form);
    QString aspectRatioText() const;

    const Weak<Show> document_;
    const Ref<HYShowSettings> showSettings_;
};

// Edits the format, the schedule and the titles of a show, as long as nothing runs that depends on them.
class HYShowSettingsViewController : public ShowSettingsPane {
public:
    using ShowSettingsPane::ShowSettingsPane;

    enum Time { Duration, StartOffset, EndOffset };
    // Asks the user when the offsets would not fit into the duration.
    void proposeTime(Time time, double seconds);

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    void addFormat(Form& form);
    void addSchedule(Form& form);
    Property<double>& propertyOf(Time time, HYShowSettings& settings) const;

    bool isValidating_ = false;
    Token useToken_;
};

// The show's settings only to be read, as they were when the view was made.
class HYShowSettingsStatusViewController : public ShowSettingsPane {
public:
    using ShowSettingsPane::ShowSettingsPane;

protected:
    QWidget* loadView() override;
};

// A new one of the two: the settings can't be changed while the show or an output that depends on them runs.
Ref<ViewController> detailsViewController(const Ref<Show>& document);

} // namespace vela
