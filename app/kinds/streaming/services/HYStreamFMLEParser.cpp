#include "app/kinds/streaming/services/HYStreamFMLEParser.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/kinds/streaming/services/HYStreamingService.h"
#include "platform/data/Values.h"
#include "platform/threads/Queue.h"

#include <QFile>
#include <QXmlStreamReader>

namespace vela {

namespace {

constexpr int deepestPath = 5;

int countIn(const QString& text) {
    return int(std::clamp<qint64>(leadingInteger(text), 0, INT_MAX));
}

void take(HYStreamFMLEParseResult& result, const QStringList& elements, const QString& text) {
    if (elements.size() > deepestPath || elements.first() != "flashmedialiveencoder_profile") return;
    const QString path = elements.mid(1).join('/');
    if (path == "output/rtmp/url") result.server = text;
    if (path == "output/rtmp/stream") result.streamKey = text;
    if (path == "encode/video/datarate") result.videoDataRate = countIn(text);
    if (path == "encode/audio/datarate") result.audioDataRate = countIn(text);
    if (path == "encode/video/advanced/keyframe_frequency")
        result.videoKeyFrameInterval = std::max(0.0, leadingDecimal(text));
    if (path == "encode/video/outputsize" && text.contains('x')) {
        result.width = countIn(text.section('x', 0, 0));
        result.height = countIn(text.section('x', 1, 1));
    }
}

Result<HYStreamFMLEParseResult> parse(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        return Error::describing(CocoaErrorDomain, 256, "The profile can't be opened: " + file.errorString());
    HYStreamFMLEParseResult result;
    QXmlStreamReader reader(&file);
    QStringList elements;
    std::optional<QString> text; // of the element that began last, until it ends
    while (!reader.atEnd()) {
        reader.readNext();
        if (reader.isStartElement()) {
            elements.append(reader.qualifiedName().toString());
            text = "";
        } else if (reader.isCharacters() && text) {
            *text += reader.text();
        } else if (reader.isEndElement()) {
            if (const auto whole = std::exchange(text, std::nullopt)) take(result, elements, *whole);
            elements.removeLast();
        }
    }
    if (!reader.hasError()) return result;
    return Error::describing(
        QStringLiteral("NSXMLParserErrorDomain"), reader.error(),
        QStringLiteral("The profile is damaged in line %1: %2").arg(reader.lineNumber()).arg(reader.errorString()));
}

} // namespace

void HYStreamFMLEParser::parseWithCompletionHandler(
    std::function<void(const Result<HYStreamFMLEParseResult>&)> handler) const {
    Queue::global().async([path = fileURL_.toLocalFile(), handler = std::move(handler)] { handler(parse(path)); });
}

void HYStreamFMLEParseResult::applyTo(HYStreamingService& service) const {
    const auto settings = service.streamRTMPSettings();
    settings->ingestServerUrlString = server;
    settings->streamKey = streamKey;
    settings->username = "";
    settings->password = "";

    const auto video = service.streamAdvancedSettings->videoDataSettings();
    const auto& limits = HYMovieUtilities::sharedUtilities();
    if (limits.validateWidth(width) && limits.validateHeight(height)) {
        video->videoSizeType = HYStreamSettingsVideoSizeTypeCustom;
        video->videoSizeWidth = width;
        video->videoSizeHeight = height;
    }
    if (videoDataRate > 0) video->videoDataRate = videoDataRate;
    if (videoKeyFrameInterval > 0) video->videoKeyFrameInterval = videoKeyFrameInterval;
    if (audioDataRate > 0) service.streamAdvancedSettings->audioDataSettings->audioDataRate = audioDataRate;
}

} // namespace vela
