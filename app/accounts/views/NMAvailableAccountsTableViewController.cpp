#include "app/accounts/views/NMAvailableAccountsTableViewController.h"

#include "app/accounts/views/AccountControls.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/tables/HYScrollView.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountFactory.h"
#include "platform/object/NotificationCenter.h"

#include <QVBoxLayout>

namespace vela {

QWidget* NMAvailableAccountsTableViewController::loadView() {
    auto services = NMAccountFactory::shared().availableAccounts();
    std::ranges::stable_sort(services, {}, [](const auto& service) { return service->serviceName(); });
    auto* list = new QWidget;
    auto* rows = new QVBoxLayout(list);
    rows->setContentsMargins(Card::distance, Card::distance, Card::distance, Card::distance);
    rows->setSpacing(0);
    for (const auto& service : std::as_const(services)) {
        auto* cell = new NMWebServiceAccountCell(*service);
        QObject::connect(cell, &QAbstractButton::clicked, cell,
                         [weak = weakOf(this), provider = service->serviceType()] {
                             if (const auto self = weak.lock()) self->add(provider);
                         });
        rows->addWidget(cell);
    }
    rows->addStretch();

    auto* scroller = new HYScrollView;
    scroller->setWidgetResizable(true);
    scroller->setWidget(list);
    auto* pane = new QWidget;
    auto* column = new QVBoxLayout(pane);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(new HeaderStrip("Add an Account"));
    column->addWidget(scroller);
    return pane;
}

void NMAvailableAccountsTableViewController::add(NMWebServiceProvider provider) {
    const auto account = NMAccountFactory::shared().createAccountFor({}, std::nullopt, provider);
    if (!account) return;
    if (!account->onlyOneAllowed() || !account->accountOfServiceExists()) return presentLoginFor_(account);
    const int onlyOneAllowed = provider == NMWebServiceProvider::periscope ? 798 : 198;
    NotificationCenter::shared().post(NMAccountErrorNotification, this, {{account->uuidString(), onlyOneAllowed}});
}

} // namespace vela
