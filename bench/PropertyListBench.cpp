// A binary property list of 10 MB, as a large show has: reading and writing against a plain walk that builds the same
// values anew.
#include "Ratios.h"
#include "platform/data/PropertyList.h"

#include <QVariantMap>

using namespace vela;

namespace {

QVariant makeShow() {
    QVariantList layers;
    for (int layer = 0; layer < 30'000; ++layer) {
        QVariantMap inputs;
        for (int input = 0; input < 8; ++input) {
            const QString key = QStringLiteral("hyIn_Value_%1_TypeNembaX").arg(input);
            inputs.insert(key, input % 2 ? QVariant(layer * 0.001 + input)
                                         : QVariant(QStringLiteral("Text %1 of %2").arg(input).arg(layer)));
        }
        layers.append(QVariantMap{{"identifier", QStringLiteral("8C5A1B0E-%1").arg(layer, 12, 16, QChar('0'))},
                                  {"name", QStringLiteral("Lower third %1").arg(layer)},
                                  {"inputs", inputs},
                                  {"isLive", layer % 7 == 0},
                                  {"position", layer},
                                  {"icon", QByteArray(40, char(layer))}});
    }
    return QVariantMap{{"layers", layers}};
}

// Texts and data get memory of their own, keys are shared.
QVariant rebuilt(const QVariant& value) {
    switch (value.typeId()) {
    case QMetaType::QVariantMap: {
        QVariantMap result;
        const auto& map = *static_cast<const QVariantMap*>(value.constData());
        for (auto entry = map.begin(); entry != map.end(); ++entry)
            result.insert(result.cend(), entry.key(), rebuilt(entry.value()));
        return result;
    }
    case QMetaType::QVariantList: {
        const auto& list = *static_cast<const QVariantList*>(value.constData());
        QVariantList result;
        result.reserve(list.size());
        for (const QVariant& entry : list) result.append(rebuilt(entry));
        return result;
    }
    case QMetaType::QString: {
        const auto& text = *static_cast<const QString*>(value.constData());
        return QString(text.constData(), text.size());
    }
    case QMetaType::QByteArray: {
        const auto& data = *static_cast<const QByteArray*>(value.constData());
        return QByteArray(data.constData(), data.size());
    }
    default:
        return value;
    }
}

} // namespace

int main() {
    const QVariant show = makeShow();
    const QByteArray binary = *writePropertyList(show), xml = *writePropertyList(show, PropertyListFormat::Xml);
    std::printf("%.1f MB binary, %.1f MB XML\n", double(binary.size()) / 1e6, double(xml.size()) / 1e6);

    Ratios ratios;
    const int walk = ratios.add("walk", [&] { rebuilt(show); });
    const int reading = ratios.add("read binary", [&] { (void)readPropertyList(binary); });
    const int writing = ratios.add("write binary", [&] { (void)writePropertyList(show); });
    ratios.add("read XML", [&] { (void)readPropertyList(xml); });
    ratios.add("write XML", [&] { (void)writePropertyList(show, PropertyListFormat::Xml); });
    ratios.run(15);
    const bool isReadingFast = ratios.atMost(reading, walk, 5), isWritingFast = ratios.atMost(writing, walk, 5);
    return isReadingFast && isWritingFast ? 0 : 1;
}
