#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"
#include "kbaselib/ktime.h"
#include "kfcurve/kfcurvenode.h"

#include <functional>

/// How the values of a node's layers make up the value of its property, and what one layer has to hold for a
/// wanted result.
///
/// Vectors have room for KFCurveNode::kMaxLayeredValues values. Outputs may be inputs too.
namespace ozaplugins_200602_KFCurve {

/// The arithmetic of a layer type. Types that do not exist leave results untouched.
struct KFCurveLayerRule {
    int LayerType = 0;
    int ValueCount = 0;    ///< rotations always have their three angles or four components
    int RotationOrder = 0; ///< of angles

    /// Whether this number of values can be composed; else what lies above takes no part.
    bool IsUsable() const;

    /// Lays the values above over those below.
    void Compose(double* result, const double* below, const double* above) const;

    /// The values that undo the given ones. Nothing undoes a factor 0, which stays 0.
    void Invert(double* result, const double* values) const;
};

/// The layers of a node at one time, and the value that they make up: the one rule for all who evaluate,
/// plot, solve or key layers.
///
/// A layer plays at the time of the one below it, or at what its own time warp makes of that. All that lies
/// above a layer is laid over it as its own type says. Layers with another number of values than the node
/// take no part, and a node with too many values has none.
class KFCurveLayerChain {
public:
    struct Layer {
        KFCurveNode* Node;
        double Values[KFCurveNode::kMaxLayeredValues];

        int GetId() const { return Node->GetLayerID(); }
    };
    using Filter = std::function<bool(const KFCurveNode& layer)>;

    /// The time is that of the first layer, whose own time warp is not applied. The filter chooses layers;
    /// without one, all take part.
    KFCurveLayerChain(KFCurveNode& node, KTime time, int* keyIndexHint = nullptr, bool candidate = false,
                      const Filter& filter = nullptr);

    const Layer* begin() const { return mLayers.begin(); }
    const Layer* end() const { return mLayers.end(); }

    /// The value of all layers together. Without layers, the result stays as it is.
    void Compose(double* result) const { Compose(result, 0); }

    /// What a layer, there or not, must hold for all to make up the target. Where another layer's factor is
    /// 0, nothing would: the layer keeps its value. At least one layer must take part.
    void Solve(double* result, const double* target, int layerId) const;

private:
    void Compose(double* result, int first) const;

    KArrayTemplate<Layer> mLayers{4};
};

/// The rotation order of angles that are a twist about X and a swing.
inline constexpr int kSphericalOrder = 12;

/// The row of KmEulerAxis for a node's rotation order.
const int* GetEulerAxes(int rotationOrder);

/// Whether the third turn of a rotation order is about its first axis again.
bool RepeatsFirstAxis(int rotationOrder);

/// KVNGetContinuousRotation for a node's rotation order. Of spherical angles, only the twist
/// about X may take whole turns.
bool GetContinuousAngles(double* result, const double* rotation, const double* reference, int rotationOrder);

// The same arithmetic with a node's layer type, number of values and rotation order. The forms for one layer
// type leave the node's aside; that for angles has them in the order XYZ.

void AddValuesAlongLayerType(KFCurveNode* layer, double* out, double* base, double* value);
void AddValuesAlongLayerType_KFCL_ADD(KFCurveNode* layer, double* out, double* base, double* value);
void AddValuesAlongLayerType_KFCL_EULER_XYZ(KFCurveNode* layer, double* out, double* base, double* value);
void AddValuesAlongLayerType_KFCL_MULT(KFCurveNode* layer, double* out, double* base, double* value);
void AddValuesAlongLayerType_KFCL_QUAT(KFCurveNode* layer, double* out, double* base, double* value);
void InverseValuesAlongLayerType(KFCurveNode* node, double* out, double* value);

// Lists of layer ids are in ascending order; ids without a layer are passed over. Null stands for all layers.

/// Lays the layers, from the given one on, over the values. Only the ids from an index on are regarded.
void KFCurve_CandidateEvaluateInLayersRecursive(KFCurveNode* layer, double* values, KTime time,
                                                KArrayTemplate<int>* layerIds, int index, int* keyIndexHint);

/// Finds the layers below and above the one that is to be solved.
void KFCurve_PrepareForSolving(KFCurveNode* node, KArrayTemplate<int>* layerIds, int layerId,
                               KArrayTemplate<KFCurveNode*>& below, KArrayTemplate<KFCurveNode*>& above);

/// What a layer must hold for these and it to make up the target. Angles come out next to the reference.
void KFCurve_CandidateSolveInLayers(KFCurveNode* node, double* result, double* target, KTime time,
                                    KArrayTemplate<KFCurveNode*>& below, KArrayTemplate<KFCurveNode*>& above,
                                    int layerId, int* keyIndexHint, double* reference);

/// The angles (XYZ) that turn the direction from the origin to one point into that to another. Always true.
bool AxisAlignmentInEulerAngle(double* origin, double* from, double* to, double* outAngles);

} // namespace ozaplugins_200602_KFCurve
