#pragma once

namespace ozaplugins_200602 {

/// What a DXF file is read and written with.
class KStreamOptionsDxf {
public:
    /// What the reader makes one object of.
    enum EObjectDerivation : int { eByLayer = 0, eByEntity = 1, eByBlock = 2 };
};

} // namespace ozaplugins_200602
