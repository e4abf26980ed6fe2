#include "platform/data/Secrets.h"

#include "platform/data/Folders.h"
#include "platform/data/SecretFile.h"
#include "platform/data/SecretService.h"
#include "platform/object/Try.h"

namespace vela {

namespace {

// The service, and the file for what the service did not take. The file goes first, since whatever is there came later.
// It also notes what the service holds: when that is out of reach, the answer must not be that there is nothing.
class AllSecrets : public Secrets {
public:
    explicit AllSecrets(const QString& folder) : file_(folder) {}

    Result<void> set(const QString& service, const QString& account, const QByteArray& secret) override {
        if (!service_.set(service, account, secret)) return file_.set(service, account, secret);
        if (!isInService(service, account)) TRY(file_.set(noteOf(service), account, {}));
        return unlessMissing(file_.remove(service, account));
    }

    Result<QByteArray> get(const QString& service, const QString& account) const override {
        auto secret = file_.get(service, account);
        if (!isMissing(secret.error())) return secret;
        auto kept = service_.get(service, account);
        const bool isNowhere =
            kept.error().is(SecretErrorDomain, SecretsNotAvailable) && !isInService(service, account);
        return isNowhere ? secret : kept;
    }

    Result<void> remove(const QString& service, const QString& account) override {
        auto fromService = service_.remove(service, account);
        if (isInService(service, account)) {
            TRY(unlessMissing(fromService));
            TRY(file_.remove(noteOf(service), account));
        }
        auto fromFile = file_.remove(service, account);
        return fromService ? unlessMissing(fromFile) : fromFile;
    }

private:
    static QString noteOf(const QString& service) { return QStringLiteral("in the secret service: ") + service; }
    bool isInService(const QString& service, const QString& account) const {
        return bool(file_.get(noteOf(service), account));
    }
    static bool isMissing(const Error& error) { return error.is(SecretErrorDomain, SecretNotFound); }
    static Result<void> unlessMissing(const Result<void>& result) {
        return isMissing(result.error()) ? Result<void>() : result;
    }

    SecretFile file_;
    SecretService service_;
};

} // namespace

Secrets& Secrets::shared() {
    static auto& secrets = *new AllSecrets(applicationSupportFolder() + QStringLiteral("/Secrets"));
    return secrets;
}

std::unique_ptr<Secrets> Secrets::inFolder(const QString& folder) {
    return std::make_unique<SecretFile>(folder);
}

} // namespace vela
