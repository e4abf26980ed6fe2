#include "app/core/layers/templates/LayerFiles.h"

#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/TemplateImports.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"

#include <QDir>
#include <QFileInfo>

namespace vela {

static QVariantMap completed(QVariantMap layer, const QFileInfo& file) {
    const auto fill = [&](const QString& key, const QVariant& value) {
        if (!layer.contains(key)) layer.insert(key, value);
    };
    fill("name", file.completeBaseName());
    fill("category", "User");
    if (const auto text = stringValue(layer.value("description")); text && !text->startsWith(u'<'))
        fill(HYProtocolPropertyTagline, *text);
    fill(HYProtocolPropertyLayerIdentifier, file.fileName());
    fill(HYProtocolPropertyLayerVersion, 1.0);
    layer["protocols"] = listValue(layer.value("protocols")).value_or(QVariantList()) << HYProtocolLayer;
    if (!isNumber(layer.value(HYProtocolVersion))) layer[HYProtocolVersion] = 1;
    return layer;
}

// Shows need each major version for itself.
static bool isSameLayer(const QVariantMap& one, const QVariantMap& other) {
    const auto major = [](const QVariantMap& layer) {
        return integerValue(layer.value(HYProtocolPropertyLayerVersion));
    };
    return one.value(HYProtocolPropertyLayerIdentifier) == other.value(HYProtocolPropertyLayerIdentifier) &&
           major(one) == major(other);
}

Result<QString> installLayerFile(const QString& path, const QString& folder,
                                 const HYCompositionRepository& repository) {
    TRY(const auto read, readDictionaryFile(path));
    const QFileInfo file(path);
    if (!isPlainFileName(file.fileName())) return posixError(EINVAL, path);
    const QVariantMap layer = completed(withoutReservedIdentifier(read, repository), file);

    // With another extension it would not be found at the next launch.
    const QString extension = file.suffix().toLower() == u"qtz" ? ".qtz" : ".hylayer";
    const auto place = [&](const QString& name) -> QString { return folder + '/' + name + extension; };
    QString destination = earlierImport(path, folder, repository);
    if (destination.isEmpty())
        destination = place(uniqueStringByIncrementing(file.completeBaseName(), [&](const QString& name) {
            return QFileInfo::exists(place(name)) && !isSameItem(place(name), path) &&
                   !isSameLayer(readDictionaryFile(place(name)).valueOr({}), layer);
        }));
    QDir().mkpath(folder); // writing tells what is wrong
    TRY(writePropertyListFile(destination, layer));
    return destination;
}

Result<void> exportLayerFile(const QString& path, const QString& destination) {
    TRY(const auto read, readPropertyListFile(path));
    auto layer = mapValue(read.root);
    if (!layer) return posixError(EINVAL, path);
    QString identifier = layer->value(HYProtocolPropertyLayerIdentifier).toString();
    layer->insert(HYProtocolPropertyLayerIdentifier, QString(identifier.remove("com.nemba.") + '.' + UUIDString()));
    layer->insert(HYProtocolPropertyLayerVersion, 1.0);
    return writePropertyListFile(destination, *layer, read.format);
}

} // namespace vela
