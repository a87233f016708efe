#pragma once

#include "kbaselib/karray.h"
#include "kfcurve/kfcurve.h"

/// Plotting: turning what a node's layers, time warp and tangents make of its value into plain keys.
///
/// It works on nodes whose values, at most KFCurveNode::kMaxLayeredValues, are in their own curve or in those
/// of their children.
namespace ozaplugins_200602_KFCurve {

class KFCurveNode;

/// What becomes of a plot, apart from its delivery to a destination. Of each pair, the first one wins.
inline constexpr unsigned kPlotResetLayers = 0x4;    ///< the span of the listed or all others changes nothing
inline constexpr unsigned kPlotRemoveLayers = 0x2;   ///< the listed ones; the object layer loses its keys
inline constexpr unsigned kPlotReplaceSpan = 0x8;    ///< the plot replaces the span of a layer's curves
inline constexpr unsigned kPlotReplaceCurves = 0x10; ///< the plot becomes the layer's curves

/// How a plot is reduced to the times of the source's keys, and how closely it then follows the source.
struct KSmartPlotOptions {
    bool smartPlot = false; ///< off, the plot keeps a key for each sample

    /// Keys get tangents of their own for each side where the slopes differ by more than the threshold, in
    /// value units per second.
    bool breakTangents = true;
    double slopeThreshold = 1.0;
    /// How far from a key its slopes are measured.
    KTime keyTimeTolerance{KTime::kTicksPerSecond / 120};

    /// Keys are added where values differ by more than the tolerance. Spans between keys are divided into
    /// that number of parts to find such places.
    bool increaseFidelity = true;
    double fidelityTolerance = 0.25;
    bool fidelityBreakTangents = true;
    int fidelitySubdivisions = 2;

    bool spareFlag = true;
    bool keepDensePlot = false; ///< answers all samples after all
};

/// The settings of a merge of layers.
struct KMergeLayerOptions {
    KTime start = kMinusInfinity;
    KTime stop = kPlusInfinity;
    KTime period{KTime::kTicksPerSecond / 30};
    KSmartPlotOptions smartPlotOptions;
};

/// Samples a node from start to stop, once a period and once behind the stop, and makes keys of the samples.
///
/// The samples are the node's value with all layers, or with those of the ascending list. With a source, they
/// are what the layer with layerId must hold for the node to have the source's value. The node's time warp is
/// applied when asked for, but not for a layer above it, which plays under it. Null options mean a key for
/// each sample.
///
/// A destination gets the resulting curves in place of its own; it may be the node. The flags say what else
/// happens to them and to the node's layers. A layer to be written to is created at its place, but not behind
/// the last one. Whole curves that the node gets back take its time warp's place, too, if that was applied.
///
/// Returns 1, or 0 with nothing changed: for a stop before the start, a period that is not positive, more
/// than kMaxSampleCount samples, a node that can't be plotted or a layer that can't be written to, also
/// because time warps of layers below it would make it play the keys at other times.
int KFCurve_PlotInLayers(KFCurveNode* node, KArrayTemplate<int>* layerIds, int layerId, unsigned int flags,
                         KTime start, KTime stop, KTime period, KFCurveNode* destination, KFCurveNode* source,
                         bool useTimeWarp, KSmartPlotOptions* options);

/// A position among the keys of one source curve.
struct KFCurveSmartMergeInfos {
    KFCurve* curve = nullptr;
    int keyIndex = 0;
};

/// The time of the first source key after the current time, or plus infinity. Each layer has
/// KFCurveNode::kMaxLayeredValues positions, which are moved on. The slots, when asked for, are the numbers
/// of the values that have a key then.
KTime GetNextSmartPlotTime(KTime* current, KFCurveSmartMergeInfos** infos, int layerCount,
                           KArrayTemplate<int>* slots);

/// Makes one stepped curve of a node's layers, whose keys must all be stepped, for each of its values.
///
/// The keys of the source from start to stop are kept, but changes within 1/120 second are put together. The
/// destination is a node of the same shape with curves. Without a key in the span, its curves get the value
/// at start as their default.
void KFCURVE_ConstantCurveMerge(KFCurveNode* destination, KFCurveNode* source, KTime start, KTime stop);

/// Whether a tree has keys, and all have one of the given interpolations (kCurveConstant and its kin).
bool KFCURVE_IsAllSameInterpolation(KFCurveNode* node, unsigned int interpolation, bool throughLayers);

/// The same for several trees: start with allMatch true and anyKey false. The result has no meaning.
int IsAllSameInterpolationRecursive(KFCurveNode* node, unsigned int interpolation, bool throughLayers,
                                    bool& allMatch, bool& anyKey);

} // namespace ozaplugins_200602_KFCurve
