#pragma once

#include <QUrl>
#include <QVariantMap>

namespace vela {

// What an endpoint says about itself, or has heard from its peer. A value; a text that is absent is null.
struct NDIMetadata {
    QString ndiVersion; // of a peer: ours is the runtime's
    QString manufacturer, productLongName, productShortName, productVersion, sessionName, serialNumber;
    quint64 width = 0, height = 0;
    double frameRate = 0; // frames a second
    bool progressive = false;
    quint64 channels = 0;
    double sampleRate = 0;
    bool onPreview = false, onProgram = false;
    QUrl webControlUrl;

    QString formatMetadataXML() const;
    QString productMetadataXML() const;
    QString tallyEchoMetadataXML() const;
    QString webControlXML() const;

    // Whether the text has a word of this vocabulary, anywhere.
    static bool containsMetadata(const QByteArray& text);
    // Merges {element: {attribute: text}}. What is unknown or empty changes nothing.
    void updateWithDictionary(const QVariantMap& elements);

    // Nine texts by their labels.
    QVariantMap displayRepresentation() const;

private:
    using Attributes = QMap<QString, QString>;
    void parseMetadataVideoFormat(const Attributes& attributes);
    void parseMetadataAudioFormat(const Attributes& attributes);
    void parseMetadataProduct(const Attributes& attributes);
    void parseMetadataTallyEcho(const Attributes& attributes);
};

} // namespace vela
