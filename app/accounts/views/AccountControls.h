#pragma once

#include "app/base/uikit/controls/kit/Fonts.h"
#include "platform/object/Object.h"

#include <QAbstractButton>
#include <QProgressBar>

namespace vela {

class NMAccount;

// One of the user's accounts in the list: picture, user name and service.
class NMAccountsTableCellView : public QWidget {
public:
    static constexpr int rowHeight = 48;
    explicit NMAccountsTableCellView(const Ref<NMAccount>& account);

private:
    Token picture_;
};

// A service in the list of those that can be added.
class NMWebServiceAccountCell : public QAbstractButton {
public:
    explicit NMWebServiceAccountCell(const NMAccount& placeholder);

protected:
    void paintEvent(QPaintEvent*) override;
};

// Shows that something is going on. Hidden at first.
QProgressBar* activityIndicator();
// Opens the file with the user's registrations, which is made when it is missing.
void editWebServices();
// Primary text that can be selected and copied.
QLabel* selectableText(const QString& text = {});

} // namespace vela
