/*
 * Brings the animations of a COLLADA document into the curves of one take. IndexAnimation goes
 * first over a library: it lists the animations, makes their sources and samplers findable by id,
 * and notes which targets the channels name. The imports that call AddTarget rely on that list,
 * and FindCurves relies on what they add, so channels are imported after the index, the nodes and
 * the attributes. For each channel, ImportChannel finds the curves, fills a Sampler with the
 * document's lists and lets ImportKeys build one curve per component. All steps share mReading.
 */
#include "kfcurve/kfcurve.h"
#include "ozafilesdk/collada/daeparameters.h"
#include "ozafilesdk/collada/daetext.h"
#include "ozafilesdk/collada/kozareadingcollada.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <cmath>
#include <numeric>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KFCurve;

namespace {

// The channels of a node look for this name before they create a take node, so they all end up in
// the same one.
constexpr char kTakeName[] = "Take 001";

// Other programs write the tangents of angles in other units, rounded like this.
constexpr double kTangentUnitsPerDegree = 57.2958f;
// Cuts the result down to five decimals, always towards minus infinity: 100 gives 1.74532, but
// -100 gives -1.74533. ImportKeys compares the tangents on both sides of a key for equality, so a
// change of the rounding can change which keys count as smooth.
double ToDegreeTangent(double tangent) {
    return std::floor(tangent / kTangentUnitsPerDegree * 100000) / 100000;
}

// Fills the list only while it is empty, so a second "INPUT" adds no times to those of the first.
void ImportFirstTimes(xmlNode* source, KArrayTemplate<double>& seconds) {
    if (seconds.GetCount() == 0)
        ImportTimes(source, seconds);
}

/// 0 for a tangent without length.
float GetSlope(double height, double length) {
    // The division comes before the test of the length. A zero length gives infinity or NaN here,
    // which the next line drops, as it does a slope that is too large for a float.
    const auto slope = static_cast<float>(height / length);
    return length != 0 && std::isfinite(slope) ? slope : 0.0f;
}

} // namespace

/// The keys of a channel. Each time has a value for every curve that the channel drives.
struct KOzaReaderCollada::Sampler {
    // One for each key, in the order of the document, which need not be that of time.
    KArrayTemplate<double> Seconds;
    // The values of one time stand together. With three curves, the value of key 2 for curve 1 is
    // at 2 * 3 + 1 = 7.
    KArrayTemplate<double> Values;
    // Holds either one number for each value or a pair of time and value; GetTangent tells them
    // apart by the count alone. The same goes for OutTangents.
    KArrayTemplate<double> InTangents;
    KArrayTemplate<double> OutTangents;
    // Holds one name for each key or one for each value, see GetInterpolation.
    DAE_StringArray Interpolations;

    /// The entries that make keys, in the order of their times; of equal ones, the last counts.
    struct Entry {
        KTime Time;
        // The place in Seconds. The lists themselves are never reordered, so after the sorting
        // this is the only way from a key to its values, tangents and interpolation.
        int Index;
    };
    KSdkVector<Entry> Entries;

    /// How large a document's 1 is in the curves.
    double Factor = 1;
    // Makes GetTangent convert plain tangents to degrees. FindCurves sets it for turns in
    // documents that this system did not write.
    bool IsRotation = false;

    void SortEntries();
    /// The slope on one side of an entry, towards the time of the next key there.
    float GetTangent(const KArrayTemplate<double>& tangents, int entry, int value, KTime neighbour) const;
};

// Works on the finished list of times. Times of 2, 0 and 2 seconds become the entries (0, index 1)
// and (2, index 2): the first key at 2 seconds gives way to the later one.
void KOzaReaderCollada::Sampler::SortEntries() {
    Entries.clear();
    for (int i = 0; i < Seconds.GetCount(); ++i) {
        KTime time;
        time.SetSecondDouble(Seconds[i]);
        if (!time.IsInfinite())
            Entries.push_back({time, i});
    }
    // Has to be a stable sort: entries of equal time must stay in the order of the document, or
    // the loop below could not keep the last of them.
    std::ranges::stable_sort(Entries, {}, &Entry::Time);
    std::size_t count = 0;
    for (const Entry& entry : Entries) {
        // Steps back so that the entry overwrites the one of the same time. The write position
        // never passes the one being read, so the list can be packed in place.
        if (count > 0 && Entries[count - 1].Time == entry.Time)
            --count;
        Entries[count++] = entry;
    }
    Entries.resize(count);
}

// Gives the slope in units of the curve per second. For a control point at (1.5, 3) and a key at 1
// second with value 2, it is (3 - 2) / (1.5 - 1) = 2. On the arriving side both differences change
// sign, which leaves the slope right. The value must be a valid index of Values, as ImportKeys
// makes sure.
float KOzaReaderCollada::Sampler::GetTangent(const KArrayTemplate<double>& tangents, int entry, int value,
                                             KTime neighbour) const {
    // A plain number is taken as the height gained over a third of the way to the neighbour. With
    // 0.9 seconds between the keys, a tangent of 0.6 means 0.6 / 0.3 = 2 per second.
    constexpr double kTangentLength = 1.0 / 3;
    const double seconds = Seconds[entry];
    // Twice as many numbers as values are control points: a time and a value.
    if (tangents.GetCount() == 2 * Values.GetCount())
        return GetSlope((tangents[2 * value + 1] - Values[value]) * Factor, tangents[2 * value] - seconds);
    // A list that is missing or too short gives flat tangents for the keys it doesn't reach.
    if (!tangents.ValidateIndex(value))
        return 0;
    // The neighbour of an arriving tangent is earlier than the key, and the length must be
    // positive on both sides.
    const double length = std::abs(neighbour.GetSecondDouble() - seconds) * kTangentLength;
    return GetSlope((IsRotation ? ToDegreeTangent(tangents[value]) : tangents[value]) * Factor, length);
}

/// Finds the animations of a library, also those inside others, and what their channels refer to.
bool KOzaReaderCollada::IndexAnimation(xmlNode* root) {
    for (xmlNode* element = root; element; element = DAE_GetNextBelow(root, element)) {
        if (DAE_IsType(element, "animation")) {
            // Nested animations get entries of their own, which is why ImportAnimation need only
            // look at the channels directly below its element.
            mReading->Animations.push_back(element);
        } else if (DAE_IsType(element, "source") || DAE_IsType(element, "sampler")) {
            const KString id = DAE_GetProperty(element, "id");
            // Each element is noted under its own animation and once more under kAnyAnimation. An
            // id that is already taken keeps its first element, so a search across animations
            // finds the first one in the document.
            for (xmlNode* animation : {element->parent, Reading::kAnyAnimation})
                mReading->AnimationElements.try_emplace({animation, id}, element);
        } else if (DAE_IsType(element, "channel")) {
            KString node, key, member;
            SplitReferenceTarget(DAE_GetProperty(element, "target"), node, key, member);
            // Serves as a set of names. GetTargetKey asks it whether a channel moves an element,
            // so the key has to be spelled the same in both places.
            mReading->TargetKeys.Add(key, 1);
        }
    }
    return true;
}

/// What a part of an animation names as its "source". Several animations may have one with that id: their own
/// goes first.
xmlNode* KOzaReaderCollada::FindSource(xmlNode* animation, xmlNode* user) const {
    const KString id = DAE_GetReference(user, "source");
    // The order of this list is the order of preference: first the animation itself, then the
    // whole document.
    for (xmlNode* owner : {animation, Reading::kAnyAnimation}) {
        const auto found = mReading->AnimationElements.find({owner, id});
        if (found != mReading->AnimationElements.end())
            return found->second;
    }
    return nullptr;
}

// A false result ends the animation at once, with its later channels unread. It means low memory
// or a sampler with an unknown input; a channel whose target can't be found only warns and counts
// as done.
bool KOzaReaderCollada::ImportAnimation(xmlNode* animation) {
    for (xmlNode* child = DAE_GetElement(animation->children); child; child = DAE_GetElement(child->next)) {
        if (DAE_IsType(child, "channel") && (OzaSdkIsMemoryLow() || !ImportChannel(child)))
            return false;
    }
    return true;
}

/// "Arm/rotateX.ANGLE" is the member "ANGLE" of what the node "Arm" calls "rotateX", and "Face-weights(2)"
/// the member "2" of a source.
void KOzaReaderCollada::SplitReferenceTarget(const KString& target, KString& node, KString& key,
                                             KString& member) const {
    // The dot is looked for after the slash only, so "Arm.L/rotateX.ANGLE" still belongs to the
    // node "Arm.L". Without a separator the member isn't touched, so callers have to pass an empty
    // one.
    const int slash = target.Find('/');
    const int separator = slash >= 0 ? target.Find('.', slash) : target.Find('(');
    key = separator >= 0 ? target.Left(separator) : target;
    if (separator >= 0)
        member = target.Mid(separator + 1);
    if (slash < 0) {
        // Takes off the closing bracket: what follows the "(" of "Face-weights(2)" is "2)", and
        // "2" remains.
        member = member.GetToken(0, ")");
        return;
    }
    node = target.Left(slash);
    // The key keeps the node's name in front and gets the prefix that GetTargetKey uses as well.
    // Only equal spelling lets the two meet in TargetKeys and Targets.
    key = KOzaSdkManager::PrefixName("Model::", key);
}

/// Brings the keys of a channel to its curves; false when something stands there that no channel has.
bool KOzaReaderCollada::ImportChannel(xmlNode* channel) {
    const KString target = DAE_GetProperty(channel, "target");
    KString nodeId, key, member;
    SplitReferenceTarget(target, nodeId, key, member);
    // A target without a slash means the weights of a morph. ConnectShapes enters these
    // connections, so the controllers have to be connected before the animations are read.
    const ShapeConnection* shapes = nodeId.IsEmpty() ? mReading->ShapeConnections.Find(key) : nullptr;
    KOzaNode* node = shapes ? shapes->Node : FindAnimatedNode(nodeId);
    if (!node) {
        // A lost target costs only this channel. The result is true so that the other channels are
        // still read.
        Warn((nodeId.IsEmpty() ? "ERROR: shape not found for animation: "
                               : "Warning: node channel not found for animation: ") +
             target);
        return true;
    }

    KOzaTakeNode* takeNode = node->FindTakeNode(kTakeName);
    if (!takeNode) {
        takeNode = node->CreateTakeNode(kTakeName);
        node->SetCurrentTakeNode(kTakeName);
    }
    Sampler sampler;
    // Both functions also set the sampler's Factor, and FindCurves sets IsRotation. ImportKeys
    // needs them together with the lists that ImportSampler adds.
    const KArrayTemplate<KFCurve*> curves = shapes ? FindShapeCurve(*shapes, *takeNode, member, sampler)
                                                   : FindCurves(*node, *takeNode, key, member, sampler);
    if (curves.GetCount() == 0) {
        Warn("Warning: could not find curve for target " + target);
        return true;
    }

    xmlNode* element = FindSource(channel->parent, channel);
    if (!element)
        return true;
    if (!ImportSampler(element, sampler))
        return false;
    // A wrong count is no reason to stop: ImportKeys passes over the keys whose values are
    // missing.
    CheckCounts(sampler, curves.GetCount());
    for (int i = 0; i < curves.GetCount(); ++i)
        ImportKeys(*curves[i], sampler, i, curves.GetCount());
    return true;
}

/// A channel names a node, or what a node shows of a library.
KOzaNode* KOzaReaderCollada::FindAnimatedNode(const KString& id) const {
    // NodesById holds places that start at 1, so that 0 can stand for an unknown id. The first
    // node has place 1 and is Nodes[0].
    const std::uintptr_t place = mReading->NodesById.Get(id);
    return place > 0 ? mReading->Nodes[place - 1].Node : mReading->Instances.Find(id);
}

// The member is a position in the morph's list of targets, not the mesh's number for the shape. If
// Shapes is {0, -1, 1} because the second target was refused, "(2)" leads to shape 1 and "(1)" to
// none.
KArrayTemplate<KFCurve*> KOzaReaderCollada::FindShapeCurve(const ShapeConnection& connection,
                                                           KOzaTakeNode& takeNode, const KString& member,
                                                           Sampler& sampler) {
    const char* text = member;
    const int target = strtoint(&text);
    const int shape = connection.Shapes.ValidateIndex(target) ? connection.Shapes[target] : -1;
    KArrayTemplate<KFCurve*> curves;
    // Weights are parts of 1 in the document and percents in the curves: 0.5 becomes 50.
    // ConnectShapes scales the default weights alike.
    sampler.Factor = 100;
    if (KFCurve* curve = takeNode.GetShapeChannel(connection.Node->GetGeometry(), shape))
        curves.Add(curve);
    else
        Warn(KString("Warning: Could not get shape channel for shape ") + target +
             ", node: " + connection.Node->GetName());
    return curves;
}

// The order of the curves matters: ImportKeys gives curve number i the component i of each time.
// The rows of kDaeCurves must therefore stand in the order in which the document lists an
// element's numbers.
KArrayTemplate<KFCurve*> KOzaReaderCollada::FindCurves(KOzaNode& node, KOzaTakeNode& takeNode,
                                                       const KString& key, const KString& member,
                                                       Sampler& sampler) {
    KArrayTemplate<KFCurve*> curves;
    const Reading::Target* target = mReading->Targets.Find(key);
    if (!target) {
        Warn("Warning: unknown animation channel: " + key);
        return curves;
    }
    const KString element = target->Element;
    if ((element == "xfov" || element == "yfov") && node.GetCamera()) {
        // The angle that the camera was given, see ImportProjection.
        const bool hasBoth = node.GetCamera()->GetApertureMode() == KOzaCamera::eHorizontalAndVertical;
        // Must follow the aperture mode that ImportProjection chose. With both angles each has its
        // own curve; with one there is a common curve, whichever name the element has. Factor
        // stays 1, so the angles go in as they are.
        curves.Add(!hasBoth            ? takeNode.GetCameraFieldOfView()
                   : element == "xfov" ? takeNode.GetCameraFieldOfViewX()
                                       : takeNode.GetCameraFieldOfViewY());
        return curves;
    }

    bool isKnown = false;
    const bool isRotation = element == "rotate";
    for (const DAE_Curve& row : kDaeCurves) {
        if (element != row.Element)
            continue;
        isKnown = true;
        // Without a member, all numbers of an element move; those of a turn would be its axis as well.
        const bool isMember = member == row.Member || (member.IsEmpty() && !isRotation);
        // A turn has one moving number, its angle, so the row is chosen by the axis that AddTarget
        // noted for the element, not by the element's name alone.
        KFCurve* curve =
            isMember && (!isRotation || target->Axis == row.Component) ? (takeNode.*row.Get)() : nullptr;
        if (!curve)
            continue;
        curves.Add(curve);
        // A sampler has one factor for all its curves; the last row taken decides it.
        sampler.Factor = row.Factor;
        sampler.IsRotation = isRotation && !mReading->IsOwn;
    }
    // Keeps two cases apart: an element that the table doesn't have at all, and a known element
    // whose member fits no row.
    if (!isKnown)
        Warn("Warning: unknown animation channel: " + element + ". This animation will be lost.");
    else if (curves.GetCount() == 0)
        Warn("Warning: unknown target in animation channel: " + member);
    return curves;
}

// The inputs may come in any order. Two known kinds without use here only warn, while an unknown
// one fails and so ends the import of the animation.
bool KOzaReaderCollada::ImportSampler(xmlNode* element, Sampler& sampler) {
    static constexpr struct {
        const char* Semantic;
        KArrayTemplate<double> Sampler::*Values;
    } kNumbers[] = {{"OUTPUT", &Sampler::Values},
                    {"IN_TANGENT", &Sampler::InTangents},
                    {"OUT_TANGENT", &Sampler::OutTangents}};

    KArrayTemplate<xmlNode*> inputs;
    findChildrenByType(element, "input", inputs);
    for (xmlNode* input : inputs) {
        const KString semantic = DAE_GetProperty(input, "semantic");
        // Starts from the animation that holds the sampler. It may be another than the channel's,
        // as FindSource also looks across animations.
        xmlNode* source = FindSource(element->parent, input);
        const auto* numbers =
            std::ranges::find_if(kNumbers, [&](const auto& row) { return semantic == row.Semantic; });
        if (numbers != std::end(kNumbers))
            ImportFirstSource(source, sampler.*numbers->Values);
        else if (semantic == "INPUT")
            ImportFirstTimes(source, sampler.Seconds);
        else if (semantic == "INTERPOLATION")
            ImportFirstSource(source, sampler.Interpolations);
        else if (semantic == "CONTINUITY" || semantic == "LINEAR_STEPS")
            WarnOnce("Warning: animation source is not supported: ", semantic);
        else
            return Fail("ERROR: unknown animation source: " + semantic);
    }
    // Has to wait for the end of the loop, since the times may come after the other lists.
    sampler.SortEntries();
    return true;
}

/// Tells when a list of a sampler is too short or too long.
void KOzaReaderCollada::CheckCounts(const Sampler& sampler, int curveCount) {
    // Counted in 64 bits, as keys times curves may be too much for an int. For 10 keys and 3
    // curves, 30 values are expected, 30 or 60 numbers for each kind of tangent, and 30 or 10
    // interpolations. Missing tangents cause the warning too.
    const std::int64_t expected = std::int64_t(sampler.Seconds.GetCount()) * curveCount;
    const auto fits = [&](const auto& values, std::int64_t other) {
        return values.GetCount() == expected || values.GetCount() == other;
    };
    if (fits(sampler.Values, expected) && fits(sampler.InTangents, 2 * expected) &&
        fits(sampler.OutTangents, 2 * expected) && fits(sampler.Interpolations, sampler.Seconds.GetCount()))
        return;
    Warn(KString("Warning: Number of outputs (") + sampler.Values.GetCount() + "), in tangents (" +
         sampler.InTangents.GetCount() + "), out tangents (" + sampler.OutTangents.GetCount() +
         ")  or interpolation (" + sampler.Interpolations.GetCount() + ") not the number expected (" +
         KNumberText::Integer(expected) + ").");
}

/// Gives a curve its keys: number component of the values of each time.
void KOzaReaderCollada::ImportKeys(KFCurve& curve, const Sampler& sampler, int component,
                                   int componentCount) {
    const auto getValue = [&](const Sampler::Entry& entry) {
        return entry.Index * componentCount + component;
    };
    KSdkVector<Sampler::Entry> entries;
    // Keys without a value are left out before any tangent is worked out, so that neighbours are
    // always keys that the curve really gets.
    std::ranges::copy_if(sampler.Entries, std::back_inserter(entries), [&](const Sampler::Entry& entry) {
        return sampler.Values.ValidateIndex(getValue(entry));
    });
    if (entries.empty())
        return;

    // Another channel may have keyed the curve at other times.
    KFCurve keys;
    keys.KeyModifyBegin();
    // KeySet takes the slope that leaves a key and the one that arrives at the next. The arriving
    // slope is kept for one more round, where it is compared with the slope leaving that same key.
    float arriving = 0;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const auto [time, entry] = entries[i];
        const int value = getValue(entries[i]);
        const bool isLast = i + 1 == entries.size();
        float leaving = 0, nextArriving = 0;
        if (!isLast) {
            const Sampler::Entry& next = entries[i + 1];
            leaving = sampler.GetTangent(sampler.OutTangents, entry, value, next.Time);
            nextArriving = sampler.GetTangent(sampler.InTangents, next.Index, getValue(next), time);
        }
        // The first and the last key have a slope on one side only and can't have a break. Between
        // them, slopes of 2 and 2 make a smooth key, 2 and 5 a broken one.
        const bool isSmooth = i == 0 || isLast || arriving == leaving;
        const unsigned interpolation = GetInterpolation(sampler, entry, value);
        const unsigned mode = interpolation == kCurveConstant ? kConstantStandard
                              : isSmooth                      ? kTangeantUser
                                                              : kTangeantUserBreak;
        keys.KeySet(static_cast<int>(i), time, static_cast<float>(sampler.Values[value] * sampler.Factor),
                    interpolation, mode, leaving, nextArriving);
        arriving = nextArriving;
    }
    keys.KeyModifyEnd();

    // The entries are sorted, so the first and the last give the span of the new keys.
    const KTime start = entries.front().Time, stop = entries.back().Time;
    if (curve.KeyGetCount() == 0)
        curve.CopyFrom(keys);
    else
        curve.Replace(&keys, start, stop, true);
    // Until a curve has had keys, the times in mFileInfo don't come from any and must not be
    // compared. Curves from 1 to 3 and from 2 to 5 seconds together give 1 to 5.
    mFileInfo.Start = mReading->HasKeys ? std::min(mFileInfo.Start, start) : start;
    mFileInfo.Stop = mReading->HasKeys ? std::max(mFileInfo.Stop, stop) : stop;
    mReading->HasKeys = true;
}

/// One name for each key may stand for all curves of the channel.
unsigned KOzaReaderCollada::GetInterpolation(const Sampler& sampler, int entry, int value) {
    // With 4 keys and 3 curves, 4 names are looked up by key and 12 by value. Any other count is
    // read as one name for each value, and where the list ends the keys become cubic.
    const bool isShared = sampler.Interpolations.GetCount() == sampler.Seconds.GetCount();
    const int index = isShared ? entry : value;
    if (!sampler.Interpolations.ValidateIndex(index))
        return kCurveCubic;
    const KString& name = *sampler.Interpolations[index];
    if (name == "LINEAR")
        return kCurveLinear;
    if (name == "STEP")
        return kCurveConstant;
    if (name != "BEZIER")
        mLog.AddOnce(name, "Warning: this interpolation type is not supported: " + name +
                               " It will be interpreted as BEZIER.");
    return kCurveCubic;
}

} // namespace ozaplugins_200602
