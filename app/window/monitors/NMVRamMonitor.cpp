#include "app/window/monitors/NMVRamMonitor.h"

#include "app/base/shell/LaunchSteps.h"
#include "app/window/monitors/SystemFigures.h"

namespace vela {

static const bool provided =
    LaunchSteps::provide("VideoMemoryMonitor", [] { NMVRamMonitor::sharedVRamMonitor().start(); });

NMVRamMonitor& NMVRamMonitor::sharedVRamMonitor() {
    static auto& monitor = *new Ref<NMVRamMonitor>(make<NMVRamMonitor>());
    return *monitor;
}

void NMVRamMonitor::start() {
    const auto measure = [this] {
        qint64 total = 0, used = 0;
        for (const QFileInfo& card : QDir("/sys/class/drm").entryInfoList({"card?"}, QDir::Dirs)) {
            if (total > 0) break;
            total = systemFigure(card.filePath() + "/device/mem_info_vram_total").toLongLong();
            used = systemFigure(card.filePath() + "/device/mem_info_vram_used").toLongLong();
        }
        Queue::main().async([this, total, used] {
            Notices notices;
            totalVram.set(total, notices);
            freeVram.set(std::max<qint64>(0, total - used), notices);
            usedVram.set(total > used ? used : 0, notices);
            notices.deliver();
        });
    };
    timer_ = Timer(Queue::global(Queue::Quality::Background), Seconds(5), measure, Seconds(0), Seconds(1));
}

} // namespace vela
