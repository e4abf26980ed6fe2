#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYProtocolRenderer;
class RenderedSource;

// A kind of source that has to be asked for its first picture: it opens a file, or draws only on demand.
class FirstPictureOnDemand {
public:
    virtual ~FirstPictureOnDemand() = default;
    // Whether the first picture is there, or none will come. Asked again and again while the source is active; each
    // call does what can be done for it, and none waits.
    virtual bool bringFirstPicture() = 0;
    // From true to false the time of the source stands still, so that it begins on air with that picture. Nests.
    virtual void holdFirstPicture(bool holds) = 0;
    virtual bool holdsFirstPicture() const = 0;
    // It is still on air, by another layer or one that is on the way out, and wanted once more: what is over begins
    // anew.
    virtual void playAgainIfOver() {}
    // The program shows or plays it in one more place than before, which its tally does not tell when it was on air
    // already. On the program's thread.
    virtual void wasTaken() {}
    // The operator may take the source next. A kind that needs time for its first picture gets it ready.
    virtual void setIsCued(bool /*isCued*/) {}
    virtual bool canBeCued() const { return false; }
};

// Makes a source work for the program that is about to show it. One that is on air already goes on unchanged.
class AwaitedSource {
public:
    explicit AwaitedSource(Ref<RenderedSource> source);
    ~AwaitedSource();
    AwaitedSource(const AwaitedSource&) = delete;

    // Whether the program can show it: its first picture is there, or none will come.
    bool isReady() const;
    bool drawsWith(const AwaitedSource& other) const;
    // Whether the renderer has it on an input.
    bool isOneOf(const HYProtocolRenderer& renderer) const;
    void playAgainIfOver() const;
    // Whether both wait for the same source.
    friend bool operator==(const AwaitedSource& one, const AwaitedSource& other) {
        return one.source_ == other.source_;
    }
    // The program waits no longer: a source without a picture gets a placeholder, and is ready with that in a moment.
    void giveUp();

private:
    const Ref<RenderedSource> source_;
    FirstPictureOnDemand* held_ = nullptr;
    bool hasGivenUp_ = false;
};

} // namespace vela
