#pragma once

#include "platform/object/Object.h"

#include <QByteArray>
#include <atomic>
#include <list>
#include <map>
#include <vector>

struct pa_context;
struct pa_module_info;
struct pa_threaded_mainloop;

namespace vela {

// Keeps modules loaded in the sound server, also when it comes later or starts anew. Those that a driver left there
// when it crashed are taken away.
class SoundServerModules {
public:
    // Must stand in the arguments of each module.
    static constexpr const char* Mark = "velaCast.uid";

    SoundServerModules();
    // Unloads everything.
    ~SoundServerModules();
    SoundServerModules(const SoundServerModules&) = delete;
    SoundServerModules& operator=(const SoundServerModules&) = delete;

    // False while no server is there.
    bool isPipeWire() const { return isPipeWire_; }

    // Loaded in the order of the calls, until the token goes. The tokens must go first. `file` is what the module
    // makes, as is `sink`: who plays into that when it goes plays into the next one of its name. PipeWire gets no
    // module with a file.
    [[nodiscard]] Token load(const QByteArray& name, const QByteArray& arguments, const QByteArray& file = {},
                             const QByteArray& sink = {});

private:
    struct Module;
    struct Ending;
    void connect();
    void connectLater();
    void stateChanged();
    void begin(bool isPipeWire);
    void loadAll();
    void load(Module& module);
    void loaded(Module& module, uint32_t index);
    void unload(Module* module);
    void notePlayers(const QByteArray& sink);
    void bringPlayers(const QByteArray& sink);
    void end(uint32_t index);
    void askWhetherItEnded(Ending& ending);

    std::atomic<bool> isPipeWire_ = false;

    // All of this is used under the loop's lock.
    pa_threaded_mainloop* const loop_;
    pa_context* context_ = nullptr;
    bool isReady_ = false;
    std::list<Module> modules_;
    std::list<Ending> endings_; // what the server still has, though it is to go
    std::map<QByteArray, uint32_t> sinks_;
    std::map<uint32_t, QByteArray> formerSinks_;
    std::map<QByteArray, std::vector<uint32_t>> players_; // of former sinks, which play elsewhere meanwhile
};

} // namespace vela
