#pragma once

#include "platform/object/Result.h"
#include "platform/object/Value.h"
#include "platform/threads/Queue.h"

#include <QUrl>

// What the repositories of templates share for those that come from the user's files or the maker's packages.

namespace vela {

class HYCompositionRepository;
class HYCompositionTemplate;
class HYProtocolCompositionTemplate;

// A composition from a file may come from anybody. Asks before it takes the place of an earlier import, or is let reach
// beyond the program. `import` is called later, on the main thread, unless the user says no. `noun` is how a sentence
// calls it.
void importWhenAllowed(const QString& noun, const QUrl& url, const Ref<HYCompositionRepository>& repository,
                       Block import);

// Without an identifier that is reserved: the composition then gets another one, as those without any do.
QVariantMap withoutReservedIdentifier(QVariantMap composition, const HYCompositionRepository& repository);

// Copies the file into the folder of imports: over an earlier import of the same major version, whatever that is
// called, unless it is newer; else with a number when another has its name. The path, also when it lies there already.
Result<QString> installTemplateFile(const QString& path, const QString& folder,
                                    const HYCompositionRepository& repository);

// Tells the user how an import went, later on the main thread. `kind` is "Filter" or the like, `noun` how a sentence
// calls it.
void reportTemplateImport(const QString& kind, const QString& noun, const QUrl& url,
                          const Ref<HYCompositionTemplate>& imported, const Error& error);

// Adds the template of an installed package, or marks it if it was found in its folder already. False when the package
// is not installed.
bool addInstalledPackage(HYCompositionRepository& repository, const QString& package);
// Makes an empty template stand for a package that is not installed. The repository learns of its category.
void describePackage(const Ref<HYProtocolCompositionTemplate>& offer, const QString& package,
                     const QString& packagePrefix, HYCompositionRepository& repository);

} // namespace vela
