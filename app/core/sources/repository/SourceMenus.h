#pragma once

#include "platform/object/Value.h"

#include <QString>
#include <functional>

namespace vela {

class HYSource;
class HYSourceRepository;
class Menu;
class Responder;

struct SourceMenuOptions {
    std::function<bool(const HYSource&)> filter; // without one all are listed
    bool includePlaceholders = false;
    bool includeZoomSources = false; // the user default "HYDebugEnableZoomSourceSelection" does that for all menus
    Ref<HYSource> selectedSource;
    // Items get them only when both are given.
    Responder* target = nullptr;
    QString action;
    bool useIdentifiers = false; // as represented objects, in place of the sources
};

// The menu from which the user picks a source: a titled section for each group that has one to offer. Main thread.
std::unique_ptr<Menu> sourcesMenu(const HYSourceRepository& repository, const SourceMenuOptions& options = {});

// By kind, then by name or number, whatever the user's language.
bool sourceComesBefore(const HYSource& a, const HYSource& b); // only tests call it

} // namespace vela
