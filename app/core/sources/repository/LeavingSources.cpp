#include "app/core/sources/repository/LeavingSources.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/graph/SourceConnections.h"
#include "app/core/show/Show.h"
#include "app/core/sources/AudibleSource.h"

namespace vela {

void fadeOutSources(const Show& show, const QList<Ref<HYSource>>& sources) {
    std::vector<Ref<HYAudioSource>> audible;
    for (const auto& source : sources)
        if (const auto one = AudibleSource::audioSourceOf(source)) audible.push_back(one);
    if (show.audioMixer && !audible.empty()) show.audioMixer->sources().fadeOut(audible);
}

} // namespace vela
