#pragma once

#include "libs/mediawriters/QueuedWriter.h"

namespace vela {

// Writes each picture into a file of its own: for ".../shot.png", "shot-000001.png" and so on. Sound is ignored.
// Only tests call this.
class NMMOPNGWriter : public QueuedWriter {
public:
    explicit NMMOPNGWriter(const QUrl& url);
    QUrl URL() const override { return url_; }

private:
    void open(CompletionHandler opened) override;
    void take(const SampleBufferRef& sample) override;
    void close(CompletionHandler closed) override;
    QString pathFor(int number) const;

    const QUrl url_;
    int count_ = 0;
    int64_t bytes_ = 0;
    Error failure_;
};

} // namespace vela
