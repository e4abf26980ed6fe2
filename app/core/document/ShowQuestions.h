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

    void ask(Alert alert, std::function<void(int response)> answered);
    void choosePlace(SavePanel panel, std::function<void(const QString& path)> chosen);
    bool isAsking() const { return state_->isAsking; }
    // The show's window; null without one.
    QWidget* window() const;

private:
    // Shows itself on the window, and calls `isAnswered` before it hands the answer on.
    using Question = std::function<void(QWidget* window, const std::function<void()>& isAnswered)>;
    struct State {
        Weak<HYDocument> document;
        std::deque<Question> waiting;
        bool isAsking = false;
    };
    static QWidget* windowOf(const State& state);
    static void showNext(const std::shared_ptr<State>& state);
    void add(Question question);

    const std::shared_ptr<State> state_; // the last answer may end the show
};

} // namespace vela
