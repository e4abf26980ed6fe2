#pragma once

#include "platform/object/Object.h"

#include <sys/types.h>

namespace vela {

// Signals between the application and the virtual audio driver. They carry nothing but their name, and reach every
// process of the user that observes it.
inline const QString HYAudioVirtualDriverComLinkClientSignalLaunch =
    QStringLiteral("HYAudioVirtualDriverComLinkClientSignalLaunch");
inline const QString HYAudioVirtualDriverComLinkClientInfoLockRequireRequest =
    QStringLiteral("HYAudioVirtualDriverComLinkClientInfoLockRequireRequest");
inline const QString HYAudioVirtualDriverComLinkClientInfoLockRequireReplyOK =
    QStringLiteral("HYAudioVirtualDriverComLinkClientInfoLockRequireReplyOK");
inline const QString HYAudioVirtualDriverComLinkClientInfoLockRequireReplyDeny =
    QStringLiteral("HYAudioVirtualDriverComLinkClientInfoLockRequireReplyDeny");
inline const QString HYAudioVirtualDriverComLinkClientInfoLockReleaseRequest =
    QStringLiteral("HYAudioVirtualDriverComLinkClientInfoLockReleaseRequest");
inline const QString HYAudioVirtualDriverComLinkClientInfoLockReleaseReplyOK =
    QStringLiteral("HYAudioVirtualDriverComLinkClientInfoLockReleaseReplyOK");
inline const QString HYAudioVirtualDriverComLinkClientInfoLockReleaseReplyDeny =
    QStringLiteral("HYAudioVirtualDriverComLinkClientInfoLockReleaseReplyDeny");
inline const QString HYAudioVirtualDriverComLinkCaptureDevicesChanged =
    QStringLiteral("HYAudioVirtualDriverComLinkCaptureDevicesChanged");

// The folder, the user's alone, in which this machine's processes meet. Empty, logged, when there is no safe one.
QString virtualDriverFolder();
// Opens the file that the driver keeps locked while it runs. The descriptor is the caller's; -1, logged, without one.
int openVirtualDriverLock();
bool isVirtualDriverRunning();

// Runs on a thread of its own for all observers, which must not be kept waiting. `sender` is the process that posted,
// as the system knows it.
using VirtualDriverComLinkHandler = std::function<void(const QString& name, pid_t sender)>;

// Observes a signal until the token goes. From then on no call begins.
[[nodiscard]] Token HYAudioVirtualDriverComLink_RegisterCallbackForNotification(const QString& name,
                                                                                VirtualDriverComLinkHandler handler);
// Sends a signal to all processes, our own included.
void HYAudioVirtualDriverComLink_PostNotification(const QString& name);

} // namespace vela
