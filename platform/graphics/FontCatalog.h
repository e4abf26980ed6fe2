#pragma once

#include <QHash>
#include <QString>
#include <vector>

struct _FcCharSet;

namespace vela {

// The installed fonts by their names and letters, read once. Safe from any thread.
class FontCatalog {
public:
    struct Face {
        QString family, style;
        int weight; // 400 regular, 700 bold
        bool italic;
    };

    static const FontCatalog& shared();

    // By its PostScript name, such as "NotoSerif-BoldItalic". Null when there is none, and for the name of a family.
    const Face* faceNamed(const QString& name) const;
    // The way back; the family's own name for its plain face, and for one that has no name.
    QString nameOfFace(const QString& family, const QString& style) const;
    bool hasLetter(const QString& family, char32_t letter) const;
    // The family for the script of that letter; empty when no font has it.
    QString familyFor(char32_t letter) const;

private:
    struct Coverage {
        QString family;
        const _FcCharSet* letters;
    };

    FontCatalog();

    QHash<QString, Face> faces_;
    QHash<std::pair<QString, QString>, QString> namesOfFaces_; // by each family and style that a face goes by
    QHash<QString, const _FcCharSet*> lettersByFamily_;
    std::vector<Coverage> substitutes_; // the best first
};

} // namespace vela
