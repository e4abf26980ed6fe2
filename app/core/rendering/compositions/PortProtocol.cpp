#include "app/core/rendering/compositions/PortProtocol.h"

namespace vela {

QString sourceInformationKey(const QString& inputKey, const QString& suffix) {
    const bool isImageForm =
        inputKey.startsWith(HYProtocolInputVideoSourcePrefix) && inputKey.endsWith(QLatin1String("Image"));
    return (isImageForm ? inputKey.chopped(5) : inputKey) + suffix;
}

QString extractParameterGroupFromInputKey(const QString& inputKey) {
    const QString& prefix = HYCompositionParameterPrefixGroup;
    if (!inputKey.startsWith(prefix)) return {};
    const qsizetype end = inputKey.indexOf(QLatin1String("__"), prefix.size());
    if (end < 0) return prefix;
    return inputKey.mid(prefix.size(), end - prefix.size()).replace(u'_', u' ');
}

QString apiTypeForInputKey(const QString& inputKey) {
    static const std::pair<QString, QString> types[] = {
        {HYProtocolSuffixTypeFontColor, QStringLiteral("fontColor")},
        {HYProtocolSuffixTypeFontName, QStringLiteral("fontName")},
        {HYProtocolSuffixTypeOldFontSize, QStringLiteral("fontSize")},
        {HYProtocolSuffixTypeFontSize, QStringLiteral("fontSizeVelaCast")},
        {HYProtocolSuffixTypeNembaX, QStringLiteral("xCoordinateVelaCast")},
        {HYProtocolSuffixTypeNembaY, QStringLiteral("yCoordinateVelaCast")},
        {HYProtocolSuffixTypeDuration, QStringLiteral("duration")},
        {HYProtocolSuffixTypeTransitionDuration, QStringLiteral("transitionDuration")},
        {HYProtocolSuffixTypePath, QStringLiteral("path")},
        {HYProtocolSuffixTypeSignal, QStringLiteral("signal")},
        {HYProtocolSuffixTypeMultiline, QStringLiteral("multiline")},
        {HYProtocolSuffixTypeFilePath, QStringLiteral("filePath")},
        {HYProtocolSuffixTypeDirectoryPath, QStringLiteral("directoryPath")},
        {HYProtocolSuffixTypePassword, QStringLiteral("password")},
        {HYProtocolSuffixTypeAudio, QStringLiteral("audio")},
        {HYProtocolSuffixTypeAccount, QStringLiteral("account")}};
    for (const auto& [suffix, type] : types)
        if (inputKey.endsWith(suffix)) return type;
    return {};
}

bool isSecretInputKey(const QString& inputKey) {
    return inputKey.endsWith(HYProtocolSuffixTypePassword) || inputKey.startsWith(QLatin1String("hyIn_Account")) ||
           inputKey.endsWith(HYProtocolSuffixTypeAccount + HYProtocolSuffixData);
}

} // namespace vela
