#include "libs/foundation/EmailAddresses.h"

#include "libs/foundation/BundleInformation.h"
#include "libs/foundation/CSRegex.h"
#include "platform/threads/Log.h"

#include <algorithm>

namespace vela {

namespace {

struct Texts {
    int code;
    const char *titleKey, *title, *messageKey;
};
constexpr Texts errors[] = {
    {1000, "UNKONWN_ERROR_TITLE", "An unknown error occurred.", "UNKONWN_ERROR_MESSAGE"},
    {1001, "NO_AT_FOUND_TITLE", "No \"@\" character found.", "NO_AT_FOUND_MESSAGE"},
    {1002, "NO_TOP_LEVEL_DOMAIN_TITLE", "No top level domain given.", "NO_TOP_LEVEL_DOMAIN_MESSAGE"},
    {1003, "NO_TOP_LEVEL_DOMAIN_TITLE", "No top level domain given.", "NO_TOP_LEVEL_DOMAIN_MESSAGE"},
    {1101, "NO_MAILBOX_NAME_TITLE", "No mailbox name given.", "NO_MAILBOX_NAME_MESSAGE"},
    {1110, "MAILBOX_NAME_WITH_WHITESPACE_TITLE", "Mailbox name contains whitespace.",
     "MAIL_ADDRESS_WITH_WHITESPACE_MESSAGE"},
    {1111, "MAILBOX_NAME_UNALLOWED_CHARACTER_TITLE", "Mailbox name contains unallowed character.",
     "MAIL_ADDRESS_UNALLOWED_CHARACTER_MESSAGE"},
    {1112, "MAILBOX_NAME_UNALLOWED_CHARACTER_TITLE", "Mailbox name contains unallowed character.",
     "MAIL_ADDRESS_UNALLOWED_CHARACTER_UNDEFINED_MESSAGE"},
    {1201, "NO_DOMAIN_TITLE", "No domain name given.", "NO_DOMAIN_MESSAGE"},
    {1210, "DOMAIN_NAME_WITH_WHITESPACE_TITLE", "Domain name contains whitespace.",
     "MAIL_ADDRESS_WITH_WHITESPACE_MESSAGE"},
    {1211, "DOMAIN_NAME_UNALLOWED_CHARACTER_TITLE", "Domain name contains unallowed character.",
     "MAIL_ADDRESS_UNALLOWED_CHARACTER_MESSAGE"},
    {1212, "DOMAIN_NAME_UNALLOWED_CHARACTER_TITLE", "Domain name contains unallowed character.",
     "MAIL_ADDRESS_UNALLOWED_CHARACTER_UNDEFINED_MESSAGE"},
    {1301, "NO_TOP_LEVEL_DOMAIN_TITLE", "No top level domain given.", "NO_TOP_LEVEL_DOMAIN_MESSAGE"},
    {1302, "TOP_LEVEL_DOMAIN_WITH_NUMBER_TITLE", "Top level domain contains numbers.",
     "TOP_LEVEL_DOMAIN_WITH_NUMBER_MESSAGE"},
    {1305, "TOP_LEVEL_DOMAIN_TO_SHORT_TITLE", "Top level domain name is only one character long.",
     "TOP_LEVEL_DOMAIN_TO_SHORT_MESSAGE"},
    {1306, "TOP_LEVEL_DOMAIN_TO_LONG_TITLE", "Top level domain name is more than six characters long.",
     "TOP_LEVEL_DOMAIN_TO_LONG_MESSAGE"},
    {1310, "TOP_LEVEL_DOMAIN_WITH_WHITESPACE_TITLE", "Top level domain name contains whitespace.",
     "MAIL_ADDRESS_WITH_WHITESPACE_MESSAGE"},
    {1311, "TOP_LEVEL_DOMAIN_UNALLOWED_CHARACTER_TITLE", "Top level domain name contains unallowed character.",
     "MAIL_ADDRESS_UNALLOWED_CHARACTER_MESSAGE"},
    {1312, "TOP_LEVEL_DOMAIN_UNALLOWED_CHARACTER_TITLE", "Top level domain name contains unallowed character.",
     "MAIL_ADDRESS_UNALLOWED_CHARACTER_UNDEFINED_MESSAGE"},
};

constexpr std::pair<const char*, const char*> messages[] = {
    {"UNKONWN_ERROR_MESSAGE", "The e-mail address you provided could not be validated because of an unknown error.\n\n"
                              "Please retype the e-mail address completly and try again."},
    {"NO_AT_FOUND_MESSAGE", "There is no @ character in the e-mail address you provided.\n\n"
                            "Please enter the e-mail address with an @ dividing mailbox name from domain."},
    {"NO_TOP_LEVEL_DOMAIN_MESSAGE",
     "The e-mail address you provided doesn't contain a top level domain like .com or .de.\n\n"
     "Please enter the top level domain of the e-mail address."},
    {"NO_MAILBOX_NAME_MESSAGE", "You did not enter a mailbox name.\n\n"
                                "Please enter a mailbox name (name before @ sign) to the e-mail address."},
    {"MAIL_ADDRESS_WITH_WHITESPACE_MESSAGE",
     "The e-mail address you provided contains unallowed characters like \"space\".\n\n"
     "Please enter a valid e-mail address."},
    {"MAIL_ADDRESS_UNALLOWED_CHARACTER_MESSAGE", "The e-mail address you provided contains the unallowed character "
                                                 "\"%C\".\n\nPlease enter a valid e-mail address."},
    {"MAIL_ADDRESS_UNALLOWED_CHARACTER_UNDEFINED_MESSAGE",
     "The e-mail address you provided contains an unallowed character.\n\nPlease enter a valid e-mail address."},
    {"NO_DOMAIN_MESSAGE", "The e-mail address you provided doesn't contain a domain name.\n\n"
                          "Please enter the domain name of the mail provider."},
    {"TOP_LEVEL_DOMAIN_WITH_NUMBER_MESSAGE",
     "You've entered a number after the last dot. Top level domain never contain numbers.\n\n"
     "Please enter the top level domain of the e-mail address correctly."},
    {"TOP_LEVEL_DOMAIN_TO_SHORT_MESSAGE",
     "The top level domain name in the e-mail address you provided is only one character long. "
     "Top level domain names has to be two characters long at least.\n\nPlease enter a valid e-mail address."},
    {"TOP_LEVEL_DOMAIN_TO_LONG_MESSAGE",
     "The top level domain name in the e-mail address you provided is at least seven characters long. Top level domain "
     "names can not be longer than six characters.\n\nPlease enter a valid e-mail address."},
};

const QString mailboxSet = QStringLiteral("±()<>[]∑∂äöüßÄÖÜáàâéèêíìîóòôúùûÁÀÂÉÈÊÍÌÎÓÒÔÚÙÛñÑåÅøØçÇıŒÆæœ!§|´°¡¿≠¶¢\"");
const QString domainSet = mailboxSet + QStringLiteral("#$%&'*+/=?^_{}~`");
const QString topLevelSet = domainSet + QStringLiteral(".-");

struct Finding {
    int code;
    QChar character; // the one that is not allowed, where it is known
};

// The codes of one part of an address follow each other: blanks, a known character, any other.
Finding findUnallowed(const QString& part, const QString& set, int firstCode) {
    if (std::ranges::any_of(part, [](QChar c) { return c.isSpace(); })) return {firstCode, {}};
    const auto found = std::ranges::find_if(part, [&](QChar c) { return set.contains(c); });
    return found == part.end() ? Finding{firstCode + 2, {}} : Finding{firstCode + 1, *found};
}

void log(const char* what, const QString& part) {
    velaLog(LogGeneral, 1, QStringLiteral("%1 name: %2").arg(QLatin1String(what), part));
}

Finding analyse(const QString& address) {
    const qsizetype at = address.indexOf(u'@'), dot = address.lastIndexOf(u'.');
    if (at < 0) return {1001, {}};
    if (at == 0) return {1101, {}};

    const QString mailbox = address.left(at);
    log("mailbox", mailbox);
    if (!matchedByPattern(mailbox, QStringLiteral("^[A-Za-z0-9._%-]+$")))
        return findUnallowed(mailbox, mailboxSet, 1110);
    if (dot < 0) return {1002, {}};
    if (dot < at) return {1003, {}};
    if (dot == address.size() - 1) return {1301, {}};

    const QString topLevel = address.mid(dot + 1);
    log("toplevel", topLevel);
    if (!matchedByPattern(topLevel, QStringLiteral("^[A-Za-z]{2,6}$"))) {
        if (topLevel.size() < 2) return {1305, {}};
        if (topLevel.size() >= 7) return {1306, {}};
        if (std::ranges::any_of(topLevel, [](QChar c) { return c.isDigit(); })) return {1302, {}};
        return findUnallowed(topLevel, topLevelSet, 1310);
    }

    if (dot == at + 1) return {1201, {}};
    const QString domain = address.mid(at + 1, dot - at - 1);
    log("domain", domain);
    if (matchedByPattern(domain, QStringLiteral("^[A-Za-z0-9.-]+$"))) return {1000, {}};
    return findUnallowed(domain, domainSet, 1210);
}

} // namespace

bool isValidEmailAddress(const QString& address) {
    const QString trimmed = address.trimmed();
    if (trimmed.isEmpty()) return false;
    static const CSRegex pattern(
        QStringLiteral(R"(\({1}[A-Za-z0-9.!#$%&'*+-/=?^_`{|}~]{1,}@[A-Za-z0-9.-]{1,}\.{1}[A-Za-z]{2,6}\){1})"));
    const QString whole = u'(' + trimmed + u')';
    return pattern.rangeOfMatchInString(whole) == CSRegex::Range{0, whole.size()};
}

Result<void> isValidEmailAddressWithError(const QString& address) {
    if (isValidEmailAddress(address)) return {};
    const Finding finding = analyse(address);
    const Texts& texts = *std::ranges::find(errors, finding.code, &Texts::code);
    const auto message =
        std::ranges::find_if(messages, [&](auto& m) { return QByteArrayView(m.first) == texts.messageKey; });
    return Error(
        NMEmailValidationErrorDomain, finding.code,
        {{ErrorDescriptionKey, foundationString(texts.titleKey, texts.title)},
         {ErrorFailureReasonKey,
          foundationString(message->first, message->second).replace(QStringLiteral("%C"), finding.character)}});
}

} // namespace vela
