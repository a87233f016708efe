#pragma once

#include "host/api/mglobal.h"

#include <initializer_list>
#include <optional>

// The controls that several option windows share. Those that make a control answer the statements for it;
// those that store read what the user chose and keep the option as it is when the control has no answer.

/// Runs each text on its own, so that a control that fails takes no other with it.
void BuildControls(std::initializer_list<MString> statements);

/// The host's answer, an int, double or MString; none when the query fails.
template <typename Value> std::optional<Value> Ask(const MString& query) {
    Value answer{};
    return MGlobal::executeCommand(query, answer) ? std::optional<Value>(answer) : std::nullopt;
}

/// Whether an import or export window is open. There is one at a time: they share their controls' names.
bool IsOptionWindowOpen();
/// Does nothing when there is no such window.
void CloseWindow(const MString& window);

/// The file's name; of a long one the start and the end.
MString MakeFileLabel(const MString& fileName);
/// The host's unit of length, in two lines.
MString MakeUnitTexts(bool import);

/// The check box of an option that is on or off, by its user parameter.
MString MakeCheckBox(int parameter, const MString& moreFlags = "");
void StoreCheckBox(int parameter);

/// The choice between merging and a new scene.
MString MakeImportModeButtons();
void StoreImportMode();
/// What becomes of quaternion rotations.
MString MakeQuaternionModeButtons();
void StoreQuaternionMode();

/// The resampling rate with its label, in a row of its own.
MString MakeResamplingRateRow(const MString& window, bool import);
/// As the user typed it, for imports and exports.
void StoreResamplingRate();

/// Saves the options. When that fails, the user is told.
MStatus SaveSettings();

/// The window's own button with "Cancel" beside it, and the lines for its progress below. The script variable
/// keeps what the button runs.
void BuildButtons(const MString& window, const MString& label, const MString& variable,
                  const MString& command);
/// A few lines on the plug-in and its release.
MString MakeAboutText(const MString& window);
