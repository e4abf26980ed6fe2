#include "InputDeclaration.h"

#include "SourceError.h"

#include <QRegularExpression>

namespace vela {

// The types of inputs that the system feeds or recognises by name.
static QString typeByProtocol(const QString& key) {
    static const std::pair<QRegularExpression, QString> rules[] = {
        {QRegularExpression("_TypeAudio$|^hyIn_VideoSource[A-P](Image)?$|^hyIn_CompositedLayersImage$|^inputImage$"),
         "image"},
        {QRegularExpression(
             "_TypeSignal$|^hyIn_(OnAir|LayerIsLive|Obscured|ShowIsRunning|Switch|Reset|PreviewMode|Keyboard.*)$"
             "|^inputPreviewMode$"),
         "boolean"},
        {QRegularExpression("_Type(FontColor)$|^hyIn_UISnapColor$"), "color"},
        {QRegularExpression(
             "_Type(FontSize|FontNembaSize|NembaX|NembaY|Duration)$|TransitionDuration$|^hyIn_AppVersion$"
             "|^hyIn_(Frame(Duration|Count)|ShowDuration|ShowTimer)$|^input[XY]$"
             "|^hyIn_VideoSource[A-P](RemainingTime|Type|Audio\\w+|TallyState)$"),
         "number"},
        {QRegularExpression("_Type(FontName|Path|Multiline|FilePath|DirectoryPath|Password|Account)$|^hyIn_OSVersion$"
                            "|^hyIn_\\w*Identifier$|^hyIn_VideoSource[A-P]Name$"),
         "string"},
        {QRegularExpression("^hyIn_(Events|LiveComment|LatestComments|LeavingPictures)$|^hyIn_VideoSource[A-P]Data$"
                            "|_TypeAccountData$"),
         "structure"},
    };
    for (const auto& [names, type] : rules)
        if (names.match(key).hasMatch()) return type;
    return {};
}

static QString typeByValue(const AuthoredJson& value) {
    static const QRegularExpression color(QStringLiteral("^#([0-9a-fA-F]{6}|[0-9a-fA-F]{8})$"));
    switch (value.kind) {
    case AuthoredJson::Boolean:
        return QStringLiteral("boolean");
    case AuthoredJson::Number:
        return QStringLiteral("number");
    case AuthoredJson::Text:
        return color.match(value.scalar.toString()).hasMatch() ? QStringLiteral("color") : QStringLiteral("string");
    case AuthoredJson::List:
    case AuthoredJson::Object:
        return QStringLiteral("structure");
    case AuthoredJson::Null:
        break;
    }
    return {};
}

InputDeclaration InputDeclaration::read(const QString& key, const AuthoredJson& json) {
    static const QStringList portKeys{"name", "minimum", "maximum", "menu"};
    static const std::pair<QString, QString> attributeKeys[] = {
        {"label", "hy_InputLabel_"},          {"unit", "hy_UnitLabel_"},          {"step", "hy_StepSize_"},
        {"button", "hy_ButtonTitle_"},        {"accepts", "hy_AcceptedSources_"}, {"accounts", "hy_Accounts_"},
        {"activates", "hy_SourceActivation_"}};
    InputDeclaration result;
    const bool isFull = json.kind == AuthoredJson::Object;
    const AuthoredJson* value = isFull ? json.member(QStringLiteral("value")) : &json;
    result.type = isFull ? json.text(QStringLiteral("type")) : QString();
    if (result.type.isEmpty() && json.member(QStringLiteral("menu"))) result.type = QStringLiteral("index");
    if (result.type.isEmpty()) result.type = typeByProtocol(key);
    if (result.type.isEmpty() && value) result.type = typeByValue(*value);
    if (result.type.isEmpty()) throw SourceError{json.line, QStringLiteral("the input %1 needs a type").arg(key)};

    if (value) result.value = value->value();
    result.port.insert(QStringLiteral("type"), result.type);
    for (const auto& [name, entry] : json.members) {
        if (name == u"type" || name == u"value") continue;
        if (portKeys.contains(name)) {
            result.port.insert(name, entry.value());
            continue;
        }
        const auto attribute = std::find_if(std::begin(attributeKeys), std::end(attributeKeys),
                                            [&](const auto& known) { return known.first == name; });
        if (attribute == std::end(attributeKeys))
            throw SourceError{entry.line, QStringLiteral("an input has no \"%1\"").arg(name)};
        result.attributes.insert(attribute->second + key, entry.value());
    }
    return result;
}

} // namespace vela
