/*
 * Plays the part of sound hardware, driven by a clock of its own. Changes to the list of devices
 * go through show, which settles the defaults before the base class gets the list, while begin
 * only registers a runner. When time advances, nextDue picks the device whose buffer ends first
 * and callDevice runs it, until none is due within the span. Nobody tells the clock about an
 * unplugged device or a new rate: nextDue finds out by comparing its own notes with the current
 * list.
 */
#include "platform/audio/SimulatedAudioDevices.h"

#include "platform/threads/HostClock.h"
#include "platform/threads/ThisThread.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <thread>

namespace vela {

// Shared, because the token of a runner holds it too and may be dropped after the devices are
// gone.
struct SimulatedAudioDevices::Machine {
    struct Runner {
        AudioDeviceId id;
        Direction direction;
        AudioDeviceProc proc;
        // Held during a call, so that dropping the token waits for the call to end. Recursive, so
        // that a proc can drop its own token.
        std::recursive_mutex calling;
        bool isOver = false; // guarded by `calling`
    };
    // What is not seen of a device.
    struct Inside {
        double drift = 0; // parts per million
        double due = 0;   // host time in ns when the next buffer is full or empty; 0 while it rests
        double rate = 0, sampleTime = 0;
        AudioDeviceProc signals[2];
        // In ns, and shorter when the device runs fast: 480 frames at 48000 Hz take 10,000,000 ns,
        // with a drift of 100 about 9,999,000.
        double duration(uint32_t frames) const { return frames / (rate * (1 + drift / 1e6)) * 1e9; }
    };

    std::recursive_mutex editing; // one change of the list of devices at a time
    // Held for the whole of advance, calls included, so a proc must not call advance itself.
    std::mutex advancing;
    std::mutex mutex; // guards what follows; never held while a device calls
    std::map<AudioDeviceId, Inside> insides;
    std::vector<std::shared_ptr<Runner>> runners;

    std::atomic<uint64_t> now{hostTime()};
    std::atomic<bool> isStopping{false};
    std::thread clock;
};

SimulatedAudioDevices::SimulatedAudioDevices() : machine_(std::make_shared<Machine>()) {}

SimulatedAudioDevices::~SimulatedAudioDevices() {
    machine_->isStopping = true;
    // The thread works on this object, so it has to end before the members go.
    if (machine_->clock.joinable()) machine_->clock.join();
}

// The devices

AudioDeviceId SimulatedAudioDevices::plugIn(const AudioDeviceInfo& info) {
    std::lock_guard lock(machine_->editing);
    auto all = devices();
    std::erase_if(all, [&](const auto& device) { return device.uid == info.uid; });
    all.push_back(info);
    show(std::move(all), defaultDevice(Output), defaultDevice(Input));
    const auto id = deviceForUid(info.uid)->id;
    std::lock_guard inside(machine_->mutex);
    machine_->insides[id].due = 0; // it begins anew
    return id;
}

void SimulatedAudioDevices::unplug(AudioDeviceId id) {
    std::lock_guard lock(machine_->editing);
    auto all = devices();
    std::erase_if(all, [&](const auto& device) { return device.id == id; });
    show(std::move(all), defaultDevice(Output), defaultDevice(Input));
}

void SimulatedAudioDevices::setDefaultDevice(Direction direction, AudioDeviceId id) {
    std::lock_guard lock(machine_->editing);
    show(devices(), direction == Output ? id : defaultDevice(Output), direction == Input ? id : defaultDevice(Input));
}

void SimulatedAudioDevices::setSampleRate(AudioDeviceId id, double rate) {
    std::lock_guard lock(machine_->editing);
    auto all = devices();
    for (auto& device : all)
        if (device.id == id) device.sampleRate = rate;
    show(std::move(all), defaultDevice(Output), defaultDevice(Input));
}

void SimulatedAudioDevices::show(std::vector<AudioDeviceInfo> devices, AudioDeviceId defaultOutput,
                                 AudioDeviceId defaultInput) {
    // The wanted device counts only if it has channels in this direction; else the first that has
    // some is taken, and with none the uid is empty. An id of 0 matches nothing.
    const auto uidOf = [&](AudioDeviceId wanted, int AudioDeviceInfo::*channels) {
        QString first;
        for (const auto& device : devices) {
            if (device.*channels && device.id && device.id == wanted) return device.uid;
            if (device.*channels && first.isEmpty()) first = device.uid;
        }
        return first;
    };
    // Both are looked up before the list is moved away below.
    const QString output = uidOf(defaultOutput, &AudioDeviceInfo::outputChannels);
    const QString input = uidOf(defaultInput, &AudioDeviceInfo::inputChannels);
    setDevices(std::move(devices), output, input);
}

// The buffer in progress keeps its length, as its end is already fixed in `due`; the new drift
// counts from the next one.
void SimulatedAudioDevices::setDrift(AudioDeviceId id, double partsPerMillion) {
    std::lock_guard lock(machine_->mutex);
    machine_->insides[id].drift = partsPerMillion;
}

void SimulatedAudioDevices::setSignal(AudioDeviceId id, Direction direction, AudioDeviceProc signal) {
    std::lock_guard lock(machine_->mutex);
    machine_->insides[id].signals[direction] = std::move(signal);
}

// These keep nothing in store, and so wait for nobody.
Token SimulatedAudioDevices::begin(AudioDeviceId id, Direction direction, AudioDeviceProc proc, AudioDeviceReadiness) {
    auto runner = std::make_shared<Machine::Runner>();
    runner->id = id;
    runner->direction = direction;
    runner->proc = std::move(proc);
    std::lock_guard lock(machine_->mutex);
    // nextDue walks through `insides`, so without an entry the runner would not be called.
    machine_->insides[id];
    machine_->runners.push_back(runner);
    return Token([machine = machine_, runner] {
        {
            // Waiting here with `mutex` held would deadlock with a proc that is just beginning or
            // ending a runner.
            std::lock_guard wait(runner->calling);
            // callDevice goes through a copy of the runners, which may still contain this one
            // after it is erased.
            runner->isOver = true;
        }
        std::lock_guard lock(machine->mutex);
        std::erase(machine->runners, runner);
    });
}

// Time

uint64_t SimulatedAudioDevices::now() const {
    return machine_->now;
}

// With buffers of 10 ms, a device that begins now is called at 10 and 20 ms by advance(0.025). The
// 5 ms left over are not lost: its next call stays due at 30 ms.
void SimulatedAudioDevices::advance(double seconds) {
    std::lock_guard one(machine_->advancing);
    const uint64_t end = machine_->now + uint64_t(std::llround(seconds * 1e9));
    while (const auto next = nextDue(end)) callDevice(*next);
    machine_->now = end;
}

// To be called once: assigning to a thread that is still joinable ends the program.
void SimulatedAudioDevices::runInRealTime() {
    machine_->clock = std::thread([this] {
        nameThread("SimulatedDevices");
        for (uint64_t before = hostTime(); !machine_->isStopping;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // Measured, since a sleep may last longer than asked for; the devices then catch up.
            const uint64_t now = hostTime();
            advance(double(now - before) / 1e9);
            before = now;
        }
    });
}

// The running device whose buffer is full or empty first, if that is before `end`.
std::optional<AudioDeviceInfo> SimulatedAudioDevices::nextDue(uint64_t end) {
    const auto all = devices();
    std::optional<AudioDeviceInfo> next;
    double due = double(end);
    std::lock_guard lock(machine_->mutex);
    for (auto& [id, inside] : machine_->insides) {
        const auto info = std::find_if(all.begin(), all.end(), [&, id = id](const auto& one) { return one.id == id; });
        const bool isWanted = std::any_of(machine_->runners.begin(), machine_->runners.end(),
                                          [&, id = id](const auto& runner) { return runner->id == id; });
        if (info == all.end() || !isWanted) {
            // Otherwise it would make up for all the buffers of its rest when it is wanted again.
            inside.due = 0;
            continue;
        }
        if (!inside.due || inside.rate != info->sampleRate) { // it begins, or begins anew
            inside.rate = info->sampleRate;
            inside.sampleTime = 0;
            inside.due = double(machine_->now) + inside.duration(info->bufferFrames);
        }
        // A buffer that ends exactly at `end` still counts. Of two due at the same time the higher
        // id goes first, and the other follows in the next round.
        if (inside.due > due) continue;
        due = inside.due;
        next = *info;
    }
    return next;
}

void SimulatedAudioDevices::callDevice(const AudioDeviceInfo& info) {
    std::vector<std::shared_ptr<Machine::Runner>> runners;
    Machine::Inside inside;
    {
        std::lock_guard lock(machine_->mutex);
        auto& present = machine_->insides[info.id];
        // The copy keeps the times of this buffer while the original moves on before any proc
        // runs. A proc that plugs the device in again thus resets `due` for good.
        inside = present;
        present.sampleTime += info.bufferFrames;
        present.due += present.duration(info.bufferFrames);
        runners = machine_->runners;
    }
    std::erase_if(runners, [&](const auto& runner) { return runner->id != info.id; });
    machine_->now = uint64_t(inside.due);
    AudioTimeStamp time;
    time.sampleTime = inside.sampleTime;
    time.hostTime = machine_->now;
    time.flags = AudioTimeStamp::SampleTimeValid | AudioTimeStamp::HostTimeValid;

    // Input comes first, so what runs both directions has the new recording when it is asked for
    // sound.
    for (const auto direction : {Input, Output}) {
        const auto channels = uint32_t(direction == Input ? info.inputChannels : info.outputChannels);
        if (!channels) continue;
        const auto whole = makeAudioBufferList(channels, info.bufferFrames);
        const auto part = makeAudioBufferList(channels, info.bufferFrames);
        const auto& signal = inside.signals[direction];
        if (direction == Input && signal) signal(time, info.bufferFrames, *whole);
        for (const auto& runner : runners) {
            std::lock_guard calling(runner->calling);
            if (runner->direction != direction || runner->isOver) continue;
            runner->proc(time, info.bufferFrames, direction == Input ? *whole : *part);
            // The outputs are mixed by adding, without a limit: 0.75 and 0.5 give 1.25 for the
            // signal to hear.
            for (uint32_t i = 0; direction == Output && i < channels; ++i)
                for (uint32_t f = 0; f < info.bufferFrames; ++f) (*whole)[i].samples()[f] += (*part)[i].samples()[f];
        }
        if (direction == Output && signal) signal(time, info.bufferFrames, *whole);
    }
}

} // namespace vela
