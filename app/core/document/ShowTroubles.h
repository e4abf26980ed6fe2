#pragma once

#include "app/base/shell/events/Troubles.h"
#include "app/core/show/ShowAttachment.h"

#include <map>

namespace vela {

class HYOutputDestination;

struct NamedTrouble {
    QStringList names; // of what it is about; none for the show itself
    Trouble trouble;
    QString text() const; // “Host”, “Recording”: The mix is muted
    bool operator==(const NamedTrouble& other) const {
        return names == other.names && trouble.looksLike(other.trouble);
    }
};

// What is wrong with several things. The same trouble is told once, with the names of all that it is about.
class NamedTroubles : public QList<NamedTrouble> {
public:
    void add(const QString& name, const Trouble& trouble);
    void add(const QString& name, const Troubles& record); // all but its notes
    QString toolTip() const;
    // Those that the others lack, each of one thing. A state that counts something in its text stays the same.
    NamedTroubles without(const NamedTroubles& others) const;
};

// The titles of these outputs. Of one title the later ones have a number.
QStringList titlesApart(const QList<Ref<HYOutputDestination>>& outputs);

// All that is wrong with a show: with itself, those of its sources that anything uses, its layers and its outputs.
// Windows and phones only read it.
class ShowTroubles : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    // The gravest first.
    Property<NamedTroubles> shown{this, "shown"};
    // With each layer and its sources, by its identifier. Layers without any are left out.
    Property<QMap<QString, NamedTroubles>> ofLayers{this, "ofLayers"};

    // Without the outputs. Main thread.
    static NamedTroubles beforeOutputs(const Show& show);

    void activate() override;
    void cleanup() override;

private:
    Token follow(Object& object, const char* keyPath);
    void sourcesDidChange(const Change& change);
    void updateSoon();
    void update();

    std::atomic<bool> willUpdate_ = false;
    std::vector<Token> tokens_;
    std::map<const Object*, std::vector<Token>> ofSources_; // the main thread's
};

} // namespace vela
