#include "app/base/shell/windows/HYLocaleMenuFactory.h"

#include "platform/ui/Menu.h"

#include <QLocale>
#include <map>

namespace vela {

namespace {

QString capitalized(QString text) {
    bool isFirst = true;
    for (QChar& letter : text) {
        if (isFirst) letter = letter.toTitleCase();
        isFirst = letter.isSpace();
    }
    return text;
}

// A region may add to the name or have its own ("American English", "Vlaams"): the language's own is the shortest that
// the usual region's contains.
QString nameOf(QLocale::Language language, QLocale::Script script) {
    QString own = QLocale(language, script, QLocale::AnyTerritory).nativeLanguageName();
    for (const QLocale& region : QLocale::matchingLocales(language, script, QLocale::AnyTerritory)) {
        const QString name = region.nativeLanguageName();
        if (!name.isEmpty() && own.contains(name)) own = name;
    }
    return capitalized(own);
}

MenuItem* itemFor(const QString& name, QLocale::Language language) {
    return MenuItem::withValue(name, QLocale::languageToCode(language));
}

} // namespace

Menu* HYLocaleMenuFactory::createLocaleMenu(QWidget* parent) {
    auto* menu = new Menu({}, parent);
    const QLocale user;
    if (const QString name = nameOf(user.language(), user.script()); !name.isEmpty()) {
        menu->addItem(itemFor(name, user.language()));
        menu->addSeparator();
    }
    std::map<QString, QLocale::Language> languages; // by name; one that is written in two scripts has two
    for (const QLocale& locale :
         QLocale::matchingLocales(QLocale::AnyLanguage, QLocale::AnyScript, QLocale::AnyTerritory))
        if (const QString name = nameOf(locale.language(), locale.script()); !name.isEmpty())
            languages.emplace(name, locale.language());
    for (const auto& [name, language] : languages) menu->addItem(itemFor(name, language));
    menu->selectFirstElement();
    return menu;
}

} // namespace vela
