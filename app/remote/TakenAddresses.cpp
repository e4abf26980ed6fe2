#include "app/core/show/HYShowController.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/core/show/Show.h"
#include "app/core/show/ShowNumbers.h"
#include "app/remote/HYHTTPServer.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

// Tells the operator that whoever has an address of this show reaches another one.
class TakenAddresses : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    void activate() override {
        numbers_ = show()->attachment<ShowNumbers>();
        const auto follow = [this](auto&) { tell(); };
        tokens_.push_back(numbers_->observe(this, "takenBy", follow));
        for (const QString& name : {HYHTTPServerDidStartNotification, HYHTTPServerDidStopNotification})
            tokens_.push_back(NotificationCenter::shared().observe(this, name, nullptr, follow));
        tell();
    }
    void cleanup() override { tokens_.clear(); }

private:
    void tell() const {
        const auto owner = show();
        if (!owner) return;
        const QString other = isRemoteControlListening() ? numbers_->takenBy() : QString();
        owner->showController->troubles->tell(
            "addresses", {.text = other.isEmpty() ? other : QStringLiteral("Remote control steers “%1”").arg(other),
                          .advice = "Scripts and buttons know both shows by the same address.",
                          .remedy = "Use Here",
                          .mend = [weak = weakOf(numbers_.get())] {
                              if (const auto numbers = weak.lock()) numbers->take();
                          }});
    }

    Ref<ShowNumbers> numbers_;
    std::vector<Token> tokens_;
};

const bool added = addShowAttachment<TakenAddresses>();

} // namespace

} // namespace vela
