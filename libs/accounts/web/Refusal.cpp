#include "libs/accounts/web/Refusal.h"

#include "libs/accounts/web/Answers.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/data/Values.h"
#include "platform/net/HttpServer.h"

#include <QRegularExpression>
#include <QUrlQuery>

namespace vela {

namespace {

constexpr qsizetype longestText = 1000;
const QString rateLimit = QStringLiteral("rateLimitExceeded"), invalidToken = QStringLiteral("invalid_token");
const QString noChannel = QStringLiteral("youtubeSignupRequired");

QString firstText(const QVariantMap& map, const QStringList& keys) {
    for (const QString& key : keys)
        if (const QString text = textOf(map[key]); !text.isEmpty()) return text;
    return {};
}

// Google writes "<a href=…>quota</a>".
QString withoutMarkup(QString text) {
    static const QRegularExpression tag(QStringLiteral("</?[A-Za-z][^<>]*>"));
    return text.remove(tag).simplified().left(longestText);
}

// Facebook has one type for expired tokens, missing permissions, wrong parameters and much else, but a code for each.
// With a text for the user, a missing permission is one that only Facebook gives, such as to go live at all.
QString graphReason(const QString& type, qint64 code, bool hasTextForUser) {
    static const QList<qint64> temporary{1, 2, 4, 17, 32, 341, 368, 613};
    if (temporary.contains(code)) return rateLimit;
    const bool lacksPermission = (code == 10 || (code >= 200 && code < 300)) && !hasTextForUser;
    return lacksPermission || code == 102 || code == 190 ? invalidToken : type;
}

// The case that a sentence tells: some answers of Twitch, Facebook and Vimeo name none, or a wrong one. Null for most.
QString reasonToldBy(const QString& text) {
    static const QRegularExpression registration(QStringLiteral("client secret|invalid client"),
                                                 QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression permission(QStringLiteral("refresh token|invalid grant|\\bscopes?\\b"),
                                               QRegularExpression::CaseInsensitiveOption);
    if (text.contains(registration)) return QStringLiteral("invalid_client");
    return text.contains(permission) ? invalidToken : QString();
}

// {"error": {"message": …}}, as Google and Facebook have it.
Refusal fromObject(const QVariantMap& error) {
    Refusal refusal{firstText(error, {"error_user_msg", "message"}), textOf(error["status"])};
    if (const QString type = textOf(error["type"]); !type.isEmpty())
        refusal.reason = graphReason(type, integerValue(error["code"]).value_or(0), error.contains("error_user_msg"));
    for (const QVariant& entry : error["errors"].toList()) {
        const QVariantMap detail = entry.toMap();
        if (const QString reason = textOf(detail["reason"]); !reason.isEmpty()) refusal.reason = reason;
        if (const QString page = textOf(detail["extendedHelp"]); !page.isEmpty()) refusal.help = page;
    }
    return refusal;
}

// Vimeo has a sentence for users under "error" and another one for developers. Where parameters are wrong, these say
// only that, and each parameter has its own two.
QString sentences(const QVariantMap& body) {
    QStringList found;
    for (const QVariant& parameter : body["invalid_parameters"].toList())
        found.append(textOf(parameter.toMap()["field"]) + ": " + sentences(parameter.toMap()));
    if (found.isEmpty()) found = {textOf(body["error"]), textOf(body["developer_message"])};
    found.removeAll({});
    found.removeDuplicates();
    return found.join(' ');
}

Refusal fromBody(const QVariantMap& body) {
    if (const auto error = mapValue(body["error"])) return fromObject(*error);
    const QString text = firstText(body, {"error_description", "message", "reason"});
    if (!text.isEmpty() || body.contains("error"))
        return {text.isEmpty() ? sentences(body) : text, textOf(body["error"])};
    return {textOf(body["errors"].toList().value(0).toMap()["message"])}; // Twitter's
}

} // namespace

std::optional<Refusal> Refusal::in(const QVariant& json, int status) {
    const QVariantMap body = json.toMap();
    const bool statesError = !textOf(body["error"]).isEmpty() || mapValue(body["error"]);
    if (status < 400 && !statesError) return std::nullopt;
    Refusal refusal = fromBody(body);
    refusal.text = withoutMarkup(refusal.text);
    refusal.status = status;
    const QString told = refusal.concernsRegistration() ? QString() : reasonToldBy(refusal.text);
    if (!told.isEmpty()) refusal.reason = told;
    if (refusal.text.isEmpty())
        refusal.text = status > 0 ? QString::number(status) + ' ' + httpReason(status) : "No reason was given.";
    return refusal;
}

std::optional<Refusal> Refusal::inRedirect(const QUrl& url) {
    const QUrlQuery query(url.query(QUrl::FullyEncoded).replace('+', "%20"));
    const auto item = [&](const QString& name) { return query.queryItemValue(name, QUrl::FullyDecoded); };
    const QString reason = item("error"), text = withoutMarkup(item("error_description"));
    if (!reason.isEmpty()) return Refusal{text.isEmpty() ? QString(reason).replace('_', ' ') : text, reason};
    // Facebook's, when what was registered doesn't let it show its page.
    const QString message = withoutMarkup(item("error_message"));
    return message.isEmpty() ? std::nullopt : std::optional(Refusal{message, "invalid_request"});
}

bool Refusal::concernsRegistration() const {
    static const QStringList reasons{"invalid_client",        "unauthorized_client", "invalid_scope",
                                     "redirect_uri_mismatch", "redirect_mismatch",   "invalid_request"};
    return reasons.contains(reason);
}

bool Refusal::needsSignIn() const {
    static const QStringList reasons{"invalid_grant", invalidToken, "access_denied", "insufficientPermissions"};
    return !concernsRegistration() && reason != noChannel && (status == 401 || reasons.contains(reason));
}

bool Refusal::isQuotaExceeded() const {
    return reason == u"quotaExceeded" || reason == u"dailyLimitExceeded";
}

QString Refusal::advice(NMWebServiceProvider provider) const {
    static const QStringList project{"accessNotConfigured", "SERVICE_DISABLED"};
    if (isQuotaExceeded())
        return "The quota is renewed at midnight Pacific Time. Until then, stream with a custom service: the platform "
               "shows its server and stream key.";
    if (concernsRegistration())
        return "Compare your registration at the service with the one in " + WebServices::shared().path() + '.';
    if (project.contains(reason))
        return "Switch it on in your project at the service, and try again some minutes later.";
    if (reason == noChannel) return "Your account has no channel yet. Create one at YouTube, and try again.";
    if (needsSignIn())
        return "Sign in to " + getStringKeyFor(provider) +
               " again under Preferences > Accounts, and allow all that velaCast asks for.";
    if (status == 429 || status >= 500 || reason.contains(u"rateLimit", Qt::CaseInsensitive))
        return "Try again in some minutes.";
    if (!help.isEmpty()) return "See " + help;
    return "For more, look at your account at " + getStringKeyFor(provider) + '.';
}

} // namespace vela
