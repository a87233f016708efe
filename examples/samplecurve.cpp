// Makes an animation curve of three keys and prints its value at every tenth of a second.

#include "kfcurve/kfcurve.h"

#include <cstdio>

using namespace ozaplugins_200602_KFCurve;

int main() {
    // A ball leaves the ground, and is back on it after a second: the curve finds its own slopes.
    const struct {
        double Seconds;
        float Height;
    } keys[] = {{0.0, 0.0f}, {0.5, 1.2f}, {1.0, 0.0f}};

    KFCurve height;
    KTime time;
    for (const auto& key : keys) {
        time.SetSecondDouble(key.Seconds);
        height.KeySet(height.KeyGetCount(), time, key.Height, kCurveCubic, kTangeantAuto);
    }

    for (int tenth = 0; tenth <= 10; ++tenth) {
        time.SetSecondDouble(tenth / 10.0);
        std::printf("%.1f s  %.3f\n", tenth / 10.0, height.Evaluate(time));
    }
}
