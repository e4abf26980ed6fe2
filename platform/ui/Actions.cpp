#include "ui/Actions.h"

#include "threads/Log.h"

#include <QApplication>
#include <QWidget>
#include <algorithm>

namespace vela {

namespace {

constexpr char responderProperty[] = "velaResponder";

std::vector<Responder*>& applicationResponders() {
    static std::vector<Responder*> responders;
    return responders;
}

Actions::Guard& guard() {
    static Actions::Guard guard;
    return guard;
}

Responder* responderOf(const QWidget* widget) {
    return static_cast<Responder*>(widget->property(responderProperty).value<void*>());
}

} // namespace

Responder::~Responder() {
    Actions::removeApplicationResponder(this);
    for (auto& widget : widgets_)
        if (widget && responderOf(widget) == this) widget->setProperty(responderProperty, QVariant());
}

void Responder::addAction(const QString& name, Run run, Validate validate) {
    answers_[name] = {std::move(run), std::move(validate)};
}

bool Responder::answers(const QString& action) const {
    return answers_.contains(action);
}

bool Responder::perform(const QString& action, const ActionSender& sender) {
    auto found = answers_.find(action);
    if (found == answers_.end()) return false;
    auto run = found->second.run; // the action may end its responder
    if (guard())
        guard()(action, sender, *this, [&] { run(sender); });
    else
        run(sender);
    return true;
}

bool Responder::validate(const QString& action, MenuItem& item) {
    auto found = answers_.find(action);
    return found != answers_.end() && (!found->second.validate || found->second.validate(item));
}

void Responder::setWidget(QWidget* widget) {
    widget->setProperty(responderProperty, QVariant::fromValue<void*>(this));
    widgets_.emplace_back(widget);
}

ResponderLink::ResponderLink(Responder* responder) {
    if (responder) responder_ = responder->self_;
}

ResponderLink::operator Responder*() const {
    const auto self = responder_.lock();
    return self ? *self : nullptr;
}

namespace Actions {

QWidget* focusedView() {
    const QWidget* window = QApplication::activeWindow();
    return window ? window->focusWidget() : nullptr;
}

Responder* target(const QString& action, QWidget* from) {
    if (!from) from = focusedView();
    if (!from) from = QApplication::activeWindow();
    for (QWidget* widget = from; widget; widget = widget->parentWidget())
        for (Responder* responder = responderOf(widget); responder; responder = responder->nextResponder())
            if (responder->answers(action)) return responder;
    for (Responder* responder : applicationResponders())
        if (responder->answers(action)) return responder;
    return nullptr;
}

bool send(const QString& action, const ActionSender& sender, Responder* explicitTarget) {
    QWidget* from = qobject_cast<QWidget*>(sender.object.data());
    Responder* found = explicitTarget ? explicitTarget : target(action, from);
    if (found && found->perform(action, sender)) return true;
    velaLog(LogMiscellaneous, 2, QStringLiteral("Nobody answers the action %1").arg(action));
    return false;
}

void addApplicationResponder(Responder* responder) {
    applicationResponders().push_back(responder);
}

void removeApplicationResponder(Responder* responder) {
    std::erase(applicationResponders(), responder);
}

void setGuard(Guard newGuard) {
    guard() = std::move(newGuard);
}

} // namespace Actions

} // namespace vela
