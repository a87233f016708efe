#pragma once

#include "ozafilesdk/io/kstreamoptionsbase.h"

namespace ozaplugins_200602 {

/// What a DXF file is read and written with.
class KStreamOptionsDxf : public KStreamOptionsBase {
    K_DECLARE_CLASS(KStreamOptionsDxf, KStreamOptionsBase)
public:
    /// What the reader makes one object of.
    enum EObjectDerivation : int { eByLayer = 0, eByEntity = 1, eByBlock = 2 };

    KStreamOptionsDxf() { Reset(); }
    void Reset() override;

    // For the reader.

    void SetObjectDerivation(EObjectDerivation derivation) { SetOption(kObjectDerivation, derivation); }
    EObjectDerivation GetObjectDerivation() const { return EObjectDerivation(GetOption(kObjectDerivation)); }
    void SetWeldVertices(bool weld) { SetOption(kWeldVertices, weld); }
    bool GetWeldVertices() const { return GetOption(kWeldVertices) > 0; }
    void SetCreateRootNode(bool create) { SetOption(kCreateReferenceNode, create); }
    bool GetCreateRootNode() const { return GetOption(kCreateReferenceNode) > 0; }

    // For the writer.

    void SetTriangulateMesh(bool triangulate) { SetOption(kForceTriangulation, triangulate); }
    bool GetTriangulateMesh() const { return GetOption(kForceTriangulation) > 0; }
    void SetBakeDeformations(bool bake) { SetOption(kEvaluateDeformations, bake); }
    bool GetBakeDeformations() const { return GetOption(kEvaluateDeformations) > 0; }
};

/// New options, which the caller releases with Destroy.
KStreamOptionsDxf* KStreamOptionsDxfCreate();

} // namespace ozaplugins_200602
