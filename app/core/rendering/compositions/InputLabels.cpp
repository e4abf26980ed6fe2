#include "app/core/rendering/compositions/InputLabels.h"

#include "app/core/rendering/compositions/PortProtocol.h"
#include "platform/composition/Port.h"
#include "platform/data/Values.h"

namespace vela {

static QString fixedLabel(const QString& key) {
    const QString& sources = HYProtocolInputVideoSourcePrefix;
    if (key.size() == sources.size() + 6 && key.startsWith(sources) && key.endsWith(QLatin1String("Image"))) {
        const QChar letter = key[sources.size()];
        if (letter >= u'A' && letter <= u'P') return QStringLiteral("Source ") + letter;
    }
    for (const QString& prefix : {HYCompositionParameterPrefixTransition, HYCompositionParameterPrefixInTransition,
                                  HYCompositionParameterPrefixOutTransition})
        for (const char* member : {"Type", "Duration", "Direction"})
            if (key == prefix + QLatin1String(member)) return QLatin1String(member);
    return {};
}

QString cleanedUpLabelStringForInputKey(const QString& key, const QVariantMap& attributes) {
    if (const QString label = fixedLabel(key); !label.isEmpty()) return label;
    const QVariantMap port = attributes.value(key).toMap();
    QString label = stringValue(port.value(PortAttributeNameKey)).value_or(key);

    for (const QString& prefix : {HYCompositionParameterPrefixGroup, HYCompositionParameterPrefixInTransition,
                                  HYCompositionParameterPrefixOutTransition, HYCompositionParameterPrefixTransition,
                                  HYProtocolInputVideoSourcePrefix, QStringLiteral("_protocolInput_")})
        if (label.startsWith(prefix)) {
            label.remove(0, prefix.size());
            break;
        }
    if (const qsizetype group = label.indexOf(QLatin1String("__")); group >= 0) label.remove(0, group + 2);
    for (const QString& suffix :
         {HYProtocolSuffixTypeMultiline, HYProtocolSuffixTypeNembaX, HYProtocolSuffixTypeNembaY,
          HYProtocolSuffixTypeFontColor, HYProtocolSuffixTypeFontName, HYProtocolSuffixTypeFontSize,
          HYProtocolSuffixTypeOldFontSize, HYProtocolSuffixTypeDuration, HYProtocolSuffixTypePath,
          HYProtocolSuffixTypeSignal, HYProtocolSuffixTypeFilePath, HYProtocolSuffixTypeDirectoryPath,
          HYProtocolSuffixTypePassword, HYProtocolSuffixTypeAudio, HYProtocolSuffixTypeAccount})
        if (label.endsWith(suffix)) {
            label.chop(suffix.size());
            break;
        }
    return label.replace(u'_', u' ');
}

QString labelStringForInputKey(const QString& key, const QVariantMap& attributes) {
    const auto label = stringValue(attributes.value(HYCompositionParameterPrefixInputLabelProperty + key));
    return label ? *label : cleanedUpLabelStringForInputKey(key, attributes);
}

QString groupNameFromInputKey(const QString& inputKey) {
    if (inputKey.startsWith(HYCompositionParameterPrefixGroup)) return extractParameterGroupFromInputKey(inputKey);
    if (inputKey.startsWith(HYCompositionParameterPrefixTransition)) return QStringLiteral("Transition");
    if (inputKey.startsWith(HYCompositionParameterPrefixInTransition)) return QStringLiteral("In Transition");
    if (inputKey.startsWith(HYCompositionParameterPrefixOutTransition)) return QStringLiteral("Out Transition");
    if (inputKey.startsWith(HYCompositionParameterPrefixVideoSources) || inputKey.endsWith(HYProtocolSuffixTypeAudio))
        return QStringLiteral("Content");
    return QStringLiteral("Parameters");
}

} // namespace vela
