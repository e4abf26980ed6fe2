#pragma once

#include "libs/ndi/NDIMetadata.h"
#include "platform/object/Object.h"

#include <mutex>

namespace vela {

class HYDocument;
class NMMMetadataListener;

// How the application describes itself to NDI peers. What is null or 0 is not known.
using NMMMetadata = NDIMetadata;

class NMMMetadataListenerDelegate {
public:
    virtual ~NMMMetadataListenerDelegate() = default;
    // On the main thread.
    virtual void metadataListenerUpdatedMetadata(NMMMetadataListener& listener, const NMMMetadata& metadata) = 0;
};

// Keeps that description in step with the show that is open longest: what is opened beside it, renamed and closed is no
// news for peers. Safe from any thread.
class NMMMetadataListener : public Object {
public:
    static NMMMetadataListener& sharedListener();

    NMMMetadata metadata() const;
    void setDelegate(const Weak<NMMMetadataListenerDelegate>& delegate);

protected:
    void setup() override;

private:
    void describeFirstShow();
    void update(const QVariantMap& userInfo);

    mutable std::mutex mutex_;
    NMMMetadata metadata_;
    Weak<NMMMetadataListenerDelegate> delegate_;
    Weak<HYDocument> described_;
    Token documentsToken_;
    std::vector<Token> tokens_; // of that show's changes
};

struct NMMMetadataConverter {
    // The record, with what is known of the description.
    static NDIMetadata updateNDIMetadata(NDIMetadata record, const NMMMetadata& metadata);
};

} // namespace vela
