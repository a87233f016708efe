/*
 * Answers script queries about the takes of the file that is open for import. A constant table
 * holds a row per query: its name, its argument and a function that sets the result. A template
 * turns each row into a command class, and the shared doIt checks the argument count, the open
 * importer and the take before it calls the row's function.
 */
#include "plugin/importcommand.h"
#include "plugin/ozatavoutility.h"

#include <array>
#include <iterator>
#include <utility>

using namespace ozaplugins_200602;

namespace {

struct TakeQuery {
    const char* Name;
    /// What follows the name: null for nothing.
    const char* Argument;
    void (*Answer)(MPxCommand& command, KOzaImporter& importer, int takeIndex);
};

constexpr char kTakeName[] = "takename";
constexpr char kTakeIndex[] = "takeindex";

/// In the host's unit of time.
void AnswerTimeSpan(MPxCommand& command, const KTimeSpan& span) {
    // With a ratio of 24, a span from 1 to 2 seconds is answered as 24 and 48.
    const double ratio = OzaTavoUtility::TimeUnitRatio();
    command.setResult(
        MDoubleArray{span.GetStart().GetSecondDouble() * ratio, span.GetStop().GetSecondDouble() * ratio});
}

// A row's number is the template argument of its command, and the size of the table sets how many
// are made, so a new row gets its command without further code. The functions use GetTakeInfo
// unchecked, which holds for rows with an argument, since doIt tests the take for these.
constexpr TakeQuery kTakeQueries[] = {
    {"OZAGetTakeCount", nullptr,
     [](MPxCommand& command, KOzaImporter& importer, int) { command.setResult(importer.GetTakeCount()); }},
    {"OZAGetTakeIndex", kTakeName,
     [](MPxCommand& command, KOzaImporter&, int take) { command.setResult(take); }},
    {"OZAGetTakeName", kTakeIndex,
     [](MPxCommand& command, KOzaImporter& importer, int take) {
         command.setResult(importer.GetTakeInfo(take)->mName.ToChars());
     }},
    {"OZAGetTakeComment", kTakeIndex,
     [](MPxCommand& command, KOzaImporter& importer, int take) {
         command.setResult(importer.GetTakeInfo(take)->mDescription.ToChars());
     }},
    {"OZAGetTakeLocalTimeSpan", kTakeIndex,
     [](MPxCommand& command, KOzaImporter& importer, int take) {
         AnswerTimeSpan(command, importer.GetTakeInfo(take)->mLocalTimeSpan);
     }},
    {"OZAGetTakeReferenceTimeSpan", kTakeIndex,
     [](MPxCommand& command, KOzaImporter& importer, int take) {
         AnswerTimeSpan(command, importer.GetTakeInfo(take)->mReferenceTimeSpan);
     }},
};

/// The index of the take that a text names; -1 when there is none.
int FindTake(KOzaImporter& importer, const MString& name) {
    for (int i = 0; i < importer.GetTakeCount(); ++i)
        if (importer.GetTakeInfo(i)->mName == name.asChar())
            return i;
    return -1;
}

class TakeQueryCommand : public CommandImportBase {
public:
    MStatus doIt(const MArgList& arguments) final;

protected:
    explicit TakeQueryCommand(const TakeQuery& query) : mQuery(query) {}

private:
    // Refers into the constant table, which outlives the commands.
    const TakeQuery& mQuery;
};

MStatus TakeQueryCommand::doIt(const MArgList& arguments) {
    const auto fail = [](const MString& message) {
        displayError(message);
        return MStatus::kFailure;
    };
    const bool hasArgument = mQuery.Argument != nullptr;
    if (arguments.length() != (hasArgument ? 1 : 0))
        return fail(MString("Use syntax: ") + mQuery.Name +
                    (hasArgument ? MString(" ") + mQuery.Argument : MString()));
    if (!smImporter)
        return fail("No OZA file to query. Use command OZARead first.");

    KOzaImporter& importer = *smImporter->GetImporter();
    // Compares pointers, not letters, so a row must use the constant kTakeName itself. Without an
    // argument, the value read here isn't used by the row's function.
    const int take =
        mQuery.Argument == kTakeName ? FindTake(importer, arguments.asString(0)) : arguments.asInt(0);
    // A name that FindTake doesn't know arrives as -1 and relies on this test.
    if (hasArgument && !importer.GetTakeInfo(take))
        return fail("No such take.");
    mQuery.Answer(*this, importer, take);
    return MStatus::kSuccess;
}

// A creator has no parameter for the row, so each row needs a class of its own.
template <int row> class CommandTakeQuery : public HostCreated<CommandTakeQuery<row>, TakeQueryCommand> {
public:
    CommandTakeQuery() : HostCreated<CommandTakeQuery, TakeQueryCommand>(kTakeQueries[row]) {}
};

template <int... rows>
constexpr std::array<PluginCommand, sizeof...(rows)> MakeCommands(std::integer_sequence<int, rows...>) {
    return {{{kTakeQueries[rows].Name, CommandTakeQuery<rows>::creator}...}};
}

} // namespace

std::span<const PluginCommand> GetTakeQueries() {
    // Static, because the returned span points into the array.
    static constexpr auto kCommands =
        MakeCommands(std::make_integer_sequence<int, std::size(kTakeQueries)>());
    return kCommands;
}
