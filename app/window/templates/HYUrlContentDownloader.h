#pragma once

#include "platform/object/Result.h"

#include <QUrl>
#include <functional>

namespace vela {

// Fetches a template that lies in a cloud or on a server. Such drives are mounted here, and fetch a file when it is
// read: so all of it is read once, away from the main thread.
class HYUrlContentDownloader {
public:
    // Whether it lies on such a drive.
    static bool isUbiquitousItem(const QUrl& url);
    // Answers on the main queue. The error tells the user what to do.
    static void downloadUbiquitiousItem(const QUrl& url, std::function<void(const Result<void>& available)> completion);
};

} // namespace vela
