#pragma once

#include "app/base/uikit/controls/kit/WarningRow.h"

#include <functional>

class QProgressBar;

namespace vela {

// Tells what is wrong with an account and offers one button to repair it, which is its owner's business.
class NMIssueView : public QWidget {
public:
    struct Texts {
        QString issueDescription = "Authorisation has expired. You need to re-authorize velaCast to use your account.";
        QString issueProgressDescription = "Re-authorizing velaCast to use your account.";
        QString issueResolutionTitle = "Authorize";
    };
    explicit NMIssueView(std::function<void()> fixIssue);

    void setTexts(const Texts& texts);
    // Back from the repair to the problem.
    void stopFixing() { showState(false); }
    bool isFixing() const { return isFixing_; }

private:
    void showState(bool isFixing);

    Texts texts_;
    bool isFixing_ = false;
    WarningRow* const message_;
    Button* const fixIssueButton_;
    QProgressBar* const indicator_;
};

} // namespace vela
