#include "CompositionCompiler.h"

#include "GroupWriter.h"
#include "InputDeclaration.h"
#include "SourceError.h"
#include "data/Files.h"

#include <QDir>
#include <QFileInfo>

namespace vela {

static AuthoredJson readSource(const QString& path, int line) {
    const auto data = readFile(path);
    if (!data) throw SourceError{line, QStringLiteral("can't read %1").arg(path)};
    try {
        return AuthoredJson::parse(*data);
    } catch (SourceError& error) {
        if (error.file.isEmpty()) error.file = path;
        throw;
    }
}

// The macros of the file itself win over those of the files that it includes.
static void gatherMacros(AuthoredMacros& macros, const AuthoredJson& root, const QString& file, QStringList& seen) {
    if (const AuthoredJson* own = root.member(QStringLiteral("macros")))
        for (const auto& [name, json] : own->members) macros.try_emplace(name, AuthoredMacro{json, file});
    if (const AuthoredJson* includes = root.member(QStringLiteral("include")))
        for (const AuthoredJson& entry : includes->entries) {
            const QString path = QDir::cleanPath(QFileInfo(file).dir().filePath(entry.scalar.toString()));
            if (seen.contains(path)) continue;
            seen.append(path);
            gatherMacros(macros, readSource(path, entry.line), path, seen);
        }
}

static QVariantMap compile(const QString& path) {
    static const QStringList ownKeys{"inputs", "nodes", "outputs", "macros", "include"};
    const AuthoredJson root = readSource(path, 1);
    AuthoredMacros macros;
    QStringList seen{path};
    gatherMacros(macros, root, path, seen);

    GroupWriter writer(macros, path);
    writer.declare(root);
    writer.connect(root);
    QVariantMap composition;
    for (const auto& [key, value] : root.members)
        if (!ownKeys.contains(key)) composition.insert(key, writer.constant(value));
    if (const AuthoredJson* inputs = root.member(QStringLiteral("inputs")))
        for (const auto& [key, value] : inputs->members)
            composition.insert(InputDeclaration::read(key, value).attributes);
    composition.insert(QStringLiteral("inputParameters"), writer.inputDefaults());
    composition.insert(QStringLiteral("rootPatch"), QVariantMap{{"class", "Macro"}, {"state", writer.state()}});
    return composition;
}

Result<QVariantMap> compileComposition(const QString& path) {
    try {
        return compile(QDir::cleanPath(path));
    } catch (const SourceError& error) {
        return Error::describing(
            CocoaErrorDomain, 3840,
            QStringLiteral("%1:%2: %3").arg(error.file.isEmpty() ? path : error.file).arg(error.line).arg(error.what));
    }
}

} // namespace vela
