#include "Surroundings.h"

#include "platform/threads/HostClock.h"

namespace vela::testing {

namespace {

constexpr char movingPage[] = "<html><body style='background:#234;color:white;font:40px sans-serif'><div id=a "
                              "style='position:absolute'>On air</div>"
                              "<script>let n=0;setInterval(()=>{a.style.left=(n=(n+9)%600)+'px';a.textContent='On air "
                              "'+n},33)</script></body></html>";

} // namespace

Surroundings::Surroundings(const Clips& clips)
    : web_([](const LocalServer::Request&, LocalServer::Client& client) {
          client.answer(200, movingPage, {"Content-Type: text/html"});
      }) {
    const QString film = clips.make("feed.mp4", "-f lavfi -i testsrc2=s=640x360:r=25:d=20 -f lavfi -i "
                                                "aevalsrc=sin(2*PI*400*t)/50:s=48000:d=20 -c:v libx264 "
                                                "-preset ultrafast -g 25 -pix_fmt yuv420p -c:a aac -ac 2");
    parts_.push_back({"nginx", [this] { nginx_.kill(); }, [this] { nginx_.start(); }});
    parts_.push_back({"the line", [this] { line_.bytesPerSecond = 0; }, [this] { line_.bytesPerSecond = 1 << 30; }});
    parts_.push_back({"the sound server", [this] { sound_.stop(); }, [this] { sound_.start(); }});
    EXPECT_TRUE(QFile::copy(film, share_.nearPath("shared.mp4")));
    if (share_.isMounted()) parts_.push_back({"the share", [this] { share_.stop(); }, [this] { share_.goOn(); }});
    add("the SRT sender", srtSender(film, QStringLiteral("srt://127.0.0.1:%1").arg(srtPort)));
    add("the IP camera", rtspCamera(film, rtspPort));
    add("the other window", "ffplay -v quiet -an -noborder -x 480 -y 270 -window_title Monitor -f lavfi "
                            "testsrc=s=480x270:r=20");
    if (otherComputer_.isEmpty()) return;
    add("the NDI camera",
        QStringLiteral("%1 %2/vela_ndi_peer send Stage width=1280 height=720 rate=30 silent=1 >/dev/null")
            .arg(otherComputer_, QCoreApplication::applicationDirPath()));
    Part& camera = parts_.back();
    cameraAbsences_.push_back({0, hostSeconds()});
    camera.fail = [this, fail = camera.fail] {
        fail();
        cameraAbsences_.push_back({hostSeconds(), INFINITY});
    };
    camera.recover = [this, recover = camera.recover] {
        recover();
        cameraAbsences_.back().to = hostSeconds();
    };
}

bool Surroundings::isCameraExcused(double time) const {
    constexpr double patience = 25; // s: the maker's runtime may need 16 to find it again
    return std::ranges::any_of(cameraAbsences_,
                               [&](const Absence& each) { return time > each.from - 1 && time < each.to + patience; });
}

void Surroundings::add(const QString& name, const QString& command) {
    const auto start = [this, name, command] { senders_[name] = keepSending(command); };
    start();
    parts_.push_back({name, [this, name] { senders_.erase(name); }, start});
}

QString Surroundings::upset(size_t which) {
    Part& part = parts_[which];
    part.hasFailed = !part.hasFailed;
    part.hasFailed ? part.fail() : part.recover();
    return part.name + (part.hasFailed ? " fails" : " is back");
}

void Surroundings::mend() {
    for (size_t i = 0; i < parts_.size(); ++i)
        if (parts_[i].hasFailed) upset(i);
}

} // namespace vela::testing
