#pragma once

#include "kbaselib/ktime.h"
#include "ozafilesdk/media/kozamediahandler.h"

namespace ozaplugins_200602 {

class KOzaVideoProperties;

/// An image or film file, which textures and lights show: a texture, or the node of a light, has its clip as
/// a source.
///
/// A file name that is set on the clip, or on one of those that show it, reaches all of them. The SDK manager
/// creates and destroys clips.
class KOzaVideo : public KOzaTakeNodeContainer {
public:
    enum EInterlaceMode : int {
        eNotInterlaced = 0,
        eFields = 1,
        eHalfFrameEven = 2,
        eHalfFrameOdd = 3,
        eFullFrameEven = 4,
        eFullFrameOdd = 5,
        eFullFrameEvenOdd = 6,
        eFullFrameOddEven = 7,
    };
    enum EAccessMode : int { eDisk = 0, eMemory = 1, eDiskAsync = 2 };

    KOzaVideo(KOzaSdkManager& manager, const char* name);
    ~KOzaVideo() override;
    KOzaVideo& operator=(const KOzaVideo&) = delete;
    void Destruct() override;

    /// The clip of a texture or of a light's node: of several the last one, whose file name it got when they
    /// were connected, and will get when they are read from a file. Null when there is none.
    static KOzaVideo* FindClipOf(KOzaObject& user);

    /// No mipmaps, and the image in its original format, whose name is not known.
    void Init();
    /// The same, without any take from before. File names and properties stay.
    void Reset();

    ENameSpace GetNameSpace() const override { return eVideoNameSpace; }
    KOzaPropertyHandler* GetPropertyHandler() override;
    KString GetTypeName() override { return "Clip"; }
    KStringList GetTypeFlags() override { return {"Clip"}; }
    static int GetClassID();

    // The file. Null and empty names are refused with false.

    /// Another name than before ends the relative one.
    bool SetFileName(const char* name);
    /// Null until there is one.
    const char* GetFileName() const;
    bool SetRelativeFileName(const char* name);
    const char* GetRelativeFileName() const { return mRelativeFileName; }

    /// Whether an embedded file is the image as it was, not a converted one; then its name.
    void SetOriginalFormat(bool isOriginal) { mOriginalFormat = isOriginal; }
    bool GetOriginalFormat() const { return mOriginalFormat; }
    void SetOriginalFilename(const char* name) {
        if (name)
            mOriginalFilename = name;
    }
    const char* GetOriginalFilename() const { return mOriginalFilename; }
    void ImageTextureSetMipMap(bool useMipMap) { mMipMap = useMipMap; }
    bool ImageTextureGetMipMap() const { return mMipMap; }

    // How it plays. Sizes and rate are set through the properties.

    double GetFrameRate() const;
    int GetLastFrame() const;
    int GetWidth() const;
    int GetHeight() const;
    void SetStartFrame(int frame);
    int GetStartFrame() const;
    void SetStopFrame(int frame);
    int GetStopFrame() const;
    void SetPlaySpeed(double speed);
    double GetPlaySpeed() const;
    void SetOffset(KTime offset);
    KTime GetOffset() const;
    void SetFreeRunning(bool freeRunning);
    bool GetFreeRunning() const;
    void SetLoop(bool loop);
    bool GetLoop() const;
    void SetInterlaceMode(EInterlaceMode mode);
    EInterlaceMode GetInterlaceMode() const;
    void SetAccessMode(EAccessMode mode);
    EAccessMode GetAccessMode() const;
    /// Plays as another clip does.
    void CopyPlayback(const KOzaVideo& other);
    /// Shows the same file as another clip, in the same way.
    void CopyContent(const KOzaVideo& other);

    /// All clips share one error object.
    KError& GetError() { return smError; }
    int GetLastErrorID() const { return smError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return smError.GetLastErrorString(); }

private:
    friend class KOzaVideoProperties;

    void ConnectedTo(KOzaPropertyHandler& user);
    void TellFileName(KOzaPropertyHandler& user);

    static KError smError;

    KOzaVideoProperties* mProperties;
    KString mRelativeFileName;
    KString mOriginalFilename;
    bool mOriginalFormat = true;
    bool mMipMap = false;
};

class KOzaVideoProperties : public KOzaMediaHandler {
    K_DECLARE_CLASS(KOzaVideoProperties, KOzaMediaHandler)
    KString mPath;

public:
    explicit KOzaVideoProperties(KOzaVideo& owner);
    KOzaVideo* GetKOzaVideo();

    K_DECLARE_PROPERTY(double, FrameRate)
    K_DECLARE_PROPERTY(int, LastFrame)
    K_DECLARE_PROPERTY(int, Width)
    K_DECLARE_PROPERTY(int, Height)
    /// The text lives here; the property only points at it. Setting it tells those that show the clip.
    ozaplugins_200602_KBaselib::KPropertyTemplate<const char*> Path;
    virtual void PathSet(const char* path);
    virtual const char* PathGet() { return mPath.IsEmpty() ? nullptr : mPath.ToChars(); }
    K_DECLARE_PROPERTY(int, StartFrame)
    K_DECLARE_PROPERTY(int, StopFrame)
    K_DECLARE_PROPERTY(double, PlaySpeed)
    K_DECLARE_PROPERTY(KTime, Offset)
    K_DECLARE_PROPERTY(KOzaVideo::EInterlaceMode, InterlaceMode)
    K_DECLARE_PROPERTY(bool, FreeRunning)
    K_DECLARE_PROPERTY(bool, Loop)
    K_DECLARE_PROPERTY(KOzaVideo::EAccessMode, AccessMode)

    const char* InterlaceModeAsString(KOzaVideo::EInterlaceMode mode);
    const char* AccessModeAsString(KOzaVideo::EAccessMode mode);

protected:
    void ConnectedTo(KOzaPropertyHandler& user) override { GetKOzaVideo()->ConnectedTo(user); }
};

} // namespace ozaplugins_200602
