#pragma once

#include "platform/ui/ViewController.h"

// Which view shows which model. Models never name their views; a view adds itself from its own file:
//
//     static const bool added = addView<HYSRTSource, HYSRTSourceSettingsViewController>();

namespace vela {

// A model may have a view for each role. This is the one meant where none is named.
inline const QString SettingsRole = QStringLiteral("settings");

namespace detail {
struct ViewEntry {
    bool (*shows)(const Object&);
    Ref<ViewController> (*make)(const Ref<Object>&);
    // Only a handler can tell at run time whether one class derives from another without an object of it.
    void (*throwModel)();
    bool (*catchesModel)(void (*throwOther)());
};
bool addView(const QString& role, const ViewEntry& entry);
} // namespace detail

// The view is made with the model if its constructor takes one. Either way the model becomes its `representedObject`.
template <typename Model, typename View> bool addView(const QString& role = QStringLiteral("settings")) {
    return detail::addView(role, {[](const Object& object) { return dynamic_cast<const Model*>(&object) != nullptr; },
                                  [](const Ref<Object>& object) -> Ref<ViewController> {
                                      if constexpr (std::is_constructible_v<View, Ref<Model>>)
                                          return make<View>(std::dynamic_pointer_cast<Model>(object));
                                      else
                                          return make<View>();
                                  },
                                  [] { throw static_cast<Model*>(nullptr); },
                                  [](void (*throwOther)()) {
                                      try {
                                          throwOther();
                                      } catch (Model*) {
                                          return true;
                                      } catch (...) {
                                      }
                                      return false;
                                  }});
}

// A new controller of the view that was added for the object's most derived class; null when there is none.
Ref<ViewController> viewFor(const Ref<Object>& object, const QString& role = SettingsRole);
bool hasViewFor(const Ref<Object>& object, const QString& role = SettingsRole);

} // namespace vela
