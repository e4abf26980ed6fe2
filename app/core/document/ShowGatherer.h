#pragma once

#include "app/core/document/ShowPackage.h"
#include "app/core/document/ShowContents.h"

namespace vela {

class Show;

// Gathers all that a save writes of a show: on the main thread, without a look at any disk, while the show runs on.
class ShowGatherer {
public:
    // For a package at that place, where there need be nothing yet.
    ShowGatherer(Show& show, const StoredShow& stored, ShowPackage package);

    ShowContents gatherShow(int uniqueIdentifier);
    // Without built-in compositions, the choice of devices and the state of the windows.
    ShowContents gatherTemplate(const QString& description);

private:
    void gather(bool isTemplate);
    QVariantMap dictionaryRepresentationOfDocumentState() const;
    QVariantMap dictionaryRepresentationOfVolatileState() const;
    ShowContents finish(bool isTemplate);

    Show& show_;
    const ShowPackage package_;
    ShowContents contents_;
    QVariantMap& document_ = contents_.propertyList;
};

} // namespace vela
