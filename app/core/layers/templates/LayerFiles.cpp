#include "app/core/layers/templates/LayerFiles.h"

#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/TemplateImports.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"

#include <QFileInfo>
#include <QTemporaryDir>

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

Result<QString> installLayerFile(const QString& path, const QString& folder,
                                 const HYCompositionRepository& repository) {
    TRY(const auto read, readDictionaryFile(path));
    const QFileInfo file(path);
    if (!isPlainFileName(file.fileName())) return posixError(EINVAL, path);
    // With another extension it would not be found at the next launch.
    const QString extension = file.suffix().toLower() == u"qtz" ? ".qtz" : ".hylayer";
    const QTemporaryDir workplace;
    const QString whole = workplace.filePath(file.completeBaseName() + extension);
    TRY(writePropertyListFile(whole, completed(withoutReservedIdentifier(read, repository), file)));
    return installTemplateFile(whole, folder, repository);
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
