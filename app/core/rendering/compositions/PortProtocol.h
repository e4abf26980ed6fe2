#pragma once

#include <QString>

// How a composition and the system understand each other: by the names of its published ports and by the keys of its
// root attributes. All names are compared exactly. A port with none of them is an ordinary parameter.

namespace vela {

// Prefixes of ports.
inline const QString HYProtocolInputPrefix = QStringLiteral("hyIn_");
inline const QString HYProtocolOutputPrefix = QStringLiteral("hyOut_");
inline const QString HYProtocolInputVideoSourcePrefix =
    QStringLiteral("hyIn_VideoSource");                                              // A to P, or AImage to PImage
inline const QString HYProtocolInputSharedPrefix = QStringLiteral("hyIn_Shared_");   // + name: from a layer below
inline const QString HYProtocolOutputSharedPrefix = QStringLiteral("hyOut_Shared_"); // + name: for layers above
// + input: commands for the source bound to it, in every frame.
inline const QString HYProtocolOutputSourceControlPrefix = QStringLiteral("hyOut_SourceControl_");
inline const QString HYProtocolOutputSourcePTZControlPrefix = QStringLiteral("hyOut_SourcePTZControl_");
// + input: when the signal is on, the value beside it is written into the input.
inline const QString HYProtocolSetSignalPrefix = QStringLiteral("hySetSignal_");
inline const QString HYProtocolSetPrefix = QStringLiteral("hySet_");
inline const QString HYProtocolSetAudioVolumeSignalPrefix = QStringLiteral("hySetAudioVolumeSignal_");
inline const QString HYProtocolSetAudioVolumePrefix = QStringLiteral("hySetAudioVolume_");

// Prefixes that editors read.
inline const QString HYCompositionParameterPrefixVideoSources = HYProtocolInputVideoSourcePrefix;
inline const QString HYCompositionParameterPrefixHideInput = QStringLiteral("hyOut_hide_"); // + input
inline const QString HYCompositionParameterPrefixGroup = QStringLiteral("hyGroup_");        // + group + "__" + name
inline const QString HYCompositionParameterPrefixHiddenInputsGroup = QStringLiteral("hyGroup_Hidden_Inputs__");
// + "Type", "Duration" or "Direction".
inline const QString HYCompositionParameterPrefixTransition = QStringLiteral("hyIn_Transition");
inline const QString HYCompositionParameterPrefixInTransition = QStringLiteral("hyIn_InTransition");
inline const QString HYCompositionParameterPrefixOutTransition = QStringLiteral("hyIn_OutTransition");

// Suffixes of inputs that say what a value is for.
inline const QString HYProtocolSuffixTypeFontColor = QStringLiteral("_TypeFontColor");
inline const QString HYProtocolSuffixTypeFontName = QStringLiteral("_TypeFontName");
inline const QString HYProtocolSuffixTypeOldFontSize = QStringLiteral("_TypeFontSize");
inline const QString HYProtocolSuffixTypeFontSize = QStringLiteral("_TypeFontNembaSize");
inline const QString HYProtocolSuffixTypeNembaX = QStringLiteral("_TypeNembaX");
inline const QString HYProtocolSuffixTypeNembaY = QStringLiteral("_TypeNembaY");
inline const QString HYProtocolSuffixTypeDuration = QStringLiteral("_TypeDuration"); // seconds
inline const QString HYProtocolSuffixTypeTransitionDuration = QStringLiteral("TransitionDuration");
inline const QString HYProtocolSuffixTypePath = QStringLiteral("_TypePath");
inline const QString HYProtocolSuffixTypeSignal = QStringLiteral("_TypeSignal"); // on for one render
inline const QString HYProtocolSuffixTypeMultiline = QStringLiteral("_TypeMultiline");
inline const QString HYProtocolSuffixTypeFilePath = QStringLiteral("_TypeFilePath"); // of a file of the document
inline const QString HYProtocolSuffixTypeDirectoryPath = QStringLiteral("_TypeDirectoryPath");
inline const QString HYProtocolSuffixTypePassword = QStringLiteral("_TypePassword");
inline const QString HYProtocolSuffixTypeAudio = QStringLiteral("_TypeAudio");     // an image port that takes sound
inline const QString HYProtocolSuffixTypeAccount = QStringLiteral("_TypeAccount"); // the account's UUID

// What an input's source is told about, as inputs named after it: see sourceInformationKey.
inline const QString HYProtocolSuffixRemainingTime = QStringLiteral("RemainingTime"); // seconds
inline const QString HYProtocolSuffixType = QStringLiteral("Type");                   // -1 without video
inline const QString HYProtocolSuffixName = QStringLiteral("Name");
inline const QString HYProtocolSuffixIdentifier = QStringLiteral("Identifier");
inline const QString HYProtocolSuffixAudioGain = QStringLiteral("AudioGain"); // reserved
inline const QString HYProtocolSuffixAudioVolume = QStringLiteral("AudioVolume");
inline const QString HYProtocolSuffixAudioPanning = QStringLiteral("AudioPanning");
inline const QString HYProtocolSuffixAudioLevel0 = QStringLiteral("AudioLevel0");
inline const QString HYProtocolSuffixAudioLevel1 = QStringLiteral("AudioLevel1");
inline const QString HYProtocolSuffixAudioLevel0Raw = QStringLiteral("AudioLevel0Raw");
inline const QString HYProtocolSuffixAudioLevel1Raw = QStringLiteral("AudioLevel1Raw");
inline const QString HYProtocolSuffixTallyState = QStringLiteral("TallyState"); // also of outputs
inline const QString HYProtocolSuffixData = QStringLiteral("Data");             // also of account inputs
constexpr double HYProtocolUnknownRemainingTime = -1;

// Inputs that the engines feed in every frame, or the system once.
inline const QString HYProtocolInputOnAir = QStringLiteral("hyIn_OnAir");
inline const QString HYProtocolInputLayerIsLive = QStringLiteral("hyIn_LayerIsLive");
inline const QString HYProtocolInputObscured = QStringLiteral("hyIn_Obscured"); // the warm-up, which nobody sees
inline const QString HYProtocolInputShowIsRunning = QStringLiteral("hyIn_ShowIsRunning");
inline const QString HYProtocolInputSwitch = QStringLiteral("hyIn_Switch"); // first frame of another variant
inline const QString HYProtocolInputReset = QStringLiteral("hyIn_Reset");   // first frame on air
inline const QString HYProtocolInputPreviewMode = QStringLiteral("hyIn_PreviewMode");
inline const QString HYProtocolInputEvents = QStringLiteral("hyIn_Events"); // since the last frame
inline const QString HYProtocolInputCompositedLayersImage = QStringLiteral("hyIn_CompositedLayersImage");
// The present pictures of the sources that a change of variant has taken from the inputs, by identifier.
inline const QString HYProtocolInputLeavingPictures = QStringLiteral("hyIn_LeavingPictures");
inline const QString HYProtocolInputKeyboardModifierShift = QStringLiteral("hyIn_KeyboardModifierShift");
inline const QString HYProtocolInputKeyboardModifierAlternate = QStringLiteral("hyIn_KeyboardModifierAlternate");
inline const QString HYProtocolInputKeyboardModifierControl = QStringLiteral("hyIn_KeyboardModifierControl");
inline const QString HYProtocolInputKeyboardModifierCommand = QStringLiteral("hyIn_KeyboardModifierCommand");
inline const QString HYProtocolInputKeyboardModifierFunction = QStringLiteral("hyIn_KeyboardModifierFunction");
inline const QString HYProtocolInputOSVersion = QStringLiteral("hyIn_OSVersion");
inline const QString HYProtocolInputAppVersion = QStringLiteral("hyIn_AppVersion");
inline const QString HYProtocolInputFrameDuration = QStringLiteral("hyIn_FrameDuration"); // seconds, as the next ones
inline const QString HYProtocolInputShowDuration = QStringLiteral("hyIn_ShowDuration");
inline const QString HYProtocolInputShowTimer = QStringLiteral("hyIn_ShowTimer");
inline const QString HYProtocolInputFrameCount = QStringLiteral("hyIn_FrameCount");
inline const QString HYProtocolInputDocumentIdentifier = QStringLiteral("hyIn_DocumentIdentifier");
inline const QString HYProtocolInputLayerIdentifier = QStringLiteral("hyIn_LayerIdentifier");
inline const QString HYProtocolInputRuntimeIdentifier = QStringLiteral("hyIn_RuntimeIdentifier"); // the variant's
inline const QString HYProtocolInputUISnapColor = QStringLiteral("hyIn_UISnapColor");
inline const QString HYProtocolInputLiveComment = QStringLiteral("hyIn_LiveComment");
// Of older compositions; only hidden. Accounts are chosen in inputs that end in HYProtocolSuffixTypeAccount.
inline const QString HYProtocolInputAccountsTwitterConsumerKey = QStringLiteral("hyIn_AccountTwitterConsumerKey");
inline const QString HYProtocolInputAccountsTwitterConsumerSecret = QStringLiteral("hyIn_AccountTwitterConsumerSecret");
inline const QString HYProtocolInputAccountsTwitterTokenKey = QStringLiteral("hyIn_AccountTwitterTokenKey");
inline const QString HYProtocolInputAccountsTwitterTokenSecret = QStringLiteral("hyIn_AccountTwitterTokenSecret");
inline const QString HYProtocolInputAccountsInstagramTokenKey = QStringLiteral("hyIn_AccountInstagramTokenKey");
inline const QString HYProtocolInputAccountsTwitchTokenKey = QStringLiteral("hyIn_AccountTwitchTokenKey");
inline const QString HYProtocolInputAccountsTwitchScreenName = QStringLiteral("hyIn_AccountTwitchScreenName");
inline const QString HYProtocolInputAccountsFacebookAccessToken = QStringLiteral("hyIn_AccountFacebookAccessToken");
inline const QString HYProtocolInputAccountsFacebookLiveVideoID = QStringLiteral("hyIn_AccountFacebookLiveVideoID");

// Outputs that the system reads.
inline const QString HYProtocolOutputDone = QStringLiteral("hyOut_Done"); // the out-animation is over
inline const QString HYProtocolOutputOpaque = QStringLiteral("hyOut_Opaque");
inline const QString HYProtocolOutputUseCompositedLayersImage = QStringLiteral("hyOut_UseCompositedLayersImage");
inline const QString HYProtocolOutputCursorName = QStringLiteral("hyOut_Cursor");
inline const QString HYProtocolOutputStartShow = QStringLiteral("hyOut_StartShow");
inline const QString HYProtocolOutputStopShow = QStringLiteral("hyOut_StopShow");
inline const QString HYProtocolOutputSettingName = QStringLiteral("hyOut_SettingName");
inline const QString HYProtocolOutputTimeRemaining = QStringLiteral("hyOut_TimeRemaining"); // seconds
inline const QString HYProtocolOutputTimeRemainingObservingKeyPath = QStringLiteral("patchProxy.hyOut_TimeRemaining");
inline const QString HYProtocolOutputProvidesContent = QStringLiteral("hyOut_ProvidesContent");
inline const QString HYProtocolOutputSourceData = QStringLiteral("hyOut_SourceData");
inline const QString HYProtocolOutputFilterResultWidth = QStringLiteral("hyOut_FilterResultWidth"); // pixels
inline const QString HYProtocolOutputFilterResultHeight = QStringLiteral("hyOut_FilterResultHeight");

// Root attributes of a composition.
inline const QString HYProtocolPropertyLayerIdentifier = QStringLiteral("hy_LayerIdentifier");
inline const QString HYProtocolPropertyLayerVersion = QStringLiteral("hy_LayerVersion");
inline const QString HYProtocolVersion = QStringLiteral("hy_LayerProtocolVersion");
inline const QString HYProtocolPropertyFilterIdentifier = QStringLiteral("hy_FilterIdentifier");
inline const QString HYProtocolPropertyFilterVersion = QStringLiteral("hy_FilterVersion");
inline const QString HYProtocolPropertyFilterOutputIsOpaque = QStringLiteral("hy_FilterOutputIsOpaque");
inline const QString HYProtocolPropertyStaticContent = QStringLiteral("hy_StaticContent"); // changes with inputs only
inline const QString HYProtocolPropertyHiddenInputKeys = QStringLiteral("hy_HiddenInputKeys");
inline const QString HYProtocolPropertyInputAutoSelection = QStringLiteral("hy_InputAutoSelection");
inline const QString HYProtocolPropertyUseAudioFromSource = QStringLiteral("hy_UseAudioFromSource");
inline const QString HYProtocolPropertyPreferredSourceGroup = QStringLiteral("hy_PreferredSourceGroup");
inline const QString HYProtocolPropertyTagline = QStringLiteral("hy_Tagline");
inline const QString HYProtocolPropertyPreviewImage = QStringLiteral("hy_LayerPreview");
inline const QString HYProtocolPropertySortKey = QStringLiteral("hy_SortKey");
inline const QString HYProtocolPropertyCategories = QStringLiteral("hy_Categories");
inline const QString HYProtocolPropertyCategorieSortOrder = QStringLiteral("hy_CategorySortOrder");
inline const QString HYProtocolPropertyDebug = QStringLiteral("hy_Debug");
inline const QString HYProtocolPropertyHelpURL = QStringLiteral("hy_HelpURL");
inline const QString HYProtocolLayer = QStringLiteral("com.nemba.marbeck.protocol.layer"); // among "protocols"
// Likewise, followed by an input.
inline const QString HYProtocolPropertyPrefixAcceptedSources = QStringLiteral("hy_AcceptedSources_");
inline const QString HYCompositionParameterPrefixSourceActivation = QStringLiteral("hy_SourceActivation_");
inline const QString HYCompositionParameterPrefixAccounts = QStringLiteral("hy_Accounts_");
inline const QString HYCompositionParameterPrefixInputLabelProperty = QStringLiteral("hy_InputLabel_");
inline const QString HYCompositionParameterPrefixButtonTitleProperty = QStringLiteral("hy_ButtonTitle_");
inline const QString HYCompositionParameterPrefixStepSizeProperty = QStringLiteral("hy_StepSize_");
inline const QString HYCompositionParameterPrefixUnitLabelProperty = QStringLiteral("hy_UnitLabel_");
inline const QString HYProtocolPropertyFileDataPrefix = QStringLiteral("hy_FileData_");
inline const QString HYProtocolPropertyFileNamePrefix = QStringLiteral("hy_FileName_");
inline const QString HYProtocolPropertyMovieSourcePropertyPlaybackMode = QStringLiteral("hy_MoviePlaybackMode_");

// Events, as HYProtocolInputEvents brings them: dictionaries with an "id" and entries of their own.
inline const QString HYProtocolEventID = QStringLiteral("id");
inline const QString HYProtocolEventCommentsReceivedEventID = QStringLiteral("com.nemba.velacast.comments.received");
inline const QString HYProtocolEventCommentDictionary = QStringLiteral("com.nemba.velacast.comments");
inline const QString HYProtocolEventMultiviewDidSelectSourceEventID =
    QStringLiteral("com.nemba.velacast.multiview.didselectsource");
inline const QString HYProtocolEventSourceUUID = QStringLiteral("sourceIdentifier");

// The input that is told something about the source of another input: "hyIn_VideoSourceAName" for
// "hyIn_VideoSourceAImage" and HYProtocolSuffixName.
QString sourceInformationKey(const QString& inputKey, const QString& suffix);
// "hyGroup_Text_Style__size" belongs to the group "Text Style". Empty for inputs that name no group.
QString extractParameterGroupFromInputKey(const QString& inputKey);
// What remote control calls the type of an input whose name says what its value is for: "fontColor" for
// "title_TypeFontColor". Empty for all others, which go by the type of their port.
QString apiTypeForInputKey(const QString& inputKey);
// Whether the input may carry a password, a token or other account data, which never reach a log.
bool isSecretInputKey(const QString& inputKey);

} // namespace vela
