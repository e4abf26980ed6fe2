#include "shell/windows/HYLocaleMenuFactory.h"

#include "ui/Menu.h"

#include <QLocale>
#include <map>

namespace vela {

namespace {

QString capitalized(QString text) {
    bool isFirst = true;
    for (QChar& letter : text) {
        if (isFirst) letter = letter.toUpper();
        isFirst = letter.isSpace();
    }
    return text;
}

// By code. A region may add to the name ("American English"), so the shortest is the language's own.
std::map<QString, QString> languageNames() {
    std::map<QString, QString> names;
    for (const QLocale& locale :
         QLocale::matchingLocales(QLocale::AnyLanguage, QLocale::AnyScript, QLocale::AnyTerritory)) {
        const QString name = capitalized(locale.nativeLanguageName());
        if (name.isEmpty() || locale.language() == QLocale::C) continue;
        QString& known = names[QLocale::languageToCode(locale.language())];
        if (known.isEmpty() || name.size() < known.size()) known = name;
    }
    return names;
}

} // namespace

Menu* HYLocaleMenuFactory::createLocaleMenu(QWidget* parent) {
    auto* menu = new Menu({}, parent);
    const auto names = languageNames();
    const auto own = names.find(QLocale::languageToCode(QLocale().language()));
    if (own != names.end()) {
        menu->addItem(MenuItem::withValue(own->second, own->first));
        menu->addSeparator();
    }
    std::map<QString, QString> codes; // by name
    for (const auto& [code, name] : names) codes.emplace(name, code);
    for (const auto& [name, code] : codes) menu->addItem(MenuItem::withValue(name, code));
    menu->selectFirstElement();
    return menu;
}

} // namespace vela
