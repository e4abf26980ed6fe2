#pragma once

#include "platform/object/Object.h"
#include "platform/object/Result.h"

#include <QUrl>

namespace vela {

class HYShowSettings;
class NMRemoteResourcesPackage;

// The sections of the list of templates. Templates store the number.
enum class HYDocumentTemplateCategorie {
    userDefined,
    quickstart,
    layerdesigns,
    tutorials,
    genres,
    inspriation,
    content
};
// None for a number that is no category.
std::optional<HYDocumentTemplateCategorie> templateCategory(qint64 number);

// What the new-show window needs to know of a template. Only its "Document.plist" is read, and nothing of a show is
// made. Immutable once it is read.
class HYShowSettingsDocumentSegment : public Object {
public:
    // Reads a show or template, also at the address of a downloadable package.
    static Result<Ref<HYShowSettingsDocumentSegment>> withURL(const QUrl& url);
    static Ref<HYShowSettingsDocumentSegment> withPackage(const Ref<NMRemoteResourcesPackage>& package);
    explicit HYShowSettingsDocumentSegment(const QUrl& url);

    QString title() const; // as lists show it
    const QUrl fileURL;
    const Ref<HYShowSettings> showSettings;
    Ref<NMRemoteResourcesPackage> package; // null unless it is downloadable
    QString documentDescription, helpUrl;
    std::optional<Error> requirement; // an account that the user lacks
    // Whether the show is made for its proportions: the nearest size is offered, not the one chosen last.
    bool preferredAspectRatio = false;
    std::optional<HYDocumentTemplateCategorie> browserCategory;
    qint64 browserSortorder = 0;

private:
    Result<void> read();
    void readMetadata(const QVariantMap& metadata);
};

} // namespace vela
