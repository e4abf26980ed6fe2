#pragma once

#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/streaming/platforms/PlatformStreamingService.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/ViewController.h"

namespace vela {

// The base of the platforms' panes, each of which has a pop-up of what the platform offers to stream to.
class PlatformViewController : public ViewController {
protected:
    PlatformViewController();

    // The form is bound to the service. With `reload` the row has a button for it, and shows when the service loads.
    FormRow& addPopUp(Form& form, const QString& label, std::function<void()> reload = {},
                      PopUpButton* popUp = nullptr);
    // Can not be chosen.
    void addHeading(const QString& title);
    // After a line; choosing it opens the address.
    void addLastMenuItem(const QString& title, const QUrl& url);
    void addChoice(const QString& title, const Ref<Object>& choice, bool isIndented = false);
    bool showChoice(const Ref<Object>& choice); // false when the pop-up lacks it
    // Shows the service's choice. One that the pop-up lacks is named; only who has never chosen gets the first.
    void showChoiceOrFirst(const Ref<Object>& choice);
    // For a choice that the pop-up lacks: its name, or that there is none.
    void addMissingChoice(const QString& none = QStringLiteral("None"));

    // The user has picked one.
    virtual void choose(const Ref<Object>& choice) = 0;
    // Fills the pop-up anew and shows the service's choice.
    virtual void updateMenu() = 0;

    PopUpButton* popUp_ = nullptr;

private:
    Ref<PlatformStreamingService> platform() const;
};

} // namespace vela
