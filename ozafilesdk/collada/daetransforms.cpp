/*
 * Answers how the turns of nodes translate between the SDK and documents: which extra turn a
 * camera or light has, which axis stands at which place and, the other way round, which rotation
 * order the places found in a document mean.
 */
#include "ozafilesdk/collada/daetransforms.h"

#include "ozafilesdk/attributes/kozalight.h"

namespace ozaplugins_200602 {

const KOzaVector4* DAE_GetPostRotation(const KOzaNodeAttribute* attribute) {
    static const KOzaVector4 kCamera{0, -90, 0, 0};
    static const KOzaVector4 kLight{-90, 0, 0, 0};
    switch (attribute ? attribute->GetAttributeType() : KOzaNodeAttribute::eUnidentified) {
    case KOzaNodeAttribute::eCamera:
        return &kCamera;
    case KOzaNodeAttribute::eLight:
        return static_cast<const KOzaLight*>(attribute)->GetLightType() == KOzaLight::ePoint ? nullptr
                                                                                             : &kLight;
    default:
        return nullptr;
    }
}

int DAE_GetRotationAxis(ERotationOrder order, int place) {
    return ozaplugins_200602_KBaselib::KmEulerAxis[2 * order][2 - place];
}

ERotationOrder ExtrapolateRotationOrder(const int* positions, int count) {
    if (count == 0)
        return eEulerXYZ;
    int places[3];
    // An axis without element gets the next free place: positions {-1, 4, -1} with a count of 5
    // become {5, 4, 6}, so the order sought has Y first, then X and Z.
    for (int axis = 0; axis < 3; ++axis)
        places[axis] = positions[axis] >= 0 ? positions[axis] : count++;

    const auto fits = [&](int order) {
        const auto getPlace = [&](int place) {
            return places[DAE_GetRotationAxis(static_cast<ERotationOrder>(order), place)];
        };
        return getPlace(0) < getPlace(1) && getPlace(1) < getPlace(2);
    };
    int order = eEulerXYZ;
    // eEulerZYX is not tested: it is the answer when no order before it fits.
    while (order < eEulerZYX && !fits(order))
        ++order;
    return static_cast<ERotationOrder>(order);
}

} // namespace ozaplugins_200602
