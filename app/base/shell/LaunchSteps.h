#pragma once

#include <QStringList>
#include <functional>

namespace vela {

// The steps that bring the application up and take it down, in a fixed order that the log shows. Whoever owns a step
// provides it from a file of its own; a step that nobody provides is passed over:
//
//     static const bool provided = LaunchSteps::provide("DeviceManager", [] { HYDeviceManager::shared(); });
//
// All steps run on the main thread. One that throws is logged, and the next one runs. When a step makes the application
// quit, the rest of the launch is left out.
class LaunchSteps {
public:
    enum Phase {
        Initialize,          // before the application's delegate exists
        Init,                // the delegate comes up
        WillFinishLaunching, // before the first window
        DidFinishLaunching,  // the application runs
        IsEndedFromOutside,  // it has to quit, and nobody can be asked
        ShouldTerminate,     // the user wants to quit, or has to
        WillTerminate,       // nothing runs after these
        HasLostDisplay,      // in place of the last ones, where windows can't be closed any more
    };

    // Several may serve one step; among them no order is promised. False, with a line in the log, for an unknown step.
    static bool provide(const QString& step, std::function<void()> run);
    static void withdraw(const QString& step); // all that serve it; for tests
    static bool isProvided(const QString& step);
    static void run(Phase phase);
    static QStringList steps(Phase phase);
};

// Asked before the application quits, while everything still runs: documents let the user save what has changed. The
// answer may come much later, and is false when the user wants to stay. Who asks meanwhile gets the same one.
using QuitAnswer = std::function<void(bool mayQuit)>;
bool addQuitReview(std::function<void(QuitAnswer then)> review);
void mayQuit(QuitAnswer then);

// Posted once when the application runs, for its usage report: observers put counts into the user info, such as
// "VideoDevices" and "AudioDevices".
inline const QString ApplicationLaunchNotification = QStringLiteral("HYApplicationLaunch");

} // namespace vela
