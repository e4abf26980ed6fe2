#include "app/window/templates/HYShowSettingsDocumentSegment.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/errors/HYRequirementError.h"
#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/shell/packages/NMRemoteResourcesPackage.h"
#include "app/core/show/HYShowSettings.h"
#include "app/window/templates/HYDocumentTemplateManager.h"
#include "app/window/templates/TemplateFiles.h"
#include "libs/accounts/NMAccountManager.h"
#include "platform/data/FileLooks.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/MainThread.h"

namespace vela {

namespace {

using Segment = HYShowSettingsDocumentSegment;

Error readFailure(const QString& reason) {
    HYDiagnostics::shared().reportErrorWithMessage(
        "Document segment data parsing failed due a dictionary read failure. " + reason + '.');
    return Error::describing("HYDocumentSegmentError", 0,
                             "Partial document creation failed. Could not create dictionary.");
}

// A list that is about to be shown doesn't wait for a template whose disk sleeps. The next lists have it: one comes for
// each that was late, and if they asked a slow disk again, also for what is being read, they would go on and on.
Result<QVariantMap> documentAt(const QString& path) {
    if (!isMainThread()) return readDictionaryFile(path);
    struct Late {
        Result<QVariantMap> document; // an error until it is there
        double since;
    };
    static std::map<QString, Late> late;
    constexpr double freshness = 10; // seconds
    std::erase_if(late, [](const auto& entry) { return hostSeconds() - entry.second.since > freshness; });
    if (const auto known = late.find(path); known != late.end()) return known->second.document;
    const auto read = [path] { return readDictionaryFile(path); };
    const auto document = lookAtFile(path, briefPatience, read, [path](const Result<QVariantMap>& came) {
        late.insert_or_assign(path, Late{came, hostSeconds()});
        NotificationCenter::shared().post(HYTemplateRepositoryTemplatesChangedNotification);
    });
    if (document) return *document;
    return late.insert_or_assign(path, Late{posixError(ETIMEDOUT, path), hostSeconds()}).first->second.document;
}

} // namespace

std::optional<HYDocumentTemplateCategorie> templateCategory(qint64 number) {
    if (number < 0 || number > qint64(HYDocumentTemplateCategorie::content)) return std::nullopt;
    return HYDocumentTemplateCategorie(number);
}

HYShowSettingsDocumentSegment::HYShowSettingsDocumentSegment(const QUrl& url)
    : fileURL(url), showSettings(make<HYShowSettings>()) {}

QString HYShowSettingsDocumentSegment::title() const {
    return package ? package->title() : templateName(fileURL);
}

Result<Ref<Segment>> HYShowSettingsDocumentSegment::withURL(const QUrl& url) {
    if (const auto package = remotePackageOfTemplate(url)) return withPackage(package);
    const auto segment = make<Segment>(url);
    const auto read = segment->read();
    if (read) return segment;
    HYDiagnostics::shared().reportErrorWithMessage("Document segment reading failed with error - " +
                                                   read.error().localizedDescription() + '.');
    return read.error();
}

Ref<Segment> HYShowSettingsDocumentSegment::withPackage(const Ref<NMRemoteResourcesPackage>& package) {
    const auto segment = make<Segment>(QUrl::fromLocalFile(package->localPath()));
    segment->package = package;
    segment->documentDescription = package->descriptions.value("en");
    segment->helpUrl = package->helpURLs.value("en");
    return segment;
}

Result<void> HYShowSettingsDocumentSegment::read() {
    const auto document = documentAt(fileURL.toLocalFile() + "/Document.plist");
    if (!document) return readFailure("Could not create dictionary from " + fileURL.toString());
    readMetadata(mapValue(document->value("templateMetadata")).value_or(QVariantMap()));

    const auto state = mapValue(document->value("documentState"));
    if (!state) return readFailure("Failed to parse document state for show settings data");
    auto settings = mapValue(state->value("showController").toMap().value("showSettings"));
    if (!settings) settings = mapValue(state->value("showSettings"));
    if (!settings) return readFailure("Failed to parse document show controller/show settings for show settings data");
    showSettings->fillWithDictionaryRepresentation(*settings);
    return {};
}

void HYShowSettingsDocumentSegment::readMetadata(const QVariantMap& metadata) {
    documentDescription = stringValue(metadata["description"]).value_or(QString());
    if (const auto address = stringValue(metadata["helpURL"]))
        helpUrl = HYHelpManager::processOnlineHelpURLString(*address);
    if (const auto account = stringValue(metadata["requirement"]))
        requirement = HYRequirementError::errorForRequirement(*account, [](const QString& provider) {
            return NMAccountManager::shared().accountExistsForProviderName(provider);
        });
    preferredAspectRatio = boolValue(metadata["preferredAspectRatio"]).value_or(false);
    browserCategory = templateCategory(integerValue(metadata["browserCategory"]).value_or(-1));
    browserSortorder = integerValue(metadata["browserSortorder"]).value_or(0);
}

} // namespace vela
