#pragma once

#include "app/core/sources/HYSource.h"
#include "app/kinds/social/source/services/HYSocialSourceService.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYStreamWriterOutputDestination;

// Brings social media into a show: layers read its `data`, and its service announces comments. The user makes one and
// chooses account and target; or it is hidden and follows a stream output, whose account and broadcast it takes.
class HYSocialSource : public HYSource, public HYSocialSourceServiceDelegate {
public:
    using HYSource::HYSource;
    void cleanup() override;

    // Where the comments come from, only to be read.
    Property<Ref<HYSocialSourceService>> service{this, "service"};
    Property<Weak<HYStreamWriterOutputDestination>> representedOutputDestination{this, "representedOutputDestination"};

    // Choosing an account makes a new service, which has no configuration yet. Only those of YouTube get one at all.
    void setAccount(const Ref<NMAccount>& account);
    // The user wants none: what was stored of one that is not signed in here goes, too.
    void forgetAccount();
    void setRepresentedOutputDestination(const Ref<HYStreamWriterOutputDestination>& output);
    // Takes up the stored output or account, as far as they are known by now. What is not is saved again as it was.
    void updateOutputdestinationFromInitialProperties();

    HYSourceCategory category() const override { return HYSourceCategory::Data; }
    QVariantMap data() const override;
    QString summaryLine() const override;
    bool isAvailableForUse() const override { return !output() || service(); }
    bool shouldUseFrameScheduler() const override { return false; }
    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;

private:
    Ref<HYStreamWriterOutputDestination> output() const { return representedOutputDestination().lock(); }
    Token observeOnMain(Object& object, const QString& keyPath, ObserveOptions options, void (HYSocialSource::*then)());
    void accountsDidChange();
    void tellOfAccount();
    void forgetStoredAccount();
    void updateNameFallback();
    void updateImages();
    void followOutput();
    void streamingDidChange();
    void followBroadcast();
    void broadcastStatusDidChange();
    void socialSourceServiceDidReceiveComments(const QList<Ref<HYComment>>& comments) override;
    void socialSourceServiceDidTakeBackComments(std::function<bool(const HYComment&)> which) override;
    void socialSourceServiceDidChangeName(HYSocialSourceService&) override { updateNameFallback(); }
    void socialSourceServiceDidChangeSummary(HYSocialSourceService&) override;

    Computed<QVariantMap> data_{this, "data", {"service.data"}, [this] { return data(); }};
    Property<QVariantMap> initialProperties_{this, "initialProperties"}; // those that were not taken up yet
    std::vector<Token> observations_;
    Token statusToken_, signInToken_; // of the service and its account
    // Main thread.
    std::vector<Token> streamingServiceKVO_;
    Token streamingServiceBroadcastKVO_;
    bool hasStreamed_ = false; // lately
    Timer breakTimer_;
};

} // namespace vela
