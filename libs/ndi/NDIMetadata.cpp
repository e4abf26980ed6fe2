#include "libs/ndi/NDIMetadata.h"

#include "libs/ndi/NDIFrames.h"
#include "libs/ndi/NDIInformation.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

const QString absent = QStringLiteral("(null)");

constexpr std::pair<const char*, QString NDIMetadata::*> productAttributes[] = {
    {"long_name", &NDIMetadata::productLongName},  {"short_name", &NDIMetadata::productShortName},
    {"manufacturer", &NDIMetadata::manufacturer},  {"version", &NDIMetadata::productVersion},
    {"serial_number", &NDIMetadata::serialNumber}, {"session_name", &NDIMetadata::sessionName},
    {"ndi_version", &NDIMetadata::ndiVersion}};

using AttributeList = std::vector<std::pair<const char*, QString>>;

QString element(const char* name, const AttributeList& attributes) {
    QString text = '<' + QString(name);
    for (const auto& [key, value] : attributes)
        text += QStringLiteral(" %1=\"%2\"")
                    .arg(QString(key), value.isNull() ? absent : value.toHtmlEscaped().replace('\'', "&apos;"));
    return text + "/>";
}

QString flag(bool isSet) {
    return isSet ? QStringLiteral("true") : QStringLiteral("false");
}

void readCount(const QString& text, quint64& count) {
    if (!text.isEmpty()) count = quint64(std::max<qint64>(0, leadingInteger(text)));
}

void readFlag(const QString& text, bool& isSet) {
    if (!text.isEmpty()) isSet = text == u"true";
}

} // namespace

QString NDIMetadata::formatMetadataXML() const {
    const MediaTime rate = NDIFrameRate::timeRepresentationForFrameRate(frameRate);
    return "<ndi_format>" +
           element("video_format", {{"xres", QString::number(width)},
                                    {"yres", QString::number(height)},
                                    {"frame_rate_n", QString::number(rate.value)},
                                    {"frame_rate_d", QString::number(rate.timescale)},
                                    {"aspect_ratio", QString::number(height ? double(width) / height : 0, 'f', 6)},
                                    {"progressive", flag(progressive)}}) +
           element("audio_format",
                   {{"no_channels", QString::number(channels)}, {"sample_rate", QString::number(sampleRate, 'f', 0)}}) +
           "</ndi_format>";
}

QString NDIMetadata::productMetadataXML() const {
    AttributeList attributes;
    for (const auto& [key, member] : productAttributes)
        attributes.emplace_back(key,
                                member == &NDIMetadata::ndiVersion ? NDIInformation::APIShortVersion() : this->*member);
    return element("ndi_product", attributes);
}

QString NDIMetadata::tallyEchoMetadataXML() const {
    return element("ndi_tally_echo", {{"on_program", flag(onProgram)}, {"on_preview", flag(onPreview)}});
}

QString NDIMetadata::webControlXML() const {
    return element(
        "ndi_capabilities",
        {{"web_control", webControlUrl.isEmpty() ? QString("") : webControlUrl.toString(QUrl::FullyEncoded)}});
}

bool NDIMetadata::containsMetadata(const QByteArray& text) {
    return std::ranges::any_of(std::array{"ndi_format", "ndi_product", "ndi_tally_echo", "ndi_version"},
                               [&](const char* word) { return text.contains(word); });
}

void NDIMetadata::updateWithDictionary(const QVariantMap& elements) {
    for (const auto& [name, value] : elements.asKeyValueRange()) {
        const QVariantMap all = mapValue(value).value_or(QVariantMap());
        if (all.isEmpty()) continue;
        Attributes attributes;
        for (const auto& [key, each] : all.asKeyValueRange())
            if (const auto text = stringValue(each); text && !text->isEmpty() && text != absent)
                attributes.insert(key, *text);

        if (name == u"video_format") {
            parseMetadataVideoFormat(attributes);
        } else if (name == u"audio_format") {
            parseMetadataAudioFormat(attributes);
        } else if (name == u"ndi_product") {
            parseMetadataProduct(attributes);
        } else if (name == u"ndi_tally_echo") {
            parseMetadataTallyEcho(attributes);
        }
    }
}

void NDIMetadata::parseMetadataVideoFormat(const Attributes& attributes) {
    readCount(attributes["xres"], width);
    readCount(attributes["yres"], height);
    readFlag(attributes["progressive"], progressive);
    frameRate = double(leadingInteger(attributes.value("frame_rate_n", "1")));
    if (const qint64 denominator = leadingInteger(attributes["frame_rate_d"])) frameRate /= double(denominator);
}

void NDIMetadata::parseMetadataAudioFormat(const Attributes& attributes) {
    readCount(attributes["no_channels"], channels);
    if (attributes.contains("sample_rate")) sampleRate = leadingDecimal(attributes["sample_rate"]);
}

void NDIMetadata::parseMetadataProduct(const Attributes& attributes) {
    for (const auto& [key, member] : productAttributes) this->*member = attributes.value(key, this->*member);
}

void NDIMetadata::parseMetadataTallyEcho(const Attributes& attributes) {
    readFlag(attributes["on_program"], onProgram);
    readFlag(attributes["on_preview"], onPreview);
}

QVariantMap NDIMetadata::displayRepresentation() const {
    const auto shown = [](const QString& text) { return text.isNull() ? QStringLiteral("<not available>") : text; };
    QString video, audio;
    if (width && height && frameRate != 0)
        video = QString::asprintf("%llu x %llu %s %g FPS", width, height, progressive ? "progressive" : "interleaved",
                                  frameRate);
    if (channels && sampleRate != 0)
        audio = QString::asprintf("32 Bit %llu Channels %g kHz", channels, sampleRate / 1000);
    return {{"Manufacturer", shown(manufacturer)},
            {"Product", shown(productLongName)},
            {"Product (Short)", shown(productShortName)},
            {"Product Version", shown(productVersion)},
            {"Session Name", shown(sessionName)},
            {"Serial Number", shown(serialNumber)},
            {"Video Format", shown(video)},
            {"Audio Format", shown(audio)},
            {"NDI® Version", shown(ndiVersion)}};
}

} // namespace vela
