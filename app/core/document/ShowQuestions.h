#pragma once

#include "platform/object/Object.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"

#include <deque>

namespace vela {

class HYDocument;

// What one show asks its user: one question after the other, each on the show's own window, so that other shows go on.
// When the window goes first, the handler gets what changes nothing. Main thread.
class ShowQuestions {
public:
    explicit ShowQuestions(const Ref<HYDocument>& document);

    // Who names himself as `asker` may take back what he asks.
    void ask(Alert alert, std::function<void(int response)> answered, const void* asker = nullptr);
    // Takes back all that he asks and that has no answer yet. Its handlers are not called any more.
    void withdraw(const void* asker);
    void choosePlace(SavePanel panel, std::function<void(const QString& path)> chosen);
    bool isAsking() const { return state_->isAsking; }
    // The show's window; null without one.
    QWidget* window() const;

private:
    struct Question {
        // Shows it on the window, and calls `isAnswered` before it hands the answer on. Null for a panel, which stays.
        std::function<QWidget*(QWidget* window, const std::function<void()>& isAnswered)> show;
        const void* asker = nullptr;
    };
    struct State {
        Weak<HYDocument> document;
        std::deque<Question> waiting;
        bool isAsking = false;
        const void* asker = nullptr; // of the one that is shown
        QPointer<QWidget> shown;
    };
    static QWidget* windowOf(const State& state);
    static void showNext(const std::shared_ptr<State>& state);
    static void goOn(const std::shared_ptr<State>& state);
    void add(Question question);

    const std::shared_ptr<State> state_; // the last answer may end the show
};

} // namespace vela
