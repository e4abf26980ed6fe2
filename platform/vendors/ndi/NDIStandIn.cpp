#include "platform/vendors/ndi/NDIStandIn.h"

#include <QScopeGuard>
#include <QSet>
#include <QSysInfo>
#include <QXmlStreamReader>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

namespace vela {

namespace {

const QString ownHost = QStringLiteral("127.0.0.1");
constexpr int firstPort = 5961;
constexpr int mostPictures = 8, mostOfOtherKinds = 64; // that wait for one peer

QSet<QString> groupsIn(const QString& text) {
    const QStringList names = text.split(',', Qt::SkipEmptyParts);
    return names.isEmpty() ? QSet<QString>{"public"} : QSet<QString>(names.begin(), names.end());
}

QString webControlIn(const std::vector<NDIMetadataFrame>& frames) {
    for (const auto& frame : frames)
        if (QXmlStreamReader xml(frame.text); xml.readNextStartElement() && xml.name() == u"ndi_capabilities")
            return xml.attributes().value("web_control").toString();
    return {};
}

// A frame that no longer views the caller's memory.
template <typename Frame> Frame owned(Frame frame) {
    frame.data = QByteArray(frame.data.constData(), frame.data.size());
    return frame;
}

} // namespace

// The one mutex guards all of it.
struct NDIStandIn::Network {
    struct SendingEnd {
        NDISourceRecord record;
        QSet<QString> groups;
        std::vector<NDIMetadataFrame> connectionMetadata;
        std::optional<NDISourceRecord> failover;
        std::deque<NDIMetadataFrame> inbox;
        NDITally toldTally;

        void post(const std::vector<NDIMetadataFrame>& frames) {
            inbox.insert(inbox.end(), frames.begin(), frames.end());
            while (inbox.size() > mostOfOtherKinds) inbox.pop_front();
        }
    };

    struct ReceivingEnd {
        NDISourceRecord wanted;
        NDIBandwidth bandwidth;
        std::vector<NDIMetadataFrame> connectionMetadata;
        std::optional<NDISourceRecord> failover; // as the wanted sender named it last
        SendingEnd* sender = nullptr;
        std::deque<NDIFrame> inbox;
        NDITally tally;
    };

    SendingEnd* senderFor(const std::optional<NDISourceRecord>& record) const {
        const auto found = std::ranges::find_if(senders, [&](auto* each) { return each->record == record; });
        return found == senders.end() ? nullptr : *found;
    }

    std::vector<ReceivingEnd*> receiversOf(const SendingEnd& sender) const {
        std::vector<ReceivingEnd*> found = receivers;
        std::erase_if(found, [&](auto* each) { return each->sender != &sender; });
        return found;
    }

    QString freeAddress(const QString& host) const {
        for (int port = firstPort;; ++port) {
            const QString address = QStringLiteral("%1:%2").arg(host).arg(port);
            if (std::ranges::none_of(senders, [&](auto* each) { return each->record.address == address; }))
                return address;
        }
    }

    void post(ReceivingEnd& receiver, NDIFrame frame) {
        const auto isAlike = [&](const NDIFrame& other) { return other.index() == frame.index(); };
        const int most = std::holds_alternative<NDIVideoFrame>(frame) ? mostPictures : mostOfOtherKinds;
        if (std::ranges::count_if(receiver.inbox, isAlike) >= most)
            receiver.inbox.erase(std::ranges::find_if(receiver.inbox, isAlike));
        receiver.inbox.push_back(std::move(frame));
        arrival.notify_all();
    }

    void greet(ReceivingEnd& receiver) {
        for (const auto& frame : receiver.sender->connectionMetadata) post(receiver, frame);
        post(receiver, NDIStatusChange());
    }

    // Gives each receiver the sender that it wants, or else that one's failover.
    void reconnect() {
        for (ReceivingEnd* receiver : receivers) {
            SendingEnd* sender = senderFor(receiver->wanted);
            if (sender)
                receiver->failover = sender->failover;
            else
                sender = senderFor(receiver->failover);
            if (std::exchange(receiver->sender, sender) == sender || !sender) continue;
            greet(*receiver);
            sender->post(receiver->connectionMetadata);
        }
    }

    std::mutex mutex;
    std::condition_variable arrival;
    std::vector<SendingEnd*> senders;
    std::vector<ReceivingEnd*> receivers;
    std::map<QString, std::function<void(const NDIPTZCommand&)>> cameras;
};

class NDIStandIn::LocalFinder : public Finder {
public:
    LocalFinder(std::shared_ptr<Network> network, QSet<QString> groups)
        : network_(std::move(network)), groups_(std::move(groups)) {}

    std::vector<NDISourceRecord> currentSources() override {
        std::lock_guard lock(network_->mutex);
        std::vector<NDISourceRecord> found;
        for (const auto* sender : network_->senders)
            if (sender->groups.intersects(groups_)) found.push_back(sender->record);
        return found;
    }

private:
    const std::shared_ptr<Network> network_;
    const QSet<QString> groups_;
};

class NDIStandIn::LocalReceiver : public Receiver {
public:
    LocalReceiver(std::shared_ptr<Network> network, const NDISourceRecord& source, NDIBandwidth bandwidth)
        : network_(std::move(network)), end_{source, bandwidth} {
        std::lock_guard lock(network_->mutex);
        network_->receivers.push_back(&end_);
        network_->reconnect();
    }

    ~LocalReceiver() override {
        std::lock_guard lock(network_->mutex);
        std::erase(network_->receivers, &end_);
    }

    int connectionCount() override {
        std::lock_guard lock(network_->mutex);
        return end_.sender ? 1 : 0;
    }

    NDIFrame capture(int timeoutMilliseconds) override {
        std::unique_lock lock(network_->mutex);
        if (!network_->arrival.wait_for(lock, std::chrono::milliseconds(timeoutMilliseconds),
                                        [this] { return !end_.inbox.empty(); }))
            return {};
        const auto remove = qScopeGuard([this] { end_.inbox.pop_front(); });
        return std::move(end_.inbox.front());
    }

    QString webControl() override {
        std::lock_guard lock(network_->mutex);
        return end_.sender ? webControlIn(end_.sender->connectionMetadata) : QString();
    }

    void setTally(NDITally tally) override {
        std::lock_guard lock(network_->mutex);
        end_.tally = tally;
    }

    void setConnectionMetadata(const std::vector<NDIMetadataFrame>& frames) override {
        std::lock_guard lock(network_->mutex);
        end_.connectionMetadata = frames;
        if (end_.sender) end_.sender->post(frames);
    }

    bool isPTZSupported() override {
        std::lock_guard lock(network_->mutex);
        return hasCamera();
    }

    void steer(const NDIPTZCommand& command) override {
        std::lock_guard lock(network_->mutex);
        if (hasCamera()) network_->cameras.at(end_.sender->record.name)(command);
    }

private:
    bool hasCamera() const { return end_.sender && network_->cameras.contains(end_.sender->record.name); }

    const std::shared_ptr<Network> network_;
    Network::ReceivingEnd end_;
};

class NDIStandIn::LocalSender : public Sender {
public:
    LocalSender(std::shared_ptr<Network> network, const QString& host, const QString& name, const QString& groups)
        : network_(std::move(network)) {
        std::lock_guard lock(network_->mutex);
        end_ = {{name, network_->freeAddress(host)}, groupsIn(groups)};
        network_->senders.push_back(&end_);
        network_->reconnect();
    }

    ~LocalSender() override {
        std::lock_guard lock(network_->mutex);
        std::erase(network_->senders, &end_);
        network_->reconnect();
    }

    void send(const NDIVideoFrame& frame) override {
        const NDIVideoFrame copy = owned(frame);
        std::lock_guard lock(network_->mutex);
        for (auto* receiver : network_->receiversOf(end_))
            if (receiver->bandwidth != NDIBandwidth::AudioOnly) network_->post(*receiver, copy);
    }

    void send(const NDIAudioFrame& frame) override {
        const NDIAudioFrame copy = owned(frame);
        std::lock_guard lock(network_->mutex);
        for (auto* receiver : network_->receiversOf(end_)) network_->post(*receiver, copy);
    }

    std::optional<NDITally> changedTally() override {
        std::lock_guard lock(network_->mutex);
        NDITally tally;
        for (const auto* receiver : network_->receiversOf(end_)) {
            tally.onProgram |= receiver->tally.onProgram;
            tally.onPreview |= receiver->tally.onPreview;
        }
        return std::exchange(end_.toldTally, tally) == tally ? std::nullopt : std::optional(tally);
    }

    int connectionCount() override {
        std::lock_guard lock(network_->mutex);
        return int(network_->receiversOf(end_).size());
    }

    std::optional<NDIMetadataFrame> capture() override {
        std::lock_guard lock(network_->mutex);
        if (end_.inbox.empty()) return std::nullopt;
        const NDIMetadataFrame frame = end_.inbox.front();
        end_.inbox.pop_front();
        return frame;
    }

    void setConnectionMetadata(const std::vector<NDIMetadataFrame>& frames) override {
        std::lock_guard lock(network_->mutex);
        end_.connectionMetadata = frames;
        for (auto* receiver : network_->receiversOf(end_)) network_->greet(*receiver);
    }

    void setFailover(const std::optional<NDISourceRecord>& source) override {
        std::lock_guard lock(network_->mutex);
        end_.failover = source;
        network_->reconnect();
    }

private:
    const std::shared_ptr<Network> network_;
    Network::SendingEnd end_;
};

NDIStandIn::NDIStandIn() : network_(std::make_shared<Network>()) {}

void NDIStandIn::makeSteerable(const QString& sourceName, std::function<void(const NDIPTZCommand&)> handler) {
    std::lock_guard lock(network_->mutex);
    network_->cameras[sourceName] = std::move(handler);
}

QString NDIStandIn::sourceNameFor(const QString& name) {
    return QStringLiteral("%1 (%2)").arg(QSysInfo::machineHostName().toUpper(), name);
}

// All sources are local ones.
std::unique_ptr<NDIRuntime::Finder> NDIStandIn::makeFinder(bool showsLocalSources, const QString& groups,
                                                           const QString&) {
    return std::make_unique<LocalFinder>(network_, showsLocalSources ? groupsIn(groups) : QSet<QString>());
}

std::unique_ptr<NDIRuntime::Receiver> NDIStandIn::makeReceiver(const NDISourceRecord& source, NDIBandwidth bandwidth) {
    return std::make_unique<LocalReceiver>(network_, source, bandwidth);
}

// As the maker's, it refuses a name that this computer has already.
std::unique_ptr<NDIRuntime::Sender> NDIStandIn::makeSender(const QString& name, const QString& groups) {
    const QString whole = sourceNameFor(name);
    {
        std::lock_guard lock(network_->mutex);
        if (std::ranges::any_of(network_->senders, [&](auto* each) {
                return each->record.name == whole && each->record.address.startsWith(ownHost);
            }))
            return nullptr;
    }
    return std::make_unique<LocalSender>(network_, ownHost, whole, groups);
}

std::unique_ptr<NDIRuntime::Sender> NDIStandIn::makeSenderAt(const QString& address, const QString& name) {
    return std::make_unique<LocalSender>(network_, address, sourceNameFor(name), QString());
}

} // namespace vela
