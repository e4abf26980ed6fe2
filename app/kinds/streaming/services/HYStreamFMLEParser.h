#pragma once

#include "platform/object/Result.h"

#include <QUrl>
#include <functional>

namespace vela {

class HYStreamingService;

// What an encoder profile says. What it leaves out is empty or 0.
struct HYStreamFMLEParseResult {
    QString server, streamKey;
    int width = 0, height = 0;
    int videoDataRate = 0, audioDataRate = 0; // kbit/s
    double videoKeyFrameInterval = 0;         // s

    // Replaces server, key and login when it names a server, and those of the encoder's settings that it has. Main
    // thread.
    void applyTo(HYStreamingService& service) const;
};

// Reads the XML files in which platforms hand out their server, a key and what they recommend for the encoder. Any
// other file is an error.
class HYStreamFMLEParser {
public:
    explicit HYStreamFMLEParser(const QUrl& fileURL) : fileURL_(fileURL) {}
    // The handler is called once, on a background queue. The parser need not live that long.
    void parseWithCompletionHandler(std::function<void(const Result<HYStreamFMLEParseResult>&)> handler) const;

private:
    const QUrl fileURL_;
};

} // namespace vela
