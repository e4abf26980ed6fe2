#pragma once

class QWidget;

namespace vela {

class Menu;

// A menu of languages, each named as it calls itself, for settings that ask for one. Items stand for the language's
// code ("de"). The user's own language comes first.
class HYLocaleMenuFactory {
public:
    static Menu* createLocaleMenu(QWidget* parent = nullptr);
};

} // namespace vela
