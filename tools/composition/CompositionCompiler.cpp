#include "CompositionCompiler.h"

#include "GroupWriter.h"
#include "InputDeclaration.h"
#include "SourceError.h"

namespace vela {

static CompiledComposition compile(const QString& path) {
    static const QStringList ownKeys{"inputs", "nodes", "outputs", "macros", "include"};
    AuthoredSources sources;
    const AuthoredJson root = sources.open(path);
    GroupWriter writer(sources, path);
    writer.declare(root);
    writer.connect();

    QVariantMap composition;
    for (const auto& [key, value] : root.members)
        if (!ownKeys.contains(key)) composition.insert(key, writer.constant(value));
    if (const AuthoredJson* inputs = root.member(QStringLiteral("inputs")))
        for (const auto& [key, value] : inputs->members)
            composition.insert(InputDeclaration::read(key, value).attributes);
    composition.insert(QStringLiteral("inputParameters"), writer.inputDefaults());
    composition.insert(QStringLiteral("rootPatch"), QVariantMap{{"class", "Macro"}, {"state", writer.state()}});
    return {composition, sources.files};
}

Result<CompiledComposition> compileComposition(const QString& path) {
    try {
        return compile(path);
    } catch (const SourceError& error) {
        const QString file = error.file.isEmpty() ? path : error.file;
        return Error::describing(CocoaErrorDomain, 3840,
                                 QStringLiteral("%1:%2: %3").arg(file).arg(error.line).arg(error.what));
    }
}

} // namespace vela
