#pragma once

#include <QString>

// Keys of NMOnlineDefaults that more than one place reads.

namespace vela {

inline const QString NMInternalVersionKey = QStringLiteral("NMInternalVersionNumber");
inline const QString NMModificationDate = QStringLiteral("ModificationDate");
inline const QString NMAllLocalesKey = QStringLiteral("Locales");
inline const QString NMLocaleNameKey = QStringLiteral("LocaleName");
inline const QString NMConnectURLKey = QStringLiteral("ConnectURL");
inline const QString NMConnectBaseURLKey = QStringLiteral("ConnectBaseURL");
inline const QString NMCrashLogURLKey = QStringLiteral("CrashLogURL");
inline const QString NMFaqURLKey = QStringLiteral("FaqURL");
inline const QString NMVersionHistoryKey = QStringLiteral("VersionHistoryURL");
inline const QString NMFeedbackURLKey = QStringLiteral("FeedbackURL");
inline const QString NMFeedbackAssistantFormURL = QStringLiteral("NMFeedbackAssistantFormURL");
inline const QString NMFeedbackFailureMail = QStringLiteral("FeedbackFailureMailAddress");
inline const QString NMProductURLKey = QStringLiteral("ProductURL");
inline const QString NMNembaBackstageURLKey = QStringLiteral("BackstageURL");
inline const QString NMDownloadURLKey = QStringLiteral("DownloadURL");
inline const QString NMBetaDownloadURLKey = QStringLiteral("BetaDownLoadURL");
inline const QString NMNembaURLKey = QStringLiteral("NembaURL");
inline const QString NMFTPServerKey = QStringLiteral("FTPServer");
inline const QString NMHelpPageURLKey = QStringLiteral("HelpPageURL");
inline const QString NMOnlineHelpBaseURLKey = QStringLiteral("OnlineHelpBaseURL");
inline const QString NMWikiBaseURLKey = QStringLiteral("WikiBaseURL");
inline const QString NMCoachingURLKey = QStringLiteral("CoachingURL");
inline const QString NMUpsale1to1RemoteCoaching = QStringLiteral("Upsale1to1RemoteCoaching");
inline const QString NMChroniclesWebURLKey = QStringLiteral("NembaChroniclesWebpageURL");
inline const QString NMChroniclesFeedURLKey = QStringLiteral("NembaChroniclesRSSFeedURL");
inline const QString NMNembaForumURLKey = QStringLiteral("NembaForumURL");
inline const QString NMFacebookURLKey = QStringLiteral("FacebookURL");
inline const QString NMTwitterURLKey = QStringLiteral("TwitterURL");
inline const QString NMAppStoreXMLURLKey = QStringLiteral("AppStoreXMLURL");
inline const QString NMVelaDialUIPreferencesURLKey = QStringLiteral("VelaDialUIPreferencesURL");
inline const QString NMPrivacyPolicyURLKey = QStringLiteral("PrivacyPolicyURL");
inline const QString SUAppcastFeedURLKey = QStringLiteral("SUFeedURL");
inline const QString SUAppcastBetaFeedURLKey = QStringLiteral("SUBetaFeedURL");
inline const QString SUAppcastNightlyFeedURLKey = QStringLiteral("SUNightlyFeedURL");
inline const QString SUPlusAppcastFeedULRKey = QStringLiteral("SUPlusFeedURL");

} // namespace vela
