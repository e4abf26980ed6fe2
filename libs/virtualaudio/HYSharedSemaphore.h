#pragma once

#include <QByteArray>

namespace vela {

// Serialises the changes that all processes make to the virtual audio driver's table.
inline constexpr char HYSharedSemaphoreName_VirtualAudioDriverComLink[] = "DamitDerAchselschweissVerpufft";

// A counter that processes share by its name. All but the first and the last answer 0 or the system's error number.

// Makes it, free, unless it is there. To be balanced by a destroy, the last of which takes the name away.
void HYSharedSemaphoreCreate(const QByteArray& name);
int HYSharedSemaphoreWait(const QByteArray& name);
int HYSharedSemaphorePost(const QByteArray& name);
void HYSharedSemaphoreDestroy(const QByteArray& name);
// Frees it when a process died while it had taken it. -1 when that was so. It need not be there.
int HYSharedSemaphoreReset(const QByteArray& name);

} // namespace vela
