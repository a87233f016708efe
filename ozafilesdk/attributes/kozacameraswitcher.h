#pragma once

#include "kbaselib/kstringlist.h"
#include "ozafilesdk/nodes/kozanodeattribute.h"

namespace ozaplugins_200602 {

/// Tells which camera shows the scene, and when. Every scene has one, on its hidden node "Camera Switcher".
///
/// It knows the cameras by name, and in each take of its node the curve "Camera Index" holds the number of
/// the active one, counted from 1.
class KOzaCameraSwitcher : public KOzaNodeAttribute {
public:
    explicit KOzaCameraSwitcher(KOzaSdkManager& manager) : KOzaNodeAttribute(manager) {}
    /// Appends the other one's names.
    KOzaCameraSwitcher& operator=(const KOzaCameraSwitcher& other);
    K_DECLARE_NODE_ATTRIBUTE(KOzaCameraSwitcher, eCameraSwitcher)

    void AddCameraName(const char* name);
    /// Null when out of range.
    const char* GetCameraName(unsigned index) const { return mCameraNames.GetStringAt(index); }
    unsigned GetCameraNameCount() const { return mCameraNames.GetCount(); }
    /// Before the names are read from a file.
    void ClearCameraNames() { mCameraNames.Clear(); }

    /// That of the default take; 0 while the switcher is on no node.
    int GetDefaultCameraIndex() const;
    void SetDefaultCameraIndex(int index);

    void AddChannels(KOzaTakeNode* takeNode) override;
    void RemoveChannels(KOzaTakeNode* takeNode) override;

private:
    KStringList mCameraNames;
};

} // namespace ozaplugins_200602
