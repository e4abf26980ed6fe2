#include "app/base/files/HYAssetReader.h"

#include "platform/data/Bundle.h"
#include "platform/media/AssetReader.h"

#include <cstdio>

namespace vela {

static std::vector<SampleBufferRef> firstAudioSamples(const AssetRef& asset) {
    const AssetTrack* track = asset->firstTrack(MediaType::Audio);
    if (!track) return {};
    const AudioStreamDescription& audio = track->format->audio;
    AssetReader reader(asset);
    auto output = reader.addAudioOutput(
        *track, AudioStreamDescription::interleaved(audio.sampleRate, int(audio.channelsPerFrame), 16));
    std::puts("\nStarted asset reader!");
    std::vector<SampleBufferRef> samples;
    if (output && reader.startReading()) {
        while (auto sample = output->copyNextSampleBuffer()) samples.push_back(sample);
    }
    std::puts("\nAssets have been read!");
    return samples;
}

std::unique_ptr<HYAssetReader> HYAssetReader::withUrl(const QUrl& url) {
    if (!url.isLocalFile()) return nullptr;
    auto asset = Asset::open(url.toLocalFile());
    std::puts(asset ? "\nAsset reader created!" : "\nCreation of asset reader failed!");
    if (!asset) return nullptr;
    std::unique_ptr<HYAssetReader> reader(new HYAssetReader);
    reader->audioSamples_ = firstAudioSamples(*asset);
    return reader;
}

std::unique_ptr<HYAssetReader> HYAssetReader::withAssetName(const QString& name, const QString& extensionName) {
    const QString path = Bundle::main().resource(name, extensionName);
    return path.isEmpty() ? nullptr : withUrl(QUrl::fromLocalFile(path));
}

SampleBufferRef HYAssetReader::audioSample() {
    if (audioSamples_.empty()) return nullptr;
    return audioSamples_[counter_++ % audioSamples_.size()];
}

} // namespace vela
