#include "app/kinds/streaming/services/HYStreamFMLEParser.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/kinds/streaming/services/HYStreamingService.h"
#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/threads/Queue.h"

#include <QStringDecoder>
#include <QXmlStreamReader>

namespace vela {

namespace {

constexpr int deepestPath = 5;
constexpr qint64 largestProfile = 1 << 20;
const QString profileElement = QStringLiteral("flashmedialiveencoder_profile");

Error refusal(int code, const QString& message) {
    return Error::describing(QStringLiteral("NSXMLParserErrorDomain"), code, message);
}

// The text as it is stored, whatever encoding it claims; only an old one of a single byte has to be believed.
void addTo(QXmlStreamReader& reader, const QByteArray& data) {
    QStringDecoder decoder(QStringConverter::encodingForData(data, u'<').value_or(QStringConverter::Utf8));
    const QString text = decoder(data);
    decoder.hasError() ? reader.addData(data) : reader.addData(text);
}

int countIn(const QString& text) {
    return int(std::clamp<qint64>(leadingInteger(text), 0, INT_MAX));
}

void take(HYStreamFMLEParseResult& result, const QStringList& elements, const QString& text) {
    if (elements.size() > deepestPath) return;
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
    const auto data = readFile(path, largestProfile);
    if (!data) return data.error();
    HYStreamFMLEParseResult result;
    QXmlStreamReader reader;
    addTo(reader, *data);
    QStringList elements;
    std::optional<QString> text; // of the element that began last, until it ends
    while (!reader.atEnd()) {
        reader.readNext();
        if (reader.isStartElement()) {
            if (elements.isEmpty() && reader.qualifiedName() != profileElement)
                return refusal(0, QStringLiteral("This file is not an encoder's profile."));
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
    return refusal(
        reader.error(),
        QStringLiteral("The profile is damaged in line %1: %2").arg(reader.lineNumber()).arg(reader.errorString()));
}

} // namespace

void HYStreamFMLEParser::parseWithCompletionHandler(
    std::function<void(const Result<HYStreamFMLEParseResult>&)> handler) const {
    Queue::global().async([path = fileURL_.toLocalFile(), handler = std::move(handler)] { handler(parse(path)); });
}

void HYStreamFMLEParseResult::applyTo(HYStreamingService& service) const {
    if (const auto settings = service.streamRTMPSettings(); !server.isEmpty()) {
        service.dropLockedSecrets();
        settings->ingestServerUrlString = server;
        settings->streamKey = streamKey;
        for (auto* text : {&settings->username, &settings->password, &settings->broadcastServerUrlString}) *text = "";
    }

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
