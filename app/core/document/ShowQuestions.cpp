#include "app/core/document/ShowQuestions.h"

#include "app/core/document/HYDocument.h"
#include "platform/threads/Queue.h"
#include "platform/threads/ThreadChecks.h"
#include "platform/ui/windows/OperatorsWindow.h"

namespace vela {

ShowQuestions::ShowQuestions(const Ref<HYDocument>& document) : state_(std::make_shared<State>()) {
    state_->document = document;
}

QWidget* ShowQuestions::windowOf(const State& state) {
    const auto document = state.document.lock();
    if (!document) return nullptr;
    return operatorsWindow(
        [&](QWidget* window) { return Actions::target("closeDocument:", window) == document.get(); });
}

QWidget* ShowQuestions::window() const {
    return windowOf(*state_);
}

void ShowQuestions::ask(Alert alert, std::function<void(int)> answered, const void* asker) {
    const auto show = [alert = std::move(alert), answered = std::move(answered)](QWidget* window,
                                                                                 const auto& isAnswered) mutable {
        return alert.beginSheet(window, [isAnswered, answered](int response, bool) {
            isAnswered();
            answered(response);
        });
    };
    add({show, asker});
}

void ShowQuestions::withdraw(const void* asker) {
    requireMainThread();
    std::erase_if(state_->waiting, [asker](const Question& each) { return each.asker == asker; });
    if (!state_->isAsking || state_->asker != asker || !state_->shown) return;
    Alert::withdraw(state_->shown);
    goOn(state_);
}

void ShowQuestions::choosePlace(SavePanel panel, std::function<void(const QString&)> chosen) {
    add({[panel = std::move(panel), chosen = std::move(chosen)](QWidget* window, const auto& isAnswered) mutable {
        panel.begin(window, [isAnswered, chosen](const QString& path) {
            isAnswered();
            chosen(path);
        });
        return nullptr;
    }});
}

void ShowQuestions::add(Question question) {
    requireMainThread();
    // What an answer has just led to comes before those that wait already.
    auto& waiting = state_->waiting;
    waiting.insert(state_->isAsking ? waiting.end() : waiting.begin(), std::move(question));
    showNext(state_);
}

void ShowQuestions::showNext(const std::shared_ptr<State>& state) {
    if (state->isAsking || state->waiting.empty()) return;
    state->isAsking = true;
    const Question question = std::move(state->waiting.front());
    state->waiting.pop_front();
    state->asker = question.asker;
    state->shown = question.show(windowOf(*state), [state] { goOn(state); });
}

void ShowQuestions::goOn(const std::shared_ptr<State>& state) {
    state->isAsking = false;
    // In the next turn, as the answer may lead to a further question, which goes first.
    if (!state->waiting.empty()) Queue::main().async([state] { showNext(state); });
}

} // namespace vela
