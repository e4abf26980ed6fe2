#pragma once

#include "platform/object/Object.h"
#include "platform/object/Result.h"

#include <QUrl>

// What the name of a template's file says. From any thread.

namespace vela {

class NMRemoteResourcesPackage;

inline const QString TemplateExtension = QStringLiteral("hytemplate");

// The file's name without its extension, as the user sees it.
QString templateName(const QUrl& url);
// The package for which ".../remote.template.<category>.<identifier>" stands. Null for any other file.
Ref<NMRemoteResourcesPackage> remotePackageOfTemplate(const QUrl& url);

// Why a template can't be called so; no error when it can.
Error checkTemplateName(const QString& name);
// Changes what `templateName` answers; folder and extension stay. Never over another file.
Result<void> renameTemplate(const QUrl& url, const QString& name);

} // namespace vela
