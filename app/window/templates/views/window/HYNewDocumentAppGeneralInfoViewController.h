#pragma once

#include "platform/ui/ViewController.h"

class QLabel;

namespace vela {

// Below the logo: the headline of unread news, and the way to a show that is in no list.
class HYNewDocumentAppGeneralInfoViewController : public ViewController {
protected:
    QWidget* loadView() override;
    void viewWillAppear() override { updateNewsView(); }

private:
    QWidget* makeNewsView();
    void updateNewsView();

    QWidget* velaCastNewsView_ = nullptr;
    QLabel *headline_ = nullptr, *badge_ = nullptr;
    Token feedDidChangeObserver_;
};

} // namespace vela
