#pragma once

#include "platform/net/HttpTransfer.h"

#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

namespace vela {

// The one thread on which all transfers run side by side. Its functions may be called from any thread.
class HttpThread {
public:
    static HttpThread& shared();

    HttpTask start(const std::shared_ptr<HttpTransfer>& transfer);
    // Ends the transfer with UrlErrorCancelled.
    void cancel(const std::shared_ptr<HttpTransfer>& transfer);
    // Lets a transfer go on whose bytes were kept back.
    void resume(const std::shared_ptr<HttpTransfer>& transfer);

private:
    HttpThread();
    void stop();
    void post(Block command);
    void wake();

    // On the thread itself.
    void run();
    void runCommands();
    void begin(const std::shared_ptr<HttpTransfer>& transfer);
    void remove(HttpTransfer& transfer);
    void finishTransfers();
    // Ends those on which nothing has moved for too long, and answers the milliseconds until the next may be due.
    int endSilentTransfers();

    std::atomic<void*> multi_ = nullptr;                   // made by the thread
    std::vector<std::shared_ptr<HttpTransfer>> transfers_; // touched by the thread alone
    std::mutex mutex_;                                     // guards the next two
    std::vector<Block> commands_;
    bool isStopping_ = false;
    std::thread thread_;
};

} // namespace vela
