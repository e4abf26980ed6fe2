#include "platform/object/Property.h"

#include "platform/object/ClassTable.h"
#include "platform/object/FirstException.h"
#include "platform/object/Observation.h"

#include <stdexcept>

namespace vela {

Notices::~Notices() {
    if (next_ == owed_.size()) return;
    try {
        deliver();
    } catch (...) {
        qWarning("An observer threw while an earlier exception was under way");
    }
}

void Notices::deliver() {
    FirstException thrown;
    while (next_ < owed_.size()) thrown.guard([&] { owed_[next_++]->deliver(); });
    thrown.rethrow();
}

void PropertyBase::tellClassTable(const char* name, std::initializer_list<const char*> from) const {
    if (distance() < 0)
        throw std::logic_error(
            QStringLiteral("The property \"%1\" of %2 lies before its Object: is that a virtual base?")
                .arg(name, owner_->classTable_->className())
                .toStdString());
    QStringList dependencies;
    for (const char* path : from) dependencies.append(QString::fromLatin1(path));
    owner_->classTable_->add(QString::fromLatin1(name), distance(), dependencies);
}

QString PropertyBase::name() const {
    return owner_->classTable().keyAt(distance());
}

void PropertyBase::announcePrior(Change::Kind kind, const QList<int>& indexes) const {
    owner_->announceWill(name(), {.kind = kind, .indexes = indexes});
}

ObserveOptions PropertyBase::askedFor() const {
    ObserveOptions asked = 0;
    for (const auto& watch : owner_->watches_.load(std::memory_order_relaxed)->watches)
        if (watch.property == this) asked |= watch.observation->wantsOld() ? New | Old : New;
    return asked;
}

void PropertyBase::note(const Change& change, Notices& notices) const {
    for (const auto& watch : owner_->watches_.load(std::memory_order_relaxed)->watches) {
        if (watch.property != this) continue;
        watch.observation->enqueue(watch.node, Observation::Stored, change);
        notices.add(watch.observation);
    }
}

} // namespace vela
