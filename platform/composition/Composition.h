#pragma once

#include <QStringList>
#include <QVariantMap>
#include <memory>

namespace vela {

struct PatchDescription;

// A graph of patches as it was read from a file. Immutable and safe from any thread; renderers share it. What the file
// has wrong (unknown patches, missing ports, circles) is left out and logged once.
class Composition {
public:
    // Null, with a line in the log, when the data is no property list or has no "rootPatch".
    static std::shared_ptr<const Composition> fromData(const QByteArray& data);
    static std::shared_ptr<const Composition> fromFile(const QString& path);
    static std::shared_ptr<const Composition> fromDictionary(const QVariantMap& root);

    // The published ports, in the order of the file.
    const QStringList& inputKeys() const { return inputKeys_; }
    const QStringList& outputKeys() const { return outputKeys_; }
    // The file's root values but the patches, and for each port a dictionary with the keys of Port.h.
    const QVariantMap& attributes() const { return attributes_; }

    const std::shared_ptr<const PatchDescription>& rootPatch() const { return rootPatch_; }

private:
    Composition() = default;
    QStringList inputKeys_, outputKeys_;
    QVariantMap attributes_;
    std::shared_ptr<const PatchDescription> rootPatch_;
};
using CompositionRef = std::shared_ptr<const Composition>;

// Ports and protocols with a fixed meaning.
inline const QString CompositionInputImageKey = QStringLiteral("inputImage");
inline const QString CompositionInputXKey = QStringLiteral("inputX");
inline const QString CompositionInputYKey = QStringLiteral("inputY");
inline const QString CompositionInputPreviewModeKey = QStringLiteral("inputPreviewMode");
inline const QString CompositionProtocolImageFilter = QStringLiteral("com.nemba.velacast.protocol.imagefilter");

} // namespace vela
