#include "app/base/shell/diagnostics/HYDiagnosticsHelper.h"

#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/object/Object.h"
#include "platform/threads/Log.h"

#include <QLocale>
#include <QStringDecoder>

namespace vela {

namespace {

QVariant descriptionOf(const QVariant& value) {
    if (const auto date = dateValue(value))
        return date->toUTC().toString(QStringLiteral("yyyy-MM-dd HH:mm:ss")) + QStringLiteral(" +0000");
    if (const auto data = dataValue(value)) return QStringLiteral("%1 bytes of data").arg(data->size());
    if (const auto object = value.value<Ref<Object>>()) return object->description();
    const QString text = value.toString();
    return text.isNull() ? jsonNull() : QVariant(text);
}

QVariant jsonSafe(const QVariant& value) {
    if (const auto dictionary = mapValue(value)) return HYDiagnosticsHelper::jsonSafeDictionary(*dictionary);
    if (const auto list = listValue(value)) return HYDiagnosticsHelper::jsonSafeArray(*list);
    return stringValue(value) || isNumber(value) || isJsonNull(value) ? value : descriptionOf(value);
}

QString utf8Text(const QByteArray& data) {
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = decoder(data);
    return decoder.hasError() ? QString() : text;
}

} // namespace

QVariantMap HYDiagnosticsHelper::jsonSafeDictionary(const QVariantMap& dictionary) {
    QVariantMap result = dictionary;
    for (QVariant& value : result) value = jsonSafe(value);
    return result;
}

QVariantList HYDiagnosticsHelper::jsonSafeArray(const QVariantList& array) {
    QVariantList result = array;
    for (QVariant& value : result) value = jsonSafe(value);
    return result;
}

QString HYDiagnosticsHelper::getDescriptionForObjectValue(const QVariant& value) {
    if (const auto text = stringValue(value)) return *text;
    if (const auto data = dataValue(value)) return utf8Text(*data);
    if (const auto date = dateValue(value)) return QLocale().toString(date->toLocalTime().date(), QLocale::ShortFormat);
    if (!mapValue(value) && !listValue(value)) return {};
    const auto json = writeJson(jsonSafe(value), true);
    if (json) return QString::fromUtf8(*json);
    logMessage(QStringLiteral("ERROR: JSON representation could not be created because %1, "
                              "+[HYDiagnosticsHelper getDescriptionForObjectValue:forCustomKey:]:61")
                   .arg(json.error().localizedDescription()));
    return {};
}

} // namespace vela
