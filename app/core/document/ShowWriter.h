#pragma once

#include "app/core/document/ShowPackage.h"
#include "app/core/document/StoredShow.h"

namespace vela {

class Show;

// Writes a show into a new package, with the compositions and files that it uses. On the main thread; the show runs on.
class ShowWriter {
public:
    // The package must not be there yet. What was written before a failure is left in it.
    ShowWriter(Show& show, const StoredShow& stored, ShowPackage package);

    // A show without a title gets the package's name.
    Result<void> writeShow(int uniqueIdentifier);
    // Without built-in compositions, the choice of devices and the state of the windows.
    Result<void> writeTemplate(const QString& description);

private:
    Result<void> writeContent(bool isTemplate);
    Result<void> writeCompositions(const ShowPackage::Compositions& kind, const QVariantMap& dependencies);
    QVariantMap dictionaryRepresentationOfDocumentState() const;
    QVariantMap dictionaryRepresentationOfVolatileState() const;
    Result<void> writeDocument(bool isTemplate);

    Show& show_;
    const StoredShow& stored_;
    const ShowPackage package_;
    QVariantMap document_;
};

} // namespace vela
