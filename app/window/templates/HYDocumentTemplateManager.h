#pragma once

#include "platform/object/Result.h"

#include <QList>
#include <QUrl>
#include <functional>
#include <memory>
#include <vector>

namespace vela {

class FolderWatcher;

// Knows the folders of the templates for shows, watches them, and takes new templates in. From any thread.
class HYDocumentTemplateManager {
public:
    static inline const QString TemplatesGroupIdentifier = QStringLiteral("com.nemba.HYTemplates");
    static HYDocumentTemplateManager& shared();

    // From all of the user's folders and those within, by name. A link is a template, too: who renames it or throws it
    // away means the link, not the show that it leads to.
    QList<QUrl> readInUserTemplates() const;
    // All that lies in the application's folder of templates. They name no format, and cameras only by their number. To
    // change one, open a copy, save that as a template and take over what differs.
    QList<QUrl> readInBundledTemplates() const;
    // The folder into which new templates go. It exists when it is answered; empty when it can't be made.
    static QUrl userTemplateURL();

    // What becomes of a template whose name is taken: "News 2", or an error.
    enum class NameTaken { Number, Refuse };
    using Completion = std::function<void(const Result<QUrl>& copy)>;
    // Copies in the background and answers on the main queue. What can't be read as a template is refused.
    static void importTemplate(const QUrl& url, NameTaken nameTaken, Completion completion);
    // Numbers, and tells the user what came of it.
    static void importTemplateWithAlertConformation(const QUrl& sourceUrl);

private:
    HYDocumentTemplateManager();
    ~HYDocumentTemplateManager();

    QStringList userTemplatePaths_;
    std::vector<std::unique_ptr<FolderWatcher>> directoryObservers_;
};

// Posted on any thread, without a sender.
inline const QString HYTemplateRepositoryTemplatesChangedNotification =
    QStringLiteral("HYTemplateRepositoryTemplatesChangedNotification");

} // namespace vela
