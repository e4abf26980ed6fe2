#pragma once

#include "platform/ui/WindowController.h"

class QLabel;
class QProgressBar;
class QPushButton;

namespace vela {

class Form;
class NMAccount;

// The base of the sheets in which a new account is signed in: the service's name, a text, Cancel and a main button.
// While the service is not set up the sheet tells how to do that, and a subclass is asked nothing.
class SignInSheet : public ViewController {
public:
    explicit SignInSheet(const Ref<NMAccount>& account);
    // On the window of that view. Once.
    void present(QWidget* parent);
    void dismiss();

protected:
    QWidget* loadView() final;
    // Below the text.
    virtual void addRows(Form&) {}
    // Fills in the text and enables the main button.
    virtual void prepare() = 0;
    virtual void signInButtonClicked() = 0;
    // However it ends.
    virtual void didEnd() {}

    const Ref<NMAccount> account_;
    QLabel* text_ = nullptr;
    QPushButton* signInButton_ = nullptr;
    QProgressBar* progressIndicator_ = nullptr;

private:
    Ref<WindowController> window_;
};

} // namespace vela
