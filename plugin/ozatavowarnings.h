#pragma once

#include "kbaselib/klogfile.h"
#include "kbaselib/ksdkvector.h"

/// Shows a kind of warning to the user once only. Later ones of the kind stand in the log alone, and the
/// dialog says so with its note.
struct KTavoWarnOnce {
    ozaplugins_200602::KString mNote;
    bool mWasShown = false;
};

/// What an import or export has to tell its user: it stands in the log and, when such transfers have a
/// window, in a dialog.
class OzaTavoWarnings {
public:
    using KString = ozaplugins_200602::KString;
    using Lines = const ozaplugins_200602::KSdkVector<KString>&;

    /// The option tells whether there is a window. In the log, each warning begins with the text.
    OzaTavoWarnings(ozaplugins_200602::OzaLogFile& log, int showUIOption, const KString& logStart = "")
        : mLog(log), mShowUIOption(showUIOption), mLogStart(logStart) {}

    /// A line for each text.
    void Warn(const char* title, Lines lines, KTavoWarnOnce* once = nullptr);
    /// The same about any number of objects: the dialog lists three names a row between the two texts.
    void WarnOfNames(const char* title, Lines lines, const ozaplugins_200602::KSdkVector<KString>& names,
                     Lines moreLines);

    /// What a reader or writer of the SDK had to tell, line by line: nothing when it is empty.
    void WarnOfMessage(const char* title, const KString& message);
    /// The lines of a text that say anything.
    static ozaplugins_200602::KSdkVector<KString> SplitLines(const KString& text);

    /// In the log alone.
    void Log(Lines lines);
    /// In a dialog alone. A backslash and an n stand for a line break.
    void ShowDialog(const char* title, const KString& message) const;

private:
    ozaplugins_200602::OzaLogFile& mLog;
    int mShowUIOption;
    KString mLogStart;
};
