#pragma once

#include "AuthoredJson.h"

#include <map>

namespace vela {

// A group that is described once and used under its name as a class.
struct AuthoredMacro {
    AuthoredJson json;
    QString file; // where it stands
};

// All that one composition is made from. Throws SourceError.
struct AuthoredSources {
    std::map<QString, AuthoredMacro> macros;
    QStringList files; // everything that was read

    // A file beside the one that names it, at that line.
    QByteArray read(const QString& from, const QString& name, int line);
    // The JSON with the macros of all that it includes. Its own come first.
    AuthoredJson open(const QString& path);

private:
    void gatherMacros(const AuthoredJson& root, const QString& file);
    AuthoredJson parse(const QByteArray& data, const QString& file) const;
};

} // namespace vela
