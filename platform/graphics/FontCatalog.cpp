#include "platform/graphics/FontCatalog.h"

#include <algorithm>
#include <fontconfig/fontconfig.h>
#include <span>

namespace vela {

static QString stringOf(const FcPattern* font, const char* key, int index = 0) {
    FcChar8* value = nullptr;
    FcPatternGetString(font, key, index, &value);
    return QString::fromUtf8(reinterpret_cast<const char*>(value));
}

static int numberOf(const FcPattern* font, const char* key, int otherwise) {
    FcPatternGetInteger(font, key, 0, &otherwise);
    return otherwise;
}

const FontCatalog& FontCatalog::shared() {
    static const auto* catalog = new FontCatalog; // threads may draw until the process ends
    return *catalog;
}

FontCatalog::FontCatalog() {
    FcConfig* config = FcConfigReference(nullptr); // kept for good: the sets of letters are its own
    const FcFontSet* fonts = config ? FcConfigGetFonts(config, FcSetSystem) : nullptr;
    if (!fonts) return;
    for (const FcPattern* font : std::span(fonts->fonts, size_t(fonts->nfont))) {
        const Face face{stringOf(font, FC_FAMILY), stringOf(font, FC_STYLE),
                        FcWeightToOpenType(numberOf(font, FC_WEIGHT, FC_WEIGHT_REGULAR)),
                        numberOf(font, FC_SLANT, FC_SLANT_ROMAN) != FC_SLANT_ROMAN};
        if (const QString name = stringOf(font, FC_POSTSCRIPT_NAME); !name.isEmpty()) {
            faces_.insert(name, face);
            // "DejaVu Serif" has the style "Condensed Bold", which is "Bold" of "DejaVu Serif Condensed".
            QString family = face.family, style = face.style;
            for (int index = 0; !family.isEmpty() && !style.isEmpty(); ++index) {
                namesOfFaces_.insert({family, style}, name);
                family = stringOf(font, FC_FAMILY, index + 1);
                style = stringOf(font, FC_STYLE, index + 1);
            }
        }
        FcCharSet* letters = nullptr;
        const bool isPlain = face.weight == 400 && !face.italic;
        if (FcPatternGetCharSet(font, FC_CHARSET, 0, &letters) == FcResultMatch &&
            (isPlain || !lettersByFamily_.contains(face.family)))
            lettersByFamily_.insert(face.family, letters);
    }
    for (auto entry = lettersByFamily_.cbegin(); entry != lettersByFamily_.cend(); ++entry)
        substitutes_.push_back({entry.key(), *entry});
    // Of one design as far as may be, and the same on every machine.
    std::ranges::sort(substitutes_, {},
                      [](const Coverage& one) { return std::tuple(!one.family.startsWith(u"Noto Sans"), one.family); });
}

const FontCatalog::Face* FontCatalog::faceNamed(const QString& name) const {
    const auto found = faces_.constFind(name);
    return found == faces_.cend() || lettersByFamily_.contains(name) ? nullptr : &*found;
}

QString FontCatalog::nameOfFace(const QString& family, const QString& style) const {
    if (style == u"Regular") return family;
    return namesOfFaces_.value({family, style}, family);
}

bool FontCatalog::hasLetter(const QString& family, char32_t letter) const {
    const auto* letters = lettersByFamily_.value(family);
    return letters && FcCharSetHasChar(letters, letter);
}

// Fonts borrow some letters from related scripts. The script's own is the one that has most of those around it.
QString FontCatalog::familyFor(char32_t letter) const {
    QString best;
    int most = 0;
    for (const auto& [family, letters] : substitutes_) {
        if (!FcCharSetHasChar(letters, letter)) continue;
        int count = 0;
        for (char32_t other = letter & ~0x7f; other <= (letter | 0x7f); ++other)
            count += QChar::script(other) == QChar::script(letter) && FcCharSetHasChar(letters, other);
        if (count <= most) continue;
        most = count;
        best = family;
    }
    return best;
}

} // namespace vela
