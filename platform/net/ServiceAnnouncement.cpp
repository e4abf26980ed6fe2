#include "platform/net/ServiceAnnouncement.h"

#include "platform/threads/Log.h"

#include <avahi-client/publish.h>
#include <avahi-common/alternative.h>
#include <avahi-common/error.h>
#include <avahi-common/malloc.h>
#include <avahi-common/thread-watch.h>

namespace vela {

// Opened and closed on the announcement's queue; in between only Avahi's thread uses it.
class ServiceAnnouncement::Client {
public:
    Client(const QString& name, const QString& type, int port)
        : name_(name.toUtf8()), type_((type.endsWith('.') ? type.chopped(1) : type).toUtf8()), port_(port) {}

    void open() {
        poll_ = avahi_threaded_poll_new();
        if (!poll_) return;
        connect();
        if (client_) avahi_threaded_poll_start(poll_);
    }

    void close() {
        if (!poll_) return;
        avahi_threaded_poll_stop(poll_);
        if (client_) avahi_client_free(client_);
        avahi_threaded_poll_free(poll_);
    }

private:
    void connect() {
        int error = 0;
        const auto changed = [](AvahiClient* client, AvahiClientState state, void* self) {
            static_cast<Client*>(self)->clientChanged(client, state);
        };
        client_ = avahi_client_new(avahi_threaded_poll_get(poll_), AVAHI_CLIENT_NO_FAIL, changed, this, &error);
        if (!client_) report(error);
    }

    void clientChanged(AvahiClient* client, AvahiClientState state) {
        if (state == AVAHI_CLIENT_S_RUNNING) {
            publish(client);
        } else if (state == AVAHI_CLIENT_FAILURE && client == client_ &&
                   avahi_client_errno(client) == AVAHI_ERR_DISCONNECTED) {
            avahi_client_free(std::exchange(client_, nullptr));
            group_ = nullptr;
            connect();
        } else if (group_ && state != AVAHI_CLIENT_FAILURE) { // the machine's name changes
            avahi_entry_group_reset(group_);
        }
    }

    void publish(AvahiClient* client) {
        const auto changed = [](AvahiEntryGroup* group, AvahiEntryGroupState state, void* data) {
            if (state != AVAHI_ENTRY_GROUP_COLLISION) return;
            auto* self = static_cast<Client*>(data);
            self->chooseOtherName();
            self->publish(avahi_entry_group_get_client(group));
        };
        if (!group_) group_ = avahi_entry_group_new(client, changed, this);
        if (!group_) return report(avahi_client_errno(client));
        avahi_entry_group_reset(group_);
        int result = 0;
        while ((result = addService()) == AVAHI_ERR_COLLISION) chooseOtherName();
        if (result >= 0) result = avahi_entry_group_commit(group_);
        if (result < 0) report(result);
    }

    int addService() {
        return avahi_entry_group_add_service(group_, AVAHI_IF_UNSPEC, AVAHI_PROTO_UNSPEC, AvahiPublishFlags(0),
                                             name_.constData(), type_.constData(), nullptr, nullptr, port_, nullptr);
    }

    void chooseOtherName() {
        char* other = avahi_alternative_service_name(name_.constData());
        name_ = other;
        avahi_free(other);
    }

    void report(int error) const {
        velaLog(LogMiscellaneous, 3,
                QStringLiteral("The service %1 is not announced: %2").arg(QString(type_), avahi_strerror(error)));
    }

    QByteArray name_;
    const QByteArray type_;
    const uint16_t port_;
    AvahiThreadedPoll* poll_ = nullptr;
    AvahiClient* client_ = nullptr;
    AvahiEntryGroup* group_ = nullptr;
};

ServiceAnnouncement::ServiceAnnouncement(const QString& name, const QString& type, int port)
    : client_(std::make_shared<Client>(name, type, port)) {
    queue_.async([client = client_] { client->open(); });
}

ServiceAnnouncement::~ServiceAnnouncement() {
    queue_.async([client = client_] { client->close(); });
}

} // namespace vela
