#include "AuthoredSources.h"

#include "SourceError.h"
#include "platform/data/Files.h"

#include <QDir>
#include <QFileInfo>

namespace vela {

static QString beside(const QString& file, const QString& name) {
    return QDir::cleanPath(QFileInfo(file).dir().filePath(name));
}

QByteArray AuthoredSources::read(const QString& from, const QString& name, int line) {
    const QString path = beside(from, name);
    const auto data = readFile(path);
    if (!data) throw SourceError{line, QStringLiteral("can't read %1").arg(path)};
    if (!files.contains(path)) files.append(path);
    return *data;
}

AuthoredJson AuthoredSources::parse(const QByteArray& data, const QString& file) const {
    try {
        return AuthoredJson::parse(data);
    } catch (SourceError& error) {
        error.file = file;
        throw;
    }
}

AuthoredJson AuthoredSources::open(const QString& path) {
    const AuthoredJson root = parse(read(path, QFileInfo(path).fileName(), 0), path);
    gatherMacros(root, path);
    return root;
}

void AuthoredSources::gatherMacros(const AuthoredJson& root, const QString& file) {
    if (const AuthoredJson* own = root.member(QStringLiteral("macros")))
        for (const auto& [name, json] : own->members) macros.try_emplace(name, AuthoredMacro{json, file});
    const AuthoredJson* includes = root.member(QStringLiteral("include"));
    if (!includes) return;
    for (const AuthoredJson& entry : includes->entries) {
        const QString path = beside(file, entry.scalar.toString());
        if (files.contains(path)) continue;
        gatherMacros(parse(read(file, entry.scalar.toString(), entry.line), path), path);
    }
}

} // namespace vela
