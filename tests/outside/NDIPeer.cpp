// An NDI sender and receiver that know nothing of velaCast, over the maker's runtime in $NDI_RUNTIME_DIR_V6.
//
//     vela_ndi_peer send NAME [key=value]…       a numbered picture and a clap each second; see `Sender` for the keys
//     vela_ndi_peer receive NAME SECONDS [low]   what comes from the first source whose name contains that
//     vela_ndi_peer judge                        the same from a recording: grey pictures of 160 × 90 on standard input
//     vela_ndi_peer list SECONDS                 the sources that are found
//
// A sender takes further settings, one a line, from standard input while it sends.

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <map>
#include <mutex>
#include <string>
#include <sys/resource.h>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
constexpr int bits = 20, sampleRate = 48000;
constexpr double clapSeconds = 0.1;

double now() {
    return std::chrono::duration<double>(Clock::now().time_since_epoch()).count();
}

double processorSeconds() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// ---- The runtime: its functions by name, its records by their offsets

void* library() {
    static void* const library = [] {
        const char* folder = std::getenv("NDI_RUNTIME_DIR_V6");
        void* opened = dlopen(((folder ? folder + std::string("/") : "") + "libndi.so.6").c_str(), RTLD_NOW);
        if (!opened) std::fprintf(stderr, "%s\n", dlerror()), std::exit(2);
        return opened;
    }();
    return library;
}

template <typename Answer = void, typename... Arguments> Answer call(const char* name, Arguments... arguments) {
    const auto function = reinterpret_cast<Answer (*)(Arguments...)>(dlsym(library(), name));
    if (!function) std::fprintf(stderr, "No %s\n", name), std::exit(2);
    return function(arguments...);
}

struct Record {
    alignas(8) uint8_t bytes[80] = {};
    template <typename T> T& at(size_t offset) { return *reinterpret_cast<T*>(bytes + offset); }
};

constexpr uint32_t fourCC(const char* text) {
    return uint32_t(text[0]) | uint32_t(text[1]) << 8 | uint32_t(text[2]) << 16 | uint32_t(text[3]) << 24;
}

struct Found {
    std::string name, address;
};

std::vector<Found> find(void* finder) {
    uint32_t count = 0;
    const auto* texts = call<const char* const*>("NDIlib_find_get_current_sources", finder, &count);
    std::vector<Found> found;
    for (uint32_t i = 0; i < count; ++i) found.push_back({texts[2 * i], texts[2 * i + 1] ? texts[2 * i + 1] : ""});
    return found;
}

void* makeFinder() {
    Record wishes;
    wishes.at<bool>(0) = true;
    return call<void*>("NDIlib_find_create_v2", &wishes);
}

// ---- Sending

struct Sender {
    std::map<std::string, std::string> settings{
        {"width", "1280"}, {"height", "720"}, {"rate", "60"},     {"format", "UYVY"}, {"padding", "0"},
        {"fields", "0"},   {"channels", "2"}, {"sound", "48000"}, {"silent", "0"},    {"frozen", "0"},
        {"stamps", "own"}, {"ptz", "0"},      {"from", "0"}};
    std::mutex mutex;

    int number(const char* key) { return std::atoi(settings[key].c_str()); }

    void set(const std::string& line) {
        const size_t equals = line.find('=');
        std::lock_guard lock(mutex);
        if (equals != std::string::npos) settings[line.substr(0, equals)] = line.substr(equals + 1);
    }
};

struct Canvas {
    int width, height, stride;
    std::string format;
    std::vector<uint8_t> bytes;

    bool isYUV() const { return format[0] == 'U'; }

    void fill(int left, int right, int top, int bottom, bool isWhite) {
        const int size = isYUV() ? 2 : 4;
        for (int y = top; y < bottom; ++y) {
            uint8_t* row = bytes.data() + size_t(y) * stride;
            if (!isYUV()) {
                std::memset(row + left * size, isWhite ? 255 : 0, size_t(right - left) * size);
                if (!isWhite && format[3] == 'A')
                    for (int x = left; x < right; ++x) row[4 * x + 3] = 255;
            } else {
                for (int x = left; x < right; ++x) row[2 * x] = 128, row[2 * x + 1] = isWhite ? 235 : 16;
            }
        }
    }

    Canvas(int width, int height, const std::string& format, int padding)
        : width(width), height(height), format(format) {
        stride = (isYUV() ? (width + 1) / 2 * 4 : width * 4) + padding;
        bytes.resize(size_t(stride) * height * (format == "UYVA" ? 2 : 1), 77);
        fill(0, width, 0, height, false);
        for (int x = 0; x < width; ++x) // something for the codec to do
            for (int y = height / 8; y < height; ++y)
                bytes[size_t(y) * stride + size_t(x) * (isYUV() ? 2 : 4) + (isYUV() ? 1 : 0)] =
                    uint8_t(40 + (x * 7 + y * 13) % 60 + (x * y / 64) % 20);
    }

    void draw(int number, bool isFlash) {
        const int top = height / 8;
        for (int bit = 0; bit < bits; ++bit)
            fill(width * bit / bits, width * (bit + 1) / bits, 0, top, number >> bit & 1);
        fill(width / 4, width * 3 / 4, height / 2, height * 3 / 4, isFlash);
    }
};

int send(const char* name, int count, char** given) {
    Sender sender;
    for (int i = 0; i < count; ++i) sender.set(given[i]);
    std::thread([&] {
        for (char line[200]; std::fgets(line, sizeof line, stdin);)
            sender.set(std::string(line, std::strcspn(line, "\n")));
    }).detach();

    Record wishes;
    wishes.at<const char*>(0) = name;
    void* source = call<void*>("NDIlib_send_create", &wishes);
    if (!source) return 2;
    if (sender.number("ptz")) {
        Record capabilities;
        static char text[] = "<ndi_capabilities ntk_ptz=\"true\" web_control=\"http://127.0.0.1:1/camera\"/>";
        capabilities.at<int>(0) = sizeof text;
        capabilities.at<char*>(16) = text;
        call("NDIlib_send_add_connection_metadata", source, &capabilities);
    }
    std::vector<Canvas> canvases;
    std::vector<float> sound;
    double begin = now();
    int64_t epoch =
        std::chrono::duration_cast<std::chrono::nanoseconds>(std::chrono::system_clock::now().time_since_epoch())
            .count() /
        100;
    int connections = -1, total = sender.number("from");
    int64_t samplesSent = 0;
    double rateNow = 0;
    int soundNow = 0;
    for (int frame = 0;; ++frame, ++total) {
        std::unique_lock lock(sender.mutex);
        const int width = sender.number("width"), height = sender.number("height"),
                  channels = sender.number("channels");
        const int soundRate = sender.number("sound"), padding = sender.number("padding");
        const double rate = std::atof(sender.settings["rate"].c_str());
        const std::string format = sender.settings["format"], stamps = sender.settings["stamps"];
        const bool isSilent = sender.number("silent"), isFrozen = sender.number("frozen"),
                   hasFields = sender.number("fields");
        lock.unlock();
        if (rate != rateNow || soundRate != soundNow) {
            const double at = now();
            epoch += int64_t((at - begin) * 1e7);
            begin = at, frame = 0, samplesSent = 0, rateNow = rate, soundNow = soundRate;
        }
        if (canvases.empty() || canvases[0].width != width || canvases[0].height != height ||
            canvases[0].format != format || canvases[0].stride != Canvas(width, 8, format, padding).stride)
            canvases.assign(1, Canvas(width, height, format, padding));

        const double due = frame / rate;
        std::this_thread::sleep_until(Clock::time_point(std::chrono::nanoseconds(int64_t((begin + due) * 1e9))));
        const auto isClap = [](double time) { return time >= 0.5 && std::fmod(time, 1) < clapSeconds; };
        const auto stampOf = [&](double time) {
            return stamps == "none" ? INT64_MAX : stamps == "zero" ? 0 : epoch + int64_t(time * 1e7);
        };

        if (channels > 0 && !isSilent) { // the sound of the picture's time
            const auto until = int64_t((due + 1 / rate) * soundRate);
            const int samples = int(until - samplesSent);
            sound.assign(size_t(samples) * channels, 0);
            for (int i = 0; i < samples; ++i)
                if (isClap(double(samplesSent + i) / soundRate))
                    for (int channel = 0; channel < channels; ++channel)
                        sound[size_t(channel) * samples + i] =
                            float(0.5 * std::sin((samplesSent + i) * 2 * M_PI * 1000 / soundRate));
            Record audio;
            audio.at<int>(0) = soundRate;
            audio.at<int>(4) = channels;
            audio.at<int>(8) = samples;
            audio.at<int64_t>(16) = stampOf(double(samplesSent) / soundRate);
            audio.at<float*>(24) = sound.data();
            audio.at<int>(32) = samples * 4;
            call("NDIlib_send_send_audio_v2", source, &audio);
            samplesSent = until;
        } else {
            samplesSent = int64_t((due + 1 / rate) * soundRate);
        }
        if (!isFrozen) {
            Canvas& canvas = canvases[0];
            canvas.draw(total, isClap(due));
            Record video;
            video.at<int>(0) = width;
            video.at<int>(4) = height;
            video.at<uint32_t>(8) = fourCC(format.c_str());
            video.at<int>(12) = int(std::lround(rate * 1000));
            video.at<int>(16) = 1000;
            video.at<float>(20) = float(width) / float(height);
            video.at<int>(24) = hasFields ? 0 : 1;
            video.at<int64_t>(32) = stampOf(due);
            video.at<uint8_t*>(40) = canvas.bytes.data();
            video.at<int>(48) = canvas.stride;
            call("NDIlib_send_send_video_v2", source, &video);
        }

        Record tally, metadata;
        if (call<bool>("NDIlib_send_get_tally", source, &tally, 0u))
            std::printf("tally program=%d preview=%d\n", tally.at<bool>(0), tally.at<bool>(1));
        if (call<int>("NDIlib_send_capture", source, &metadata, 0u) == 3) {
            std::printf("metadata %s\n", metadata.at<char*>(16));
            call("NDIlib_send_free_metadata", source, &metadata);
        }
        if (const int count = call<int>("NDIlib_send_get_no_connections", source, 0u); count != connections)
            std::printf("connections %d\n", connections = count);
        if (total % 600 == 599)
            std::printf("sent %d, late %.1f ms, processor %.2f s\n", total + 1, (now() - begin - due) * 1000,
                        processorSeconds());
        std::fflush(stdout);
    }
}

// ---- What has come

// Counts pictures that are missing, shown twice or out of order, and pairs flashes with beeps.
struct Judge {
    int pictures = 0, missing = 0, repeated = 0, backwards = 0, unreadable = 0, last = -1;
    bool wasBright = true;
    double quietSince = 0;
    std::vector<std::array<double, 3>> flashes, beeps; // by several clocks
    std::vector<int> flashPictures;                    // by number in the recording
    std::vector<std::string> faults;

    template <typename Grey> void see(Grey grey, std::array<double, 3> times) {
        int number = 0;
        for (int bit = 0; bit < bits; ++bit) {
            const double value = grey((bit + 0.5) / bits, 1 / 16.0);
            if (value > 90 && value < 165) ++unreadable;
            number |= int(value > 128) << bit;
        }
        ++pictures;
        const int step = number - last;
        const auto note = [&](const char* what, int count) {
            if (faults.size() < 40)
                faults.push_back(std::string(what) + " " + std::to_string(count) + " at " + std::to_string(number) +
                                 " (" + std::to_string(pictures) + ")");
        };
        if (last >= 0 && step == 0) ++repeated, note("twice", 1);
        if (last >= 0 && std::abs(step) > 10000)
            note("another sender", step);
        else if (last >= 0 && step < 0)
            ++backwards, note("back", -step);
        else if (last >= 0 && step > 1)
            missing += step - 1, note("missing", step - 1);
        last = number;
        const bool isBright = grey(0.5, 0.625) > 128;
        if (isBright && !wasBright) flashes.push_back(times), flashPictures.push_back(pictures - 1);
        wasBright = isBright;
    }

    // The times are those of the first sample.
    void hear(const float* samples, int count, int rate, std::array<double, 3> times) {
        for (int i = 0; i < count; ++i) {
            const double at = double(i) / rate;
            if (std::abs(samples[i]) < 0.05) continue;
            const double time = times[0] + at;
            if (time - quietSince > 0.3) beeps.push_back({times[0] + at, times[1] + at, times[2] + at});
            quietSince = time;
        }
    }

    void report() const {
        std::printf("pictures %d missing %d twice %d back %d unreadable %d\n", pictures, missing, repeated, backwards,
                    unreadable);
        const char* clocks[] = {"arrival", "timecode", "timestamp"};
        for (int clock = 0; clock < 3; ++clock) {
            std::vector<double> apart;
            for (const auto& flash : flashes)
                for (const auto& beep : beeps)
                    if (std::abs(beep[0] - flash[0]) < 0.45) apart.push_back((beep[clock] - flash[clock]) * 1000);
            std::sort(apart.begin(), apart.end());
            if (!apart.empty())
                std::printf("claps by %s: %zu, sound after picture by %.0f to %.0f ms, median %.0f\n", clocks[clock],
                            apart.size(), apart.front(), apart.back(), apart[apart.size() / 2]);
        }
        for (const auto& fault : faults) std::printf("  %s\n", fault.c_str());
    }
};

int receive(const std::string& name, double seconds, bool isLow) {
    void* finder = makeFinder();
    Found wanted;
    for (const double until = now() + 30; wanted.name.empty() && now() < until;
         std::this_thread::sleep_for(std::chrono::milliseconds(50)))
        for (const auto& each : find(finder))
            if (each.name.find(name) != std::string::npos) wanted = each;
    if (wanted.name.empty()) return std::printf("not found\n"), 1;
    std::printf("found %s @%s\n", wanted.name.c_str(), wanted.address.c_str());
    std::fflush(stdout);
    Record wishes;
    wishes.at<const char*>(0) = wanted.name.c_str();
    wishes.at<const char*>(8) = wanted.address.empty() ? nullptr : wanted.address.c_str();
    wishes.at<int>(20) = isLow ? 0 : 100;
    void* receiver = call<void*>("NDIlib_recv_create_v3", &wishes);
    Record tally;
    tally.at<bool>(0) = true;
    call<bool>("NDIlib_recv_set_tally", receiver, &tally);

    Judge judge;
    std::string format;
    double latest = 0, longestPause = 0, processor = processorSeconds();
    const double begin = now();
    bool hasBegun = false;
    for (double end = begin + 30; now() < end;) {
        Record video, audio, metadata;
        const int type = call<int>("NDIlib_recv_capture_v2", receiver, &video, &audio, &metadata, 100u);
        const double time = now();
        if (type == 1) {
            if (!hasBegun) end = time + seconds, hasBegun = true, std::printf("begins after %.2f s\n", time - begin);
            const int width = video.at<int>(0), height = video.at<int>(4), stride = video.at<int>(48);
            const auto* data = video.at<const uint8_t*>(40);
            judge.see([&](double x, double y) { return data[size_t(y * height) * stride + size_t(x * width) * 4 + 1]; },
                      {time, double(video.at<int64_t>(32)) / 1e7, double(video.at<int64_t>(64)) / 1e7});
            char now[200];
            std::snprintf(now, sizeof now, "%d x %d %.4s %d/%d aspect %.3f field type %d", width, height,
                          video.bytes + 8, video.at<int>(12), video.at<int>(16), video.at<float>(20),
                          video.at<int>(24));
            if (format != now) {
                std::printf("%s, number %d, timecode %.1f s, timestamp %.1f s\n", now, judge.last,
                            double(video.at<int64_t>(32)) / 1e7, double(video.at<int64_t>(64)) / 1e7);
                std::fflush(stdout);
            }
            format = now;
            if (latest > 0) longestPause = std::max(longestPause, time - latest);
            latest = time;
            call("NDIlib_recv_free_video_v2", receiver, &video);
        } else if (type == 2) {
            judge.hear(audio.at<const float*>(24), audio.at<int>(8), audio.at<int>(0),
                       {time, double(audio.at<int64_t>(16)) / 1e7, double(audio.at<int64_t>(48)) / 1e7});
            call("NDIlib_recv_free_audio_v2", receiver, &audio);
        } else if (type == 3) {
            std::printf("metadata %s\n", metadata.at<char*>(16));
            call("NDIlib_recv_free_metadata", receiver, &metadata);
        } else if (type != 0) {
            std::printf("event %d\n", type);
        }
    }
    judge.report();
    std::printf("longest pause %.0f ms, processor %.2f s\n", longestPause * 1000, processorSeconds() - processor);
    const double before = now();
    call("NDIlib_recv_destroy", receiver);
    std::printf("left in %.0f ms\n", (now() - before) * 1000);
    return 0;
}

int judgeRecording() {
    constexpr int width = 160, height = 90;
    std::vector<uint8_t> picture(width * height);
    Judge judge;
    while (std::fread(picture.data(), 1, picture.size(), stdin) == picture.size())
        judge.see([&](double x, double y) { return picture[size_t(y * height) * width + size_t(x * width)]; }, {});
    judge.report();
    for (const int picture : judge.flashPictures) std::printf("flash %d\n", picture);
    return 0;
}

int list(double seconds) {
    void* finder = makeFinder();
    std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
    for (const auto& each : find(finder)) std::printf("%s @%s\n", each.name.c_str(), each.address.c_str());
    return 0;
}

} // namespace

int main(int count, char** given) {
    const std::string command = count > 1 ? given[1] : "";
    if (command == "judge") return judgeRecording();
    if (!call<bool>("NDIlib_initialize")) return 2;
    if (command == "send" && count > 2) return send(given[2], count - 3, given + 3);
    if (command == "receive" && count > 3) return receive(given[2], std::atof(given[3]), count > 4);
    if (command == "list" && count > 2) return list(std::atof(given[2]));
    std::fprintf(stderr, "See the source for its use\n");
    return 2;
}
