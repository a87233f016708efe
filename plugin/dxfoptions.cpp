/*
 * Draws the DXF options as script controls and copies their state back into the user parameters,
 * which both halves reach through UserParamsRef. The "post" action builds the controls from the
 * stored values, and "query" then asks the same controls for theirs. So "post" has to come first,
 * and the control names and $radio_collection have to match in both functions.
 */
#include "plugin/dxfoptions.h"

#include "plugin/optioncontrols.h"
#include "plugin/ozatavouserparams.h"
#include "plugin/scripttext.h"

#include <iterator>

using Params = OzaTavoUserParams;
using Dxf = ozaplugins_200602::KStreamOptionsDxf;

/// The buttons of each derivation, in the order in which the host numbers them.
static constexpr const char* kButtonVariables[] = {"$rb_ByLayer", "$rb_ByEntity", "$rb_ByBlock"};
// The radio buttons are made without names of their own, so the answer is compared with these. The
// place in the list becomes the derivation: "radioButton2" is place 1, which is $rb_ByEntity
// above.
static constexpr const char* kButtonNames[] = {"radioButton1", "radioButton2", "radioButton3"};

static void ShowOptions() {
    const Params& params = *Params::UserParamsRef();
    auto derivation = Dxf::eByLayer;
    params.GetDXFObjectDerivation(derivation);

    BuildControls({
        "columnLayout -w 500 -co \"both\" 10 -rs 5 DXFCOLUMNLAYOUT",
        "text -label \"Export Options\" DXFEXPORTOPTIONLABEL",
        "checkBox -label \"Export Deformed Models\" -align \"center\"" +
            ValueFlag(params.GetBoolParam(Params::kExportDXFDeformedModels)) + " DXFEXPORTDEFORMED",
        "separator -hr true -st \"single\" -w 500",
        "text -label \"Import Options\" DXFIMPORTOPTIONLABEL",
        "checkBox -label \"Weld vertices\" -align \"center\"" +
            ValueFlag(params.GetBoolParam(Params::kImportDXFWeldVertices)) + " DXFIMPORTWELD",
        "text -label \"Create Objects\" DXFOBJECTDERIVATIONLABEL",
        MString("$radio_collection = `radioCollection`;"
                "$rb_ByLayer = `radioButton -label \"From Layer\"`;"
                "$rb_ByEntity = `radioButton -label \"From Entity\"`;"
                "$rb_ByBlock = `radioButton -label \"From Block\"`;"
                "setParent ..;"
                "radioCollection -edit -select ") +
            kButtonVariables[derivation] + " $radio_collection",
    });
}

static void StoreOptions() {
    Params& params = *Params::UserParamsRef();
    // Without an answer from the control, the parameter keeps its value.
    if (const auto isTicked = Ask<int>("checkBox -q -v DXFEXPORTDEFORMED"))
        params.SetBoolParam(Params::kExportDXFDeformedModels, *isTicked == 1);
    if (const auto isTicked = Ask<int>("checkBox -q -v DXFIMPORTWELD"))
        params.SetBoolParam(Params::kImportDXFWeldVertices, *isTicked == 1);

    // No answer ends the loop before its first step, and an unknown name matches nothing; either
    // way the stored derivation stays.
    const auto button = Ask<MString>("radioCollection -q -sl $radio_collection");
    for (int i = 0; button && i < int(std::size(kButtonNames)); ++i)
        if (*button == kButtonNames[i])
            params.SetDXFObjectDerivation(Dxf::EObjectDerivation(i));
}

MStatus CommandDXFOZAOptions::doIt(const MArgList& arguments) {
    const MString action = arguments.asString(1);
    if (action == "post")
        ShowOptions();
    else if (action == "query")
        StoreOptions();
    // Other actions change nothing and succeed as well.
    return MStatus::kSuccess;
}
