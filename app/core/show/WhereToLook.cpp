#include "app/core/show/WhereToLook.h"

#include "app/base/uikit/values/Texts.h"

namespace vela {

namespace {

// The first that has the word counts.
const struct {
    QString words, place;
} places[] = {
    {"scene scenes preset look studio mode",
     "A scene is a layer set: switch its layers on, then press + at Layer Sets."},
    {"transition dissolve fade wipe cut stinger", "Each layer has its transitions in its settings."},
    {"green screen chroma key color correction filter effect blur crop mask rotate mirror flip",
     "This is a filter: select a source, and choose Sources > Add Filter…"},
    {"color bars colour test pattern tone", "Color Bars are there already: a source in the group Media."},
    {"countdown clock timer time ticker crawl score scoreboard credits weather news map poll intro be right "
     "back starting soon song hymn lyrics bible verse quote words writing",
     "Add it to the sources, as a picture, a film, a text or a web page. Then drag it to the layers."},
    {"srt", "SRT only comes in, as a source. Streams go out by RTMP."},
    // Each of these lists finds its own words.
    {"title text name lower third caption subtitle banner logo watermark overlay pip picture in picture split screen "
     "side by side background switcher comment",
     "This is a layer: press + at the Layer Stack."},
    {"go live youtube twitch facebook stream streaming rtmp recording record save disk fullscreen projector hdmi "
     "virtual camera headphones speakers",
     "This is an output: press + at Output Destinations."},
    {"camera webcam video capture device card usb microphone audio sound music film movie clip file image picture "
     "photo slides pdf powerpoint screen display window desktop web browser internet guest caller phone replay ndi",
     "This is a source: press + at Sources."},
};

} // namespace

QString whereToLookFor(const QString& word) {
    const auto found = std::ranges::find_if(places, [&](const auto& place) { return hasWords(place.words, word); });
    return found == std::end(places) ? QString() : found->place;
}

} // namespace vela
