#include "app/base/shell/events/HYLogEvent.h"
#include "platform/object/NotificationCenter.h"

#include <QImage>
#include <gtest/gtest.h>

namespace vela {

class Output : public Object, public HYLogEventEmitter {
public:
    QString typeDescription() const override { return "Stream"; }
    QString name() const override { return "Main"; }
    QImage icon() const override { return {}; }
};

TEST(HYLogEvent, AnnouncesItselfOnceWithItsEmitter) {
    const auto output = make<Output>();
    QList<Notification> posted;
    const Token token = NotificationCenter::shared().observe(eventWasLoggedNotification,
                                                             [&](Notification& notice) { posted.append(notice); });
    const auto event = make<HYLogEvent>("Started", output, HYLogEventLevel::warning, "Try again.");
    ASSERT_EQ(posted.size(), 1);
    EXPECT_EQ(posted[0].sender, event);
    EXPECT_EQ(fromVariant<Ref<HYLogEventEmitter>>(posted[0].userInfo.value("emitter")), output);
    posted.clear();
    EXPECT_EQ(output.use_count(), 1) << "the event must not keep its emitter";
}

TEST(HYLogEvent, PresentsItsTimeUnlessToldOtherwise) {
    const auto event = make<HYLogEvent>("Started", nullptr, HYLogEventLevel::event);
    EXPECT_EQ(event->presentableString(), "Started (" + event->date.toString("HH:mm:ss") + ")");
    event->setPresentableString("Running");
    EXPECT_EQ(event->presentableString(), "Running");
}

} // namespace vela
