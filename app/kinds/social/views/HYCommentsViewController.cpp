#include "app/kinds/social/views/HYCommentsViewController.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/kinds/social/views/CommentList.h"
#include "libs/accounts/web/YouTubeQuota.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/SegmentedControl.h"

#include <QRandomGenerator>
#include <QVBoxLayout>

namespace vela {

HYCommentsViewController::HYCommentsViewController(Ref<CommentStore> store) : store_(std::move(store)) {
    addAction("createSampleComment:", [this](const ActionSender&) { createSampleComments(); });
}

QWidget* HYCommentsViewController::loadView() {
    list_ = new CommentList([weak = weakOf(this)](const Ref<HYComment>& comment) {
        if (const auto self = weak.lock()) self->switchLive(comment);
    });
    auto* filter = new SegmentedControl;
    filter->addSegment("All");
    filter->addSegment("Favorites");
    filter->selectExactlyThisSegment(filterType);
    QObject::connect(filter, &SegmentedControl::pressed, filter, [this](int segment) { filterType = segment; });
    auto* summary = new Label({}, Font::Note, Tone::Secondary);
    summary->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    summary->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);

    Form form(this);
    FormRow& foot = form.bindTo(refOf(this)).wide(filter).add(summary);
    foot.follow("summaryText", [summary](const QVariant& text) { summary->setText(text.toString()); });
    if (UserDefaults::standard().boolValue("Debug")) foot.addButton("Add Samples", "createSampleComment:");

    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    emptyNote_ =
        emptyListNote("No comments yet. A stream to YouTube brings them while “Receive comments” is ticked in its "
                      "settings. Those of other broadcasts come from a “Social Media” source.");
    column->addWidget(emptyNote_);
    column->addWidget(list_, 1);
    column->addWidget(form.view());

    commentsObserver_ = store_->comments.observe(this, [this](const Change& change) { commentsDidChange(change); });
    quotaObserver_ = UserDefaults::standard().observe(this, YouTubeQuota::SpentUnits, [this](const Change&) {
        Queue::main().async([weak = weakOf(this)] {
            if (const auto self = weak.lock()) self->updateSummary();
        });
    });
    arrangeComments();
    return view;
}

void HYCommentsViewController::commentsDidChange(const Change& change) {
    // A ban takes back all that somebody wrote, one by one.
    if (change.kind == Change::Removal) return performCoalesced(refOf(this), "comments", [this] { arrangeComments(); });
    if (!list_ || change.kind != Change::Insertion || change.indexes != QList{0}) return arrangeComments();
    if (const auto comment = store_->comments.at(0); admit(comment)) list_->prepend(comment);
    updateSummary();
}

void HYCommentsViewController::arrangeComments() {
    if (!list_) return;
    favoriteObservers_.clear();
    QList<Ref<HYComment>> arranged; // never shared with the store's, which would copy it for each new comment
    for (const auto& comment : store_->comments())
        if (admit(comment)) arranged.append(comment);
    list_->setComments(std::move(arranged));
    updateSummary();
}

bool HYCommentsViewController::admit(const Ref<HYComment>& comment) {
    if (filterType != Favorites) return true;
    favoriteObservers_.push_back(comment->isFavorite.observe(
        this, [this](bool) { Queue::main().async([self = refOf(this)] { self->arrangeComments(); }); }));
    return comment->isFavorite;
}

void HYCommentsViewController::updateSummary() {
    const qsizetype total = store_->comments.size(), shown = list_->comments().size();
    const QString all = QString::number(total) + (total == 1 ? " Comment" : " Comments");
    emptyNote_->setVisible(total == 0);
    const QString note = YouTubeQuota::isUsedUp() ? "YouTube's quota for today is used up. " : "";
    summaryText = note + (shown == total ? all : QString::number(shown) + " of " + all);
}

void HYCommentsViewController::switchLive(const Ref<HYComment>& comment) {
    if (!comment || comment == store_->liveComment()) return store_->switchLive(nullptr);
    comment->loadUserImage();
    store_->switchLive(comment);
}

void HYCommentsViewController::createSampleComments() {
    static const QStringList names{"Ada",   "Bruno",  "Chiara", "Dmitri", "Eun-ji",
                                   "Farah", "Gustav", "Hana",   "Iñigo",  "Jo"};
    static const QStringList texts{
        "Hello!",
        "Greetings from the other side of the world.",
        "Could you show that again, a little more slowly?",
        "Lorem ipsum dolor sit amet, consectetur adipiscing elit.",
        "Sed do eiusmod tempor incididunt ut labore et dolore magna aliqua. Ut enim ad minim veniam.",
        "Duis aute irure dolor in reprehenderit in voluptate velit esse cillum dolore eu fugiat nulla pariatur.",
        "Excepteur sint occaecat cupidatat non proident, sunt in culpa qui officia deserunt mollit anim id est "
        "laborum."};
    const auto anyOf = [](const QStringList& list) { return list[QRandomGenerator::global()->bounded(list.size())]; };
    for (int i = 0; i < 50; ++i) {
        const auto comment =
            HYComment::commentWithMessage(anyOf(texts), anyOf(names), QDateTime::currentDateTimeUtc(), {});
        store_->addComments({comment, comment}); // it must drop the second
    }
}

} // namespace vela
