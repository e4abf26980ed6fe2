#include "app/window/templates/views/window/HYNewDocumentAppGeneralInfoViewController.h"

#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/window/templates/views/ShowRow.h"
#include "libs/networking/NMWebsnippetFeed.h"
#include "platform/object/NotificationCenter.h"

#include <QHBoxLayout>

namespace vela {

QWidget* HYNewDocumentAppGeneralInfoViewController::loadView() {
    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(ShowRow::margin, 0, ShowRow::margin, ShowRow::margin);
    column->setSpacing(12);
    column->addWidget(velaCastNewsView_ = makeNewsView());

    auto* open = new Button("Open Another Show…", "openDocument:");
    open->setFixedHeight(ShowRow::buttonHeight);
    auto* row = new QHBoxLayout;
    row->setSpacing(10);
    row->addWidget(open, 1);
    row->addWidget(HYHelpButton::createWithHelpTopic("HYHTCreateADocument"));
    column->addLayout(row);

    addAction("moreVelaCastNewsButtonClicked:",
              [](const ActionSender& sender) { Actions::send("showNewsFeed:", sender); });
    feedDidChangeObserver_ = NotificationCenter::shared().observe(this, NMWebsnippetFeedDidChangeNotification, nullptr,
                                                                  [this](Notification&) { updateNewsView(); });
    return view;
}

QWidget* HYNewDocumentAppGeneralInfoViewController::makeNewsView() {
    auto* card = new Card;
    auto* row = new QHBoxLayout;
    row->setContentsMargins(10, 7, 5, 7);
    row->setSpacing(8);
    row->addWidget(badge_ = new QLabel);
    row->addWidget(headline_ = new Label, 1);
    row->addWidget(symbolButton("Forward", "moreVelaCastNewsButtonClicked:", "Read the news"));
    card->column()->addLayout(row);
    return card;
}

void HYNewDocumentAppGeneralInfoViewController::updateNewsView() {
    const auto& unread = NMWebsnippetFeed_legacy::velaCastFeed().unreadItems();
    velaCastNewsView_->setVisible(!unread.isEmpty());
    if (unread.isEmpty()) return;
    const QString& subject = unread.first().subject;
    headline_->setText(subject.isEmpty() ? QStringLiteral("Read all velaCast news here!") : subject);
    badge_->setPixmap(createBadgeCounterImage(unsigned(unread.size()), QColor::fromRgbF(0.86f, 0.315f, 0.316f))
                          .pixmap({14, 14}, badge_->devicePixelRatio()));
}

} // namespace vela
