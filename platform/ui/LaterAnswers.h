#pragma once

#include <functional>

class QWidget;

namespace vela {

// Lets `answer` end a question that nobody sees: on a later turn, as people never answer before the asker has returned,
// and not at all when its window has gone by then.
void answerLater(QWidget* question, std::function<void()> answer);
int openAnswers(); // how many are still to come

} // namespace vela
