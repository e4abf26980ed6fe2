#include "platform/data/ChildProcess.h"

#include "platform/data/FileDescriptor.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/ThisThread.h"

#include <QFile>
#include <QStandardPaths>
#include <csignal>
#include <fcntl.h>
#include <future>
#include <poll.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace vela {

namespace {

constexpr double grace = 2; // s between asking and killing
constexpr int lookMilliseconds = 20;

struct Pipe {
    static std::array<int, 2> ends() {
        std::array<int, 2> both{-1, -1};
        return pipe2(both.data(), O_CLOEXEC) == 0 ? both : std::array{-1, -1};
    }
    explicit Pipe(std::array<int, 2> both = ends()) : ours(both[0]), theirs(both[1]) {}
    FileDescriptor ours, theirs;
};

// Between `vfork` and `exec` the child shares our memory: nothing but system calls here.
[[noreturn]] void become(char* const* arguments, int input, int output, int errors) {
    struct sigaction usual = {};
    for (int signal = 1; signal < NSIG; ++signal) sigaction(signal, &usual, nullptr);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    setsid();
    dup2(input, STDIN_FILENO);
    dup2(output, STDOUT_FILENO);
    dup2(errors, STDERR_FILENO);
    close_range(3, ~0u, 0);
    execv(arguments[0], arguments);
    _exit(127);
}

// The path of the program comes first.
QByteArrayList wordsFor(const QString& path, const QStringList& arguments) {
    QByteArrayList words{QFile::encodeName(path)};
    for (const QString& argument : arguments) words.append(argument.toUtf8());
    return words;
}

enum class Bond { DiesWithThread, Reaped, None };

// Below 0 with errno set. Without a bond it is a child's child, and the child has ended.
// A copy of the whole process would hold up its live threads.
pid_t spawn(QByteArrayList words, int input, int output, int errors, Bond bond) {
    std::vector<char*> arguments;
    for (QByteArray& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const pid_t child = vfork();
    if (child == 0) {
        if (bond == Bond::DiesWithThread)
            prctl(PR_SET_PDEATHSIG, SIGKILL);
        else if (const pid_t second = bond == Bond::None ? vfork() : 0; second != 0)
            _exit(second < 0);
        become(arguments.data(), input, output, errors);
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return child;
}

int resultOf(int status) {
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

// The status of a child that has ended.
int reap(pid_t child) {
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    return resultOf(status);
}

} // namespace

struct ChildProcess::State {
    Options options;
    FileDescriptor input{memfd_create("input", MFD_CLOEXEC)};
    Pipe output, errors;
    std::atomic<bool> isToEnd = false;

    // Whether anything came.
    bool handOn(std::array<pollfd, 2>& pipes, int milliseconds) {
        if (poll(pipes.data(), pipes.size(), milliseconds) <= 0) return false;
        for (pollfd& pipe : pipes) {
            if (pipe.fd < 0 || !pipe.revents) continue;
            char bytes[16384];
            const ssize_t count = ::read(pipe.fd, bytes, sizeof bytes);
            const auto& handler = &pipe == &pipes[0] ? options.onOutput : options.onErrors;
            if (count > 0 && handler)
                options.queue.async([handler, piece = QByteArray(bytes, count)] { handler(piece); });
            if (count == 0 || (count < 0 && errno != EINTR)) pipe.fd = -1;
        }
        return true;
    }

    // Only this thread signals and reaps the child, so its number can't have gone to another one.
    void attend(pid_t child) {
        std::array<pollfd, 2> pipes{{{options.onOutput ? output.ours : -1, POLLIN}, {errors.ours, POLLIN}}};
        std::optional<double> askedAt;
        int status = 0;
        while (waitpid(child, &status, WNOHANG) == 0) {
            handOn(pipes, lookMilliseconds);
            if (!isToEnd) continue;
            if (!askedAt || hostSeconds() > *askedAt + grace) kill(-child, askedAt ? SIGKILL : SIGTERM);
            askedAt = askedAt.value_or(hostSeconds());
        }
        for (const double end = hostSeconds() + grace; hostSeconds() < end && handOn(pipes, 0);) {
        }
        if (options.onEnd)
            options.queue.async([handler = options.onEnd, result = resultOf(status)] { handler(result); });
    }
};

Result<std::unique_ptr<ChildProcess>> ChildProcess::start(const Granted<Options>& granted) {
    const Options& options = *granted;
    const QString path = QStandardPaths::findExecutable(options.program);
    if (path.isEmpty()) return posixError(ENOENT, options.program);
    const QByteArrayList words = wordsFor(path, options.arguments);
    const auto state = std::make_shared<State>();
    if (state->output.ours < 0 || state->errors.ours < 0) return posixError(errno, path);
    if (!state->input.write(options.input.constData(), options.input.size()) || lseek(state->input, 0, SEEK_SET) < 0)
        return posixError(errno, path);
    if (!options.onOutput) fcntl(state->output.ours, F_SETPIPE_SZ, 1 << 20); // pictures come this way
    state->options = options;
    const auto failure = std::make_shared<std::promise<int>>();
    auto started = failure->get_future();
    std::thread([state, words, failure] {
        nameThread("ChildProcess");
        const Options& options = state->options;
        const int input = options.inputFile >= 0 ? options.inputFile : state->input;
        const int output = options.outputFile >= 0 ? options.outputFile : state->output.theirs;
        const pid_t child =
            spawn(words, input, output, options.mergesErrors ? output : state->errors.theirs, Bond::DiesWithThread);
        const int error = child < 0 ? errno : 0;
        state->output.theirs.close();
        state->errors.theirs.close();
        failure->set_value(error);
        if (child > 0) state->attend(child);
    }).detach();
    if (const int error = started.get()) return posixError(error, path);
    return std::unique_ptr<ChildProcess>(new ChildProcess(state));
}

ChildProcess::~ChildProcess() {
    terminate();
    if (!state_->options.onOutput) state_->output.ours.close(); // it may be waiting to write
}

void ChildProcess::terminate() {
    state_->isToEnd = true;
}

std::optional<size_t> ChildProcess::read(std::span<uint8_t> into, Seconds patience) {
    pollfd pipe{state_->output.ours, POLLIN};
    if (poll(&pipe, 1, int(patience.count() * 1000)) <= 0) return 0;
    const ssize_t count = ::read(pipe.fd, into.data(), into.size());
    if (count < 0 && errno == EINTR) return 0;
    return count > 0 ? std::optional(size_t(count)) : std::nullopt;
}

bool startDetached(const QString& program, const QStringList& arguments, std::function<void(int)> onEnd,
                   int errorFile) {
    const QString path = QStandardPaths::findExecutable(program);
    const FileDescriptor nowhere(open("/dev/null", O_RDWR | O_CLOEXEC));
    if (path.isEmpty() || nowhere < 0) return false;
    const pid_t child = spawn(wordsFor(path, arguments), nowhere, nowhere, errorFile < 0 ? int(nowhere) : errorFile,
                              onEnd ? Bond::Reaped : Bond::None);
    if (child < 0) return false;
    if (!onEnd) return reap(child) == 0;
    std::thread([child, onEnd = std::move(onEnd)] {
        nameThread("DetachedProcess");
        onEnd(reap(child));
    }).detach();
    return true;
}

std::optional<QStringList> splitArguments(const QString& text, QList<qsizetype>* ends) {
    QStringList words;
    std::optional<QString> word;
    const auto endWord = [&](qsizetype place) {
        if (!word) return;
        words.append(*std::exchange(word, {}));
        if (ends) ends->append(place);
    };
    QChar quote;
    for (qsizetype i = 0; i < text.size(); ++i) {
        QChar c = text[i];
        const QChar next = i + 1 < text.size() ? text[i + 1] : QChar();
        if (quote.isNull() && c.isSpace()) {
            endWord(i);
            continue;
        }
        const bool escapes = c == u'\\' && !next.isNull() &&
                             (quote.isNull() || (quote == u'"' && QStringView(u"\"\\$`\n").contains(next)));
        if (escapes && (c = text[++i]) == u'\n') continue;
        word = word.value_or(QString(""));
        if (!escapes && (quote.isNull() ? c == u'"' || c == u'\'' : c == quote))
            quote = quote.isNull() ? c : QChar();
        else
            *word += c;
    }
    if (!quote.isNull()) return std::nullopt;
    endWord(text.size());
    return words;
}

} // namespace vela
