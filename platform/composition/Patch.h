#pragma once

#include "platform/composition/Port.h"
#include "platform/composition/RenderArguments.h"
#include "platform/composition/Repetition.h"

#include <atomic>
#include <vector>

namespace vela {

class Canvas;

// One frame, as the patches see it.
struct Execution {
    uint64_t frame = 0; // another number for each render
    double time = 0;    // seconds; a patch asks Patch::time instead
    const RenderArguments& arguments;
    // The picture that is drawn into. A unit is a 1080th of the frame's shorter side; the origin is the middle, y
    // points up.
    QSizeF size; // in units
    double pixelsPerUnit = 1;
    const Repetition* repetition = nullptr; // inside a group that is repeated
    bool* redraw = nullptr;                 // set when the drawing differs from the last frame's

    // Writes a line about the composition into the log.
    void logMessage(const QString& text) const;
};

// A node of a composition: takes values at its inputs and gives others at its outputs. Subclasses declare ports as
// members and register themselves (PatchRegistry.h). An instance is made and destroyed on any thread and executed by
// one at a time, while others execute other instances. Nothing here may wait: results of other threads are picked up by
// a later execution.
class Patch {
public:
    enum class TimeMode {
        None, // executed when an input changed
        Idle, // executed in every frame, also when nobody reads its outputs
    };

    virtual ~Patch() = default;
    Patch(const Patch&) = delete;
    Patch& operator=(const Patch&) = delete;

    // The class under which it is registered, and the name that the author gave it.
    const QString& className() const { return className_; }
    const QString& name() const { return name_.isEmpty() ? className_ : name_; }
    const std::vector<Port*>& inputs() const { return inputs_; }
    const std::vector<Port*>& outputs() const { return outputs_; }
    Port* input(const QString& key) const;
    Port* output(const QString& key) const;
    // The input that a file sets or connects. Made now if it is "_time", which every patch may have, or one of those
    // that the author names.
    Port* inputToSet(const QString& key);
    // The patches inside.
    virtual std::vector<Patch*> subpatches() const { return {}; }
    // Whether it is a DrawingPatch with something to draw.
    virtual bool isDrawing() const { return false; }
    // Whether it is run although nobody asks for its outputs.
    virtual bool wantsEveryFrame() const { return timeMode_ == TimeMode::Idle; }

    // The keys of settings that are stored with the patch and are no ports. Each one that the file has is set once,
    // before port values and connections; ports may be made then.
    virtual QStringList plugInKeys() const { return {}; }
    virtual void setSerializedValue(const QVariant& value, const QString& key);

    // Runs what the inputs are connected to, then this patch, at most once for each frame.
    void run(const Execution& frame);
    // The patch no longer takes part, until it is run again.
    virtual void suspend();
    // Ends it for good. Called before the destructor.
    virtual void stop();

    // Nanoseconds that the last run took, what it was connected to included; measured only when `isTimed` is set.
    static std::atomic<bool> isTimed;
    uint64_t renderDuration() const { return renderDuration_.load(std::memory_order_relaxed); }
    virtual void resetRenderDuration() { renderDuration_ = 0; }

protected:
    explicit Patch(TimeMode timeMode = TimeMode::None) : timeMode_(timeMode) {}

    // Before the first execution, and whenever execution goes on after a pause or pauses.
    virtual void startExecution(const Execution&) {}
    virtual void enableExecution(const Execution&) {}
    virtual void disableExecution() {}
    virtual void stopExecution() {}
    // One frame of work: reads inputs, sets outputs. False or an exception is logged once.
    virtual bool execute(const Execution& frame) = 0;
    // Whether this connected input is needed in this frame. Those declared before it are up to date.
    virtual bool needs(const Port& input) const;

    // Whether any input but "_time" changed since the last execution; true the first time.
    bool haveInputsChanged() const;
    static void setNumber(Port& port, double value) { static_cast<TypedPort<double>&>(port).set(value); }
    static void copyValue(Port& to, const Port& from) { to.take(from); }
    void setTimeMode(TimeMode mode) { timeMode_ = mode; }

    // Seconds on the patch's own clock: the input "_time" when the composition gives it a number, else the frame's
    // time.
    double time(const Execution& frame) const;

    // Ports may come and go between executions. An output that is there stays as it is; an input changes its type and
    // keeps its connection.
    Port& addInput(PortType type, const QString& key, const PortAttributes& attributes = {});
    Port& addOutput(PortType type, const QString& key, const PortAttributes& attributes = {});
    void removeInput(const QString& key);
    // For patches whose inputs are named by the author: makes the one that the file asks for. Null refuses.
    virtual Port* makeInput(const QString& key);
    // For those that call them "0", "1", …: makes the port and puts it at its place in the list, which may have gaps.
    Port* addNumberedInput(std::vector<Port*>& ports, const QString& key);

private:
    template <typename T> friend class Input;
    template <typename T> friend class Output;
    friend class Macro;
    friend class PatchRegistry;

    void runGuarded(const Execution& frame);
    Port& adopt(std::vector<Port*>& ports, std::unique_ptr<Port> port);

    std::vector<Port*> inputs_, outputs_;
    std::vector<std::unique_ptr<Port>> ownPorts_;
    QString className_, name_;
    uint64_t frame_ = 0;
    TimeMode timeMode_;
    enum class State : uint8_t { New, Suspended, Running, Stopped } state_ = State::New;
    bool hasFailed_ = false, hasOwnTime_ = false;
    std::atomic<uint64_t> renderDuration_{0};
};

template <typename T>
Input<T>::Input(Patch* patch, const char* key, T value, PortAttributes attributes)
    : TypedPort<T>(QString::fromLatin1(key), std::move(value), std::move(attributes)) {
    patch->inputs_.push_back(this);
}
template <typename T>
Output<T>::Output(Patch* patch, const char* key, PortAttributes attributes)
    : TypedPort<T>(QString::fromLatin1(key), T(), std::move(attributes)) {
    patch->outputs_.push_back(this);
}

} // namespace vela
