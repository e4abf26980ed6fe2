#pragma once

#include "app/base/shell/events/Troubles.h"
#include "app/core/outputs/providers/HYVideoProvider.h"
#include "app/core/show/OutsideName.h"
#include "app/core/show/Reach.h"
#include "libs/callroom/RTSRemoteCommunicator.h"

namespace vela {

class CallFeed;
class HYAudioProvider;

// The call of one source or output: gets it an id, keeps its room at the user's call service, and while a partner is
// there runs the providers of what the partner sees and hears. Of several open shows that have the id one has the call.
// Main thread.
class PartnerCall : public Object {
public:
    struct Owner {
        Ref<Show> show;
        Ref<HYVideoProvider> videoProvider; // whose delegate calls `addFrame`
        Ref<HYAudioProvider> audioProvider;
        Weak<Object> idHolder; // has the property "callID". One is made whenever that is empty
        // What the partner sends, on other threads. A null picture: the partner has gone.
        std::function<void(const PixelBufferRef&)> picture;
        std::function<void(const SampleBufferRef&)> sound;
    };
    // Whoever made a show knows the ids in it.
    static Reach reachOf(const QString& callID);
    explicit PartnerCall(Owner owner) : owner_(std::move(owner)), show_(std::exchange(owner_.show, {})) {}

    // All only read.
    Property<bool> isConnected{this, "isConnected"};
    Property<QString> link{this, "link"}; // for the guest; empty without an id, or with one that the service rejects
    Property<QString> status{this, "status", QStringLiteral("Not connected.")};
    Property<bool> hasProblem{this, "hasProblem"};
    Property<CallStatistics> statistics{this, "statistics"};
    // For the owner's record; without a text while all is well.
    Trouble problem() const;

    // From now on it has a link; while it is open, a guest can come.
    void begin();
    void setOpen(bool isOpen);
    void reconnect();
    // For good; its owner calls this.
    void end();

    // From any thread.
    void addFrame(const FrameSupplier& supplier) const;

protected:
    void setup() override;

private:
    QString callID() const;
    bool isHeldBack() const;
    void askService();
    void serviceDidAnswer(int httpStatus, const QByteArray& body);
    void updateRoom();
    void roomDidChange(CallState state, const QString& problem);
    void setConnected(bool isNow);
    void tell(const QString& text, bool isProblem);
    bool isSeated() const { return isChecked_ && seat_ && seat_->isOurs(); }

    Owner owner_;
    const Weak<Show> show_;
    std::shared_ptr<RTSRemoteCommunicator> room_;
    std::unique_ptr<OutsideName> seat_; // while it is open, also when the service doesn't answer
    Property<Ref<CallFeed>> feed_{this, "feed"};
    std::vector<Token> observations_;
    Timer retry_;
    int question_ = 0;  // counts those to the service; only the answer to the last is heard
    QStringList asked_; // address, id and password of that one
    bool isOpen_ = false, isChecked_ = false, isEnded_ = false;
    bool isElsewhere_ = false; // another computer has the call
};

} // namespace vela
