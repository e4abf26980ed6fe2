#include "platform/ui/LaterAnswers.h"

#include "platform/threads/Queue.h"

#include <QPointer>
#include <QWidget>

namespace vela {

static int toCome = 0;

void answerLater(QWidget* question, std::function<void()> answer) {
    ++toCome;
    Queue::main().async([question = QPointer(question), answer = std::move(answer)] {
        if (question) answer();
        --toCome;
    });
}

int openAnswers() {
    return toCome;
}

} // namespace vela
