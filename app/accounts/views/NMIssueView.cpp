#include "app/accounts/views/NMIssueView.h"

#include "app/accounts/views/AccountControls.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "platform/ui/Button.h"

#include <QGridLayout>

namespace vela {

NMIssueView::NMIssueView(std::function<void()> fixIssue)
    : message_(new WarningRow(this)), fixIssueButton_(new Button), indicator_(activityIndicator()) {
    fixIssueButton_->setObjectName("fixIssueButtonClicked:");
    connect(fixIssueButton_, &Button::clicked, this, [this, fixIssue = std::move(fixIssue)] {
        showState(true);
        fixIssue();
    });
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setSpacing(Form::rowSpacing);
    grid->addWidget(message_, 0, 0, 1, 3);
    grid->setColumnStretch(0, 1);
    grid->addWidget(indicator_, 1, 1);
    grid->addWidget(fixIssueButton_, 1, 2);
    stopFixing();
}

void NMIssueView::setTexts(const Texts& texts) {
    texts_ = texts;
    showState(isFixing_);
}

void NMIssueView::showState(bool isFixing) {
    isFixing_ = isFixing;
    message_->setMessage(WarningRow::Kind::Warning,
                         isFixing ? texts_.issueProgressDescription : texts_.issueDescription);
    fixIssueButton_->setTitle(texts_.issueResolutionTitle);
    indicator_->setVisible(isFixing);
}

} // namespace vela
