#pragma once

#include "platform/object/ClassRegistry.h"

namespace vela {

class Show;

// What a higher part of the program keeps for each show: comments, surfaces, windows. A kind adds itself from its own
// file, and `show.attachment<Comments>()` finds it:
//
//     static const bool added = addShowAttachment<Comments>();
//
// It is made and read on the thread that opens the show, when all members of the show exist. The rest is called on the
// main thread.
class ShowAttachment : public Object {
public:
    explicit ShowAttachment(const Ref<Show>& show) : show_(show) {}
    // Null when it is gone.
    Ref<Show> show() const { return show_.lock(); }

    // Gets the show's whole stored dictionary, after sources, layers and outputs were restored.
    virtual void read(const QVariantMap& /*document*/) {}
    // Sets its own keys. Those that it leaves alone keep what was read.
    virtual void write(QVariantMap& /*document*/, bool /*isTemplate*/) const {}
    // The show takes the place of another, as after "Revert to Saved"; what that one had is still open.
    virtual void takeOver(ShowAttachment& /*before*/) {}
    // The user is about to see the show, which does not run yet: a turn of the main thread for what takes long to make.
    virtual void prepareWindows() {}
    // The show has begun to run.
    virtual void activate() {}
    // The user is to see the show: when it was opened, and when it is opened again. Never without a display.
    virtual void showWindows() {}
    // For the report on a closed show: a name for each thing that it had.
    virtual QStringList usedKinds() const { return {}; }
    // The show closes. Its engines have stopped; sources and layers are still there.
    virtual void cleanup() {}

private:
    const Weak<Show> show_;
};

using ShowAttachments = ClassRegistry<ShowAttachment, const Ref<Show>&>;

template <typename T> bool addShowAttachment() {
    return ShowAttachments::shared().add<T>(QString::fromLatin1(typeid(T).name()));
}

} // namespace vela
