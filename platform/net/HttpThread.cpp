#include "platform/net/HttpThread.h"

#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadStarter.h"

#include <csignal>
#include <curl/curl.h>
#include <openssl/crypto.h>

namespace vela {

// Threads may still use the TLS library while the program ends, so it must not clean up then. Whoever comes first
// decides that.
static const bool keepsItsState = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

HttpThread& HttpThread::shared() {
    static auto& thread = *new HttpThread; // never freed: calls may come while the program ends
    return thread;
}

HttpThread::HttpThread() {
    thread_ = startThread([this] { run(); });
    std::atexit([] { shared().stop(); }); // the program may end while the thread still sets up its libraries
}

void HttpThread::stop() {
    if (!thread_.joinable()) return;
    {
        std::lock_guard lock(mutex_);
        isStopping_ = true;
    }
    wake();
    thread_.join();
}

void HttpThread::post(Block command) {
    {
        std::lock_guard lock(mutex_);
        commands_.push_back(std::move(command));
    }
    wake();
}

void HttpThread::wake() {
    if (void* const multi = multi_) curl_multi_wakeup(multi); // else the thread is about to look
}

HttpTask HttpThread::start(const std::shared_ptr<HttpTransfer>& transfer) {
    post([this, transfer] { begin(transfer); });
    return HttpTask(transfer);
}

void HttpThread::cancel(const std::shared_ptr<HttpTransfer>& transfer) {
    post([this, transfer] {
        if (transfer->hasEnded_) return;
        transfer->end(urlError(UrlErrorCancelled, transfer->request_.url));
        remove(*transfer);
    });
}

void HttpThread::resume(const std::shared_ptr<HttpTransfer>& transfer) {
    post([transfer] {
        if (transfer->hasEnded_ || !std::exchange(transfer->isPaused_, false)) return;
        transfer->lastMove_ = Clock::now();
        curl_easy_pause(transfer->curl_, CURLPAUSE_CONT);
    });
}

void HttpThread::run() {
    nameThread("HTTP");
    sigset_t all; // the TLS library writes to closed connections, which must not end the program
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, nullptr);

    curl_global_init(CURL_GLOBAL_DEFAULT); // takes a while, so not on the thread of the first caller
    multi_ = curl_multi_init();

    for (;;) {
        runCommands();
        {
            std::lock_guard lock(mutex_);
            if (isStopping_) return;
        }
        int running = 0;
        curl_multi_perform(multi_, &running);
        finishTransfers();
        curl_multi_poll(multi_, nullptr, 0, endSilentTransfers(), nullptr);
    }
}

void HttpThread::runCommands() {
    std::vector<Block> commands;
    {
        std::lock_guard lock(mutex_);
        commands.swap(commands_);
    }
    for (auto& command : commands) command();
}

void HttpThread::begin(const std::shared_ptr<HttpTransfer>& transfer) {
    if (auto error = transfer->prepare()) return transfer->end(error);
    transfers_.push_back(transfer);
    curl_multi_add_handle(multi_, transfer->curl_);
}

void HttpThread::remove(HttpTransfer& transfer) {
    curl_multi_remove_handle(multi_, transfer.curl_);
    std::erase_if(transfers_, [&](auto& one) { return one.get() == &transfer; });
}

void HttpThread::finishTransfers() {
    int waiting = 0;
    while (CURLMsg* message = curl_multi_info_read(multi_, &waiting)) {
        if (message->msg != CURLMSG_DONE) continue;
        const CURLcode result = message->data.result;
        HttpTransfer* finished = nullptr;
        curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &finished);
        auto transfer = *std::ranges::find(transfers_, finished, [](auto& one) { return one.get(); });
        remove(*transfer);
        if (transfer->finish(result)) begin(transfer);
    }
}

int HttpThread::endSilentTransfers() {
    const auto now = Clock::now();
    auto next = now + std::chrono::minutes(1);
    for (auto& transfer : std::vector(transfers_)) {
        auto deadline = transfer->deadline();
        if (!deadline) continue;
        if (*deadline <= now) {
            transfer->end(urlError(UrlErrorTimedOut, transfer->request_.url));
            remove(*transfer);
        } else {
            next = std::min(next, *deadline);
        }
    }
    return int(std::chrono::ceil<std::chrono::milliseconds>(next - now).count());
}

} // namespace vela
