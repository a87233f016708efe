/*
 * Builds a transform or joint with random channels, optional pivots, a random rotation order and
 * animation on top. Each number comes from one generator with a fixed seed, so the same calls in
 * the same order give the same scene, and an added or dropped draw changes all that follow.
 */
#pragma once

#include "host/api/mfnanimcurve.h"

#include <random>
#include <string>

/// Adds nodes to a scene of the host that stand and move in every way that transforms can.
template <typename Scene> class RandomNodes : public Scene {
protected:
    // The smallest random number gives low, the largest gives high, and the rest lie evenly
    // between.
    double Pick(double low, double high) {
        return low + (high - low) * double(random()) / double(std::mt19937::max());
    }
    void SetVector(const char* node, const char* attribute, double low, double high) {
        for (unsigned axis = 0; axis < 3; ++axis)
            Scene::FindPlug(node, attribute).child(axis).setValue(Pick(low, high));
    }

    /// A node with any rotation order and keys on one axis of each channel.
    void MakeRandomNode(const char* type, const char* name, const char* parent, bool hasPivots = true) {
        Scene::Make(type, name, parent);
        SetVector(name, "translate", -3, 3);
        if (hasPivots)
            for (const char* place :
                 {"rotatePivot", "rotatePivotTranslate", "scalePivot", "scalePivotTranslate"})
                SetVector(name, place, -3, 3);
        SetVector(name, "rotate", -3, 3);
        SetVector(name, "rotateAxis", -3, 3);
        SetVector(name, "scale", 0.5, 2);
        Scene::FindPlug(name, "rotateOrder").setValue(int(random() % 6));
        if (std::string(type) == "joint") {
            SetVector(name, "jointOrient", -3, 3);
            // Only a joint below a joint takes the scale of its parent to undo it, so the parent
            // has to be made first.
            if (parent && Scene::Find(parent).hasFn(MFn::kJoint))
                Scene::Connect(Scene::FindPlug(parent, "scale"), Scene::FindPlug(name, "inverseScale"));
        }
        for (const char* channel : {"translate", "rotate", "scale"}) {
            // Keys at 0, 1 and 2 seconds take over one axis; the other two keep the values set
            // above.
            MFnAnimCurve curve;
            curve.create(Scene::FindPlug(name, channel).child(random() % 3));
            for (int second = 0; second < 3; ++second)
                curve.addKey(MTime(second, MTime::kSeconds), Pick(0.5, 2));
        }
    }

    std::mt19937 random{7};
};
