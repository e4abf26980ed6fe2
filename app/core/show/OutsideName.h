#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <map>

namespace vela {

class Show;

// A wish for a name by which the world knows a thing of a show, such as the id of a call. Shows of one origin have the
// same ones, and of several that are open one has each: the first that wants it, until its wish ends or another takes
// it. A show that is read anew has its names back. Main thread.
class OutsideName {
public:
    // `changed` is called in a turn of its own when somebody else may have the name than before.
    OutsideName(const QString& name, const Ref<Show>& show, Block changed);
    OutsideName(const OutsideName&) = delete;
    ~OutsideName();

    const QString name;
    bool isOurs() const { return first(name) == this; }
    void take();
    // Null while nobody wants the name.
    static Ref<Show> holderOf(const QString& name);
    // For the trouble of who does not have it, which `take` mends. Empty when it is of that very show.
    QString nameOfHolder() const;

private:
    struct Place;
    static std::map<QString, std::vector<Place>>& places();
    static OutsideName* first(const QString& name);
    static void giveUpKept(const QString& name);
    static void tell(const QString& name);

    const Weak<Show> show_;
    const std::shared_ptr<const Block> changed_;
};

} // namespace vela
