#pragma once

#include "kbaselib/knamemap.h"
#include "kbaselib/ktextfile.h"
#include "ozafilesdk/motion/kozaasfscene.h"

namespace ozaplugins_200602 {

/// An AMC file: what the bones of an ASF skeleton do, frame by frame. Without the skeleton, it only tells how
/// many frames there are.
class KOzaFileAcclaimAmc : public ozaplugins_200602_KBaselib::KTextFile {
public:
    explicit KOzaFileAcclaimAmc(bool messages = false);

    /// Fills in the rate, the start and the number of frames.
    bool ReadOptions(KStreamOptionsMotion* options);

    /// Makes the curves of the skeleton's bones, by their indexes; null for bones that the file does not
    /// move. The last key stands at the end.
    bool Read(const KOzaAsfScene& scene, const KStreamOptionsMotion& options, KOzaAsfScene::Curves& curves,
              KTime& end);

    /// The rate and the range are left out on request.
    void WriteHeader(const KOzaAsfScene& scene, bool writeRate, double rate, bool writeRange, int first,
                     int last);
    void WriteFrame(int number);
    /// The values are in centimetres and degrees.
    void WriteBone(const KOzaAsfScene& scene, const KOzaAsfNode& bone, const double* values);

private:
    struct Header {
        double Rate = 0.0;
        int First = 0;
        /// 0 without a valid range.
        std::int64_t RangeLength = 0;
    };
    /// What is known of a bone while frames are read.
    struct BoneMotion {
        int KeyCount = 0;
        /// The last frame that it was in.
        int Frame = -1;
        double Values[KOzaAsfNode::eDofCount] = {};
    };

    /// Leaves the file at the first line behind the header.
    bool ReadHeader(Header& header);
    void ReadRange(Header& header);
    /// A line with nothing but a number begins a frame. Others are left as they are.
    bool ReadFrameNumber(double& number);
    /// Calls the operation for each bone of each frame.
    template <typename BoneOperation>
    bool ReadFrames(const KStreamOptionsMotion& options, KTime& end, BoneOperation readBone);
    template <typename BoneOperation>
    bool ReadFrame(int frame, KTime time, double& nextNumber, BoneOperation readBone);
    void ReadValues(const KOzaAsfScene& scene, const KOzaAsfNode& bone, double* values);

    ozaplugins_200602_KBaselib::KNameMap<const KOzaAsfNode> mBones{true};
    KSdkVector<BoneMotion> mMotions;
};

} // namespace ozaplugins_200602
