/*
 * Lists the settings of the options for reading and writing streams. Each kind of options has a
 * table of rows, and GetOptionSettings puts the rows for the callbacks, which the kinds share,
 * before it. Options that are numbered through are handled in one row that loops over them, and
 * its change and its text cover the same options in the same order.
 */
#include "tests/ozafilesdk/settings/settingtables.h"

namespace ozaplugins_200602 {

namespace {

using ozaplugins_200602_KBaselib::EmptyMessageCallback;
using ozaplugins_200602_KBaselib::EmptyProgressUpdateCallback;

/// Whom readers and writers tell what is going on.
constexpr SettingRow<KStreamOptions> kCallbackRows[] = {
    {"Callbacks",
     [](KStreamOptions& options) {
         // Lambdas without captures turn into plain function pointers, which is what makes them
         // comparable below.
         options.ProgressCallback = [](const char*, const char*, float) {};
         options.MessageCallback1 = options.MessageCallback2 = options.MessageCallback3 =
             [](const char*, const char*, const char*, const char*, const char*, int) { return 0; };
     },
     [](KStreamOptions& options) {
         // An address is no text to compare, so each callback just tells whether it is the empty
         // one. After the change all four tell false.
         return ToTexts(options.ProgressCallback == EmptyProgressUpdateCallback,
                        options.MessageCallback1 == EmptyMessageCallback,
                        options.MessageCallback2 == EmptyMessageCallback,
                        options.MessageCallback3 == EmptyMessageCallback);
     }}};

// Mode and frame rate share one row because a single call sets both.
constexpr SettingRow<KStreamOptionsMotion> kMotionRows[] = {
    {K_SETTING(TakeName, "Run")},
    {K_SETTING(Start, KTime(KTime::kTicksPerSecond))},
    {K_SETTING(FrameCount, 7)},
    {"Rate", [](KStreamOptionsMotion& options) { options.SetTimeMode(KTime::eModeGlobal, 17); },
     [](KStreamOptionsMotion& options) { return ToTexts(options.GetTimeMode(), options.GetFrameRate()); }},
    {"Options",
     [](KStreamOptionsMotion& options) {
         // Turned on whatever they were before, unlike the options of KStreamOptionsOza, which are
         // flipped.
         for (int i = 0; i < KStreamOptionsMotion::kOptionCount; ++i)
             options.SetOption(KStreamOptionsMotion::EOption(i), kOptionOn);
     },
     [](KStreamOptionsMotion& options) {
         std::string text;
         for (int i = 0; i < KStreamOptionsMotion::kOptionCount; ++i)
             text += ToTexts(options.GetOption(KStreamOptionsMotion::EOption(i)));
         return text;
     }},
};

constexpr SettingRow<KStreamOptionsOza> kOzaRows[] = {
    {K_MEMBER(mCurrentTakeName, "Run")},
    {K_MEMBER(mPasswordProtected, true)},
    {K_MEMBER(mPassword, "secret")},
    {K_MEMBER(mTemplate, true)},
    {"Options",
     [](KStreamOptionsOza& options) {
         for (int i = 0; i < KStreamOptionsOza::kOptionCount; ++i) {
             // Flipping gives each option another value whatever its default is. It also means
             // that a second run of the change brings the old values back.
             const auto option = KStreamOptionsOza::EOption(i);
             options.SetOption(option, !options.GetOption(option));
         }
     },
     [](KStreamOptionsOza& options) {
         std::string text;
         for (int i = 0; i < KStreamOptionsOza::kOptionCount; ++i)
             text += ToTexts(options.GetOption(KStreamOptionsOza::EOption(i)));
         return text;
     }},
};

/// The options that the format offers.
constexpr SettingRow<KStreamOptionsBase> kTableRows[] = {
    {"Options",
     [](KStreamOptionsBase& options) {
         for (int i = 0; i < KStreamOptionsBase::kOptionCount; ++i) {
             const auto option = KStreamOptionsBase::EOption(i);
             // The text below leaves out the same options, so nothing is told that was not
             // changed.
             if (!options.IsValid(option))
                 continue;
             options.SetOption(option, 5);
             options.SetMode(option, KStreamOptionsBase::EOptionMode(5));
             options.SetType(option, KStreamOptionsBase::EOptionType(5));
             options.SetName(option, "Other");
             options.SetGroupId(option, KStreamOptionsBase::EOption(5));
         }
     },
     [](KStreamOptionsBase& options) {
         std::string text;
         // Five texts for each valid option, so options valid on one side alone change the length
         // of the text.
         for (int i = 0; i < KStreamOptionsBase::kOptionCount; ++i)
             if (const auto option = KStreamOptionsBase::EOption(i); options.IsValid(option))
                 text += ToTexts(options.GetOption(option), options.GetMode(option), options.GetType(option),
                                 options.GetName(option), options.GetGroupId(option));
         return text;
     }},
};

// Joins the shared rows with those of one kind. The first call names its template argument because
// options is of the derived type, while kCallbackRows is made for KStreamOptions.
template <typename Options, std::size_t count>
Settings GetOptionSettings(Options& options, const SettingRow<Options> (&rows)[count]) {
    Settings settings = GetSettings<KStreamOptions>(options, kCallbackRows);
    Append(settings, GetSettings(options, rows));
    return settings;
}

} // namespace

// These overloads pick the table that belongs to the type of the options.
Settings GetSettings(KStreamOptionsMotion& options) { return GetOptionSettings(options, kMotionRows); }
Settings GetSettings(KStreamOptionsOza& options) { return GetOptionSettings(options, kOzaRows); }
Settings GetSettings(KStreamOptionsBase& options) { return GetOptionSettings(options, kTableRows); }

} // namespace ozaplugins_200602
