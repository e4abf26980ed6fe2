#include "app/core/document/FormatCheck.h"

#include "app/base/shell/errors/HYError.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/ShowPackage.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"
#include "platform/ui/Actions.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"

#include <QApplication>

namespace vela {

namespace {

using Completion = std::function<void(const Result<OpenableDocument>&)>;

enum ErrorCode { MajorVersionNewer = 1, MinorVersionNewer = 2, Unreadable = 3 };

QString text(const QString& key, const QString& english) {
    return Bundle::main().localizedString(key, english, "Errors");
}

// The user may open it all the same only when the minor version is newer.
void askAboutNewerVersion(ErrorCode code, const ShowPackage& package, const QString& savedWith, Completion then) {
    const bool canOpen = code == MinorVersionNewer;
    const QString key = canOpen ? "DocumentMinorVersionNewer" : "DocumentMajorVersionNewer";
    const QString description =
        text(key + "Description", "The document \"%1\" was saved with a newer version of velaCast (%2).");
    const QString suggestion =
        text(key + "RecoverySuggestion", canOpen ? "It can be opened, but some of it may not work with this version."
                                                 : "Update velaCast to open it.");
    QStringList options{text(key + "RecoveryOptionCancel", "Cancel")};
    const QString update = text(key + "RecoveryOptionUpdate", "Check for Updates…");
    if (hasMakersServers()) options.append(update);
    if (canOpen) options.prepend(text(key + "RecoveryOptionContinue", "Open Anyway"));
    const Error error(HYErrorDomain, code,
                      {{ErrorDescriptionKey, description.arg(package.name(), savedWith)},
                       {ErrorRecoverySuggestionKey, suggestion},
                       {ErrorRecoveryOptionsKey, options},
                       {ErrorFilePathKey, package.path()}});
    Alert::forError(error).beginSheet(windowOfOpener(), [=](int response, bool) {
        const int button = response - Alert::FirstButton;
        if (options.value(button) == update) Actions::send("checkForSoftwareUpdate:");
        then(OpenableDocument{canOpen && button == 0 ? QUrl::fromLocalFile(package.path()) : QUrl()});
    });
}

// The path is empty when the user does not want it.
void askWhereToConvert(const ShowPackage& package, const QString& savedWith, std::function<void(const QString&)> then) {
    Alert alert("Convert Legacy velaCast Document?",
                QStringLiteral("You are trying to open a document that was saved with velaCast %1. In order to use the "
                               "document with velaCast %2 the file needs to be converted and saved as a copy.")
                    .arg(savedWith, shortVersionString()),
                {"Convert And Save As Copy", "Cancel"});
    alert.beginSheet(windowOfOpener(), [name = package.name(), then](int response, bool) {
        if (response != Alert::FirstButton) return then({});
        SavePanel panel;
        panel.title = "Convert Legacy velaCast Document";
        panel.prompt = "Convert And Save";
        panel.nameFieldStringValue = name + " (Converted)";
        panel.allowedTypes = {ShowPackage::Extension};
        panel.begin(nullptr, then);
    });
}

Result<OpenableDocument> convert(const ShowPackage& package, const QString& path) {
    if (path.isEmpty()) return OpenableDocument();
    const QUrl url = QUrl::fromLocalFile(path);
    const auto failure = [package](const QString& reason) {
        return Error::describing(HYErrorDomain, Unreadable,
                                 QStringLiteral("The document \"%1\" could not be converted.").arg(package.name()),
                                 reason);
    };
    const QString advice = "Choose another name or place for the copy.";
    if (HYDocumentController::sharedDocumentController().documentForURL(url)) return failure(advice);
    const auto copy = [=]() -> Result<void> {
        const QString folder = pathWithoutLinks(QFileInfo(path).path()) + '/';
        if (isSameItem(path, package.path()) || folder.startsWith(pathWithoutLinks(package.path()) + '/'))
            return failure(advice);
        const auto converted = ShowPackage(path).replaceWith([&](const ShowPackage& fresh) -> Result<void> {
            TRY(copyItem(package.path(), fresh.path()));
            return fresh.markAsConverted();
        });
        if (!converted) return failure(converted.error().localizedDescription());
        return {};
    };
    return OpenableDocument{url, copy};
}

} // namespace

Result<QVariantMap> formatOfPackage(const QString& path) {
    const ShowPackage package(path);
    if (const auto format = readDictionaryFile(package.formatPath())) return *format;
    return Error::describing(HYErrorDomain, Unreadable,
                             QStringLiteral("The document \"%1\" could not be opened.").arg(package.name()),
                             QFileInfo::exists(package.path())
                                 ? "It is no velaCast document, or its file \"Format.plist\" is missing or damaged."
                                 : "It has been moved or deleted.");
}

void validateFormat(const QString& path, const Result<QVariantMap>& format, const Completion& then) {
    if (!format) return then(format.error());

    const ShowPackage package(path);
    const QString savedWith = stringValue(format->value("HYApplicationVersion")).value_or("?");
    const double version = leadingDecimal(format->value("HYDocumentFormatVersion").toString());
    const double major = std::floor(ShowPackage::CurrentFormatVersion);
    if (version < major)
        return askWhereToConvert(package, savedWith,
                                 [package, then](const QString& path) { then(convert(package, path)); });
    if (version <= ShowPackage::CurrentFormatVersion)
        return then(OpenableDocument{QUrl::fromLocalFile(package.path())});
    askAboutNewerVersion(version < major + 1 ? MinorVersionNewer : MajorVersionNewer, package, savedWith, then);
}

QWidget* windowOfOpener() {
    QWidget* offering = HYDocumentController::sharedDocumentController().progressWindow;
    if (!offering || !offering->isVisible()) return nullptr;
    const QWidget* active = QApplication::activeWindow();
    const bool isElsewhere = active && active->isVisible() && active != offering && active->parentWidget() != offering;
    return isElsewhere ? nullptr : offering;
}

} // namespace vela
