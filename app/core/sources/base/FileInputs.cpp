#include "app/core/sources/base/FileInputs.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/templates/SavingDependencies.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"

namespace vela {

static const QString filesKey = QStringLiteral("inputValuesOfFileReferences");

void storeFileInputs(const HYProtocolRenderer& renderer, QVariantMap& record) {
    QVariantMap identifiers;
    for (const QString& key : renderer.ports().fileReferenceInputKeys)
        if (const auto file = renderer.fileReferenceForInputKey(key)) identifiers.insert(key, file->identifier());
    if (!identifiers.isEmpty()) record.insert(filesKey, identifiers);
}

void restoreFileInputs(HYProtocolRenderer& renderer, const QVariantMap& record, const HYSource& owner) {
    const auto show = owner.show();
    if (!show || !show->fileRepository) return;
    const QVariantMap identifiers = record.value(filesKey).toMap();
    for (const QString& key : renderer.ports().fileReferenceInputKeys)
        if (const auto file = show->fileRepository->fileReferenceForIdentifier(identifiers.value(key).toString()))
            renderer.setFileReference(file, key);
}

void addFileInputsToSavingDependencies(const HYProtocolRenderer& renderer, QVariantMap& dependencies) {
    for (const auto& file : renderer.allFileReferences())
        addSavingDependency(dependencies, QStringLiteral("fileReferences"), file->identifier());
}

} // namespace vela
