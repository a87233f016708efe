/*
 * Writes an HTR file: header, hierarchy, base positions, then the animation of one segment after
 * the other. ConvertBasePosition first gives the joints new axes and takes their base from the
 * default take. WriteMotion then samples the frames, and ConvertAnimation stores each joint as its
 * difference from that base. The file wants the data by segment while sampling goes by time, so a
 * buffer holds the whole animation before printing starts.
 */
#include "ozafilesdk/motion/kozawritermotionanalysishtr.h"

#include "ozafilesdk/motion/kozareadermotionanalysishtr.h"
#include "ozafilesdk/motion/kozaskeletonnodes.h"
#include "ozafilesdk/scene/kozalimitsutilities.h"
#include "ozafilesdk/scene/kozapose.h"

#include <algorithm>
#include <cmath>

namespace ozaplugins_200602 {

using namespace ozaplugins_200602_KBaselib;

namespace {

constexpr double kMillimetresPerCentimetre = 10.0;

/// Whether all rows but the last column are the same but for rounding.
bool IsNear(const KmRow* a, const KmRow* b) {
    return std::equal(a, a + 4, b, [](const KmRow& x, const KmRow& y) { return KVNIsNear(x, y, 3); });
}

} // namespace

KOzaFileMotionAnalysisHtr* KOzaWriterMotionAnalysisHtr::CreateFileObject(const char* fileName) {
    return OpenMotionFile<KOzaFileMotionAnalysisHtr>(fileName, "w");
}

void KOzaWriterMotionAnalysisHtr::SetWriteOptions(KStreamOptionsMotion& options) {
    options.SetOption(KStreamOptionsMotion::kExportFromGlobalPosition, kOptionOff);
    options.SetOption(KStreamOptionsMotion::kExportRequireSingleRootNode, kOptionOn);
}

bool KOzaWriterMotionAnalysisHtr::WriteMotion(KOzaScene& scene, KStreamOptionsMotion& options) {
    KOzaNode* root = FindFigure(scene, options, "HTR", "Can not find root node.");
    if (!root)
        return false;
    KOzaNode& holder = GetFigureTop(scene, *root, options);
    KOzaFigureSampler figure(holder, CollectFigureJoints(*root, IsEndSite));
    KSdkVector<KString> names;
    for (int i = 0; i < figure.GetCount(); ++i)
        names.push_back(figure.GetNode(i)->GetNameWithoutNameSpacePrefix());
    if (!CheckWrittenNames(names, "HTR", "", "#", options))
        return false;
    // This comes before the frame loop because it sets the figure's axes; base and frames must be
    // told in the same axes for their difference to mean anything.
    const KSdkVector<Segment> segments =
        ConvertBasePosition(figure, KOzaReaderMotionAnalysisHtr::RetrieveRestPose(scene, holder));

    // Files have one segment after the other, so all frames wait for their turn.
    const int frameCount = options.GetFrameCount();
    const KTime period = options.GetFramePeriod();
    KSdkVector<Frame> frames;
    // Multiplied in 64 bits, since an int would overflow: 100000 frames of 30000 segments make
    // 3000000000 entries.
    const std::uint64_t size = std::uint64_t(frameCount) * segments.size();
    if (size > frames.max_size())
        return Fail(eUnidentifiedError, "Out of memory");
    frames.reserve(size);
    for (int frame = 0; frame < frameCount; ++frame) {
        // Sampling takes the first half of the progress, and WriteAnimation goes on from 50.
        if (frame % 64 == 0)
            options.ProgressCallback(nullptr, "Converting HTR nodes", 50.0f * frame / frameCount);
        if (!figure.Sample(options.GetStart() + period * frame))
            return false;
        // Joint i of a frame lands at frame * segments.size() + i, the layout WriteAnimation steps
        // through. Segments and joints share their indices.
        for (int i = 0; i < figure.GetCount(); ++i)
            frames.push_back(ConvertAnimation(segments[i], figure.GetLocal(i)));
    }

    // The header takes the rate as a whole number, so 29.97 frames per second are written as 30.
    mFile->PrintHeader(figure.GetCount(), frameCount,
                       static_cast<int>(std::lround(1.0 / period.GetSecondDouble())));
    WriteSegments(figure, segments);
    WriteAnimation(segments, frames, options);
    return true;
}

// A childless node without motion is still a joint if its rotation limits are automatic or its
// axis has a length of its own. A length of 5 makes it a joint; 0 or 1 tells nothing.
bool KOzaWriterMotionAnalysisHtr::IsEndSite(const KOzaNode& node) {
    if (node.GetChildCount() > 0 || HasMotion(node))
        return false;
    const KOzaLimitsUtilities limits(node.GetLimits());
    // Some files don't keep the length, and then it is 1.
    const double length = limits.GetAxisLength();
    return !limits.GetAuto(KOzaLimitsUtilities::eRotation) && (length == 0.0 || length == 1.0);
}

/// Turns the joints until their bones lie along Y, and answers how they then stand in the default take.
KSdkVector<KOzaWriterMotionAnalysisHtr::Segment>
KOzaWriterMotionAnalysisHtr::ConvertBasePosition(KOzaFigureSampler& figure, const KOzaPose* restPose) {
    KgeRMatrix toX;
    KmRi(toX, GetBoneAxes({0, 1, 0, 0}));
    KSdkVector<KOzaVector4> ends;
    for (int i = 0; i < figure.GetCount(); ++i) {
        KOzaNode& node = *figure.GetNode(i);
        // Kept for the second loop, which takes the bone's length from it.
        ends.push_back(GetBoneEnd(node));
        const KOzaVector4 angles = KOzaLimitsUtilities(node.GetLimits()).GetRotationAxis();
        KgeRMatrix axes;
        KmXYZtoR(axes, angles[0], angles[1], angles[2]);
        KmRR(axes, axes, toX);
        // The axes of the whole figure are set before it is sampled: a joint is seen from the one
        // above, so a change to the upper axes alters the lower matrix too.
        figure.SetAxes(i, axes);
    }
    figure.SampleDefault();

    KSdkVector<Segment> segments;
    for (int i = 0; i < figure.GetCount(); ++i) {
        Segment segment{figure.GetNode(i)->GetNameWithoutNameSpacePrefix(), figure.GetLocal(i),
                        figure.GetPoint(i, ends[i]).Length() * kMillimetresPerCentimetre};
        // An import knows the base position to the last digit, while the figure is the same.
        const int index = restPose ? restPose->Find(segment.Name) : -1;
        // The pose matrix replaces the sampled one only if it is local and agrees with it but for
        // rounding. A pose that no longer fits the figure is passed over. The test must come
        // before the scaling below, as the pose is not in millimetres.
        if (index >= 0 && restPose->IsLocalMatrix(index) && IsNear(restPose->GetMatrix(index), segment.Base))
            KmMset(segment.Base, restPose->GetMatrix(index));
        // Only the row with the translation is scaled; the rotation rows have no unit.
        KVNScale(segment.Base[3], segment.Base[3], kMillimetresPerCentimetre, 3);
        segments.push_back(segment);
    }
    return segments;
}

// The rotation is what is left of local once the base's rotation is taken out, so a joint at its
// base gives zero angles.
KOzaWriterMotionAnalysisHtr::Frame KOzaWriterMotionAnalysisHtr::ConvertAnimation(const Segment& segment,
                                                                                 const KgeAMatrix& local) {
    KgeRMatrix rotation;
    double angles[3];
    KmRtoVord(angles, KmRiR(rotation, segment.Base, local), 0);
    Frame frame;
    for (int i = 0; i < 3; ++i) {
        // Base is in millimetres already and local is not: 12 cm against a base of 100 mm gives 12
        // * 10 - 100 = 20.
        frame.T[i] = static_cast<float>(local[3][i] * kMillimetresPerCentimetre - segment.Base[3][i]);
        frame.R[i] = static_cast<float>(angles[i]);
    }
    return frame;
}

void KOzaWriterMotionAnalysisHtr::WriteSegments(const KOzaFigureSampler& figure,
                                                const KSdkVector<Segment>& segments) {
    mFile->PrintHierarchyHeader();
    for (int i = 0; i < figure.GetCount(); ++i) {
        const int parent = figure.GetParent(i);
        // The top joint has a negative parent index and is printed with a null parent name.
        mFile->PrintHierarchy(segments[i].Name, parent < 0 ? nullptr : segments[parent].Name.ToChars());
    }
    mFile->PrintBasePositionHeader();
    for (const Segment& segment : segments) {
        double angles[3];
        KmRtoVord(angles, segment.Base, 0);
        mFile->PrintBasePosition(segment.Name, segment.Base[3], angles, segment.BoneLength);
    }
}

void KOzaWriterMotionAnalysisHtr::WriteAnimation(const KSdkVector<Segment>& segments,
                                                 const KSdkVector<Frame>& frames,
                                                 const KStreamOptionsMotion& options) {
    for (std::size_t i = 0; i < segments.size(); ++i) {
        options.ProgressCallback(nullptr, "Writing HTR nodes", 50.0f + 50.0f * i / segments.size());
        mFile->PrintAnimationHeader(segments[i].Name);
        int number = 0;
        // Steps from one frame to the next for the same segment: with three segments, segment 1
        // reads entries 1, 4, 7 and so on. Without frames only the segment headers are printed.
        for (std::size_t frame = i; frame < frames.size(); frame += segments.size())
            mFile->PrintAnimation(++number, frames[frame].T, frames[frame].R);
    }
    mFile->PrintFooter();
}

} // namespace ozaplugins_200602
