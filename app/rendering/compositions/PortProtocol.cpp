#include "rendering/compositions/PortProtocol.h"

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

bool isSecretInputKey(const QString& inputKey) {
    return inputKey.endsWith(HYProtocolSuffixTypePassword) || inputKey.startsWith(QLatin1String("hyIn_Account")) ||
           inputKey.endsWith(HYProtocolSuffixTypeAccount + HYProtocolSuffixData);
}

} // namespace vela
