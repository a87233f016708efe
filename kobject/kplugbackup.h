#pragma once

#include "kobject/kplug.h"

namespace ozaplugins_200602_KBaselib {

class KProperty;
class KPropertyInfo;

/// One recorded connection. It holds handles, so that plugs which are gone by the time of the restoration are
/// passed over, and enough of a property to make it again.
struct KConnectionExt {
    /// Fills the record; the property, when there is one, is the one that the record can make again.
    void Init(KPlug* plug, kConnectionType type, KPlug* secondPlug, KProperty* property);
    void Release();

    /// The property that the record concerns, made again when it is gone; null without its owner.
    KProperty* GetOrMakeProperty() const;

    HdlKPlug Plug;
    kConnectionType Type;
    HdlKPlug SecondPlug;
    /// Null when the record concerns no property; owned otherwise.
    KPropertyInfo* PropertyInfo;
    HdlKObject PropertyOwner;
    HdlKPlug ReferenceProperty;
    /// What a list of objects needs besides; a class of K_CLASS_NONE for other properties.
    int ListClassId;
    int ListContentValue;
    KPlug::kDirection ListDirection;
    KPlug::kType ListPlugType;
};

/// The recorded connections of a plug, or of an object and all its properties.
class KConnectionListExt {
public:
    K_SDK_ALLOCATED

    KConnectionListExt() = default;
    ~KConnectionListExt() { Clear(); }
    KConnectionListExt(const KConnectionListExt&) = delete;
    KConnectionListExt& operator=(const KConnectionListExt&) = delete;

    int GetCount(kConnectionSide side) const { return mRecords[side].GetCount(); }
    const KConnectionExt& Get(kConnectionSide side, int index) const { return mRecords[side][index]; }

    void InsertAt(kConnectionSide side, int index, KPlug* plug, kConnectionType type, KPlug* secondPlug,
                  KProperty* property);
    void RemoveAt(kConnectionSide side, int index);
    void Clear();
    void Swap(KConnectionListExt& other);

    void InsertSrcAt(int index, KPlug* plug, kConnectionType type, KPlug* secondPlug, KProperty* property) {
        InsertAt(kSrcSide, index, plug, type, secondPlug, property);
    }
    void AddSrc(KPlug* plug, kConnectionType type, KPlug* secondPlug, KProperty* property) {
        InsertAt(kSrcSide, GetCount(kSrcSide), plug, type, secondPlug, property);
    }
    void RemoveSrcAt(int index) { RemoveAt(kSrcSide, index); }
    void InsertDstAt(int index, KPlug* plug, kConnectionType type, KPlug* secondPlug, KProperty* property) {
        InsertAt(kDstSide, index, plug, type, secondPlug, property);
    }
    void AddDst(KPlug* plug, kConnectionType type, KPlug* secondPlug, KProperty* property) {
        InsertAt(kDstSide, GetCount(kDstSide), plug, type, secondPlug, property);
    }
    void RemoveDstAt(int index) { RemoveAt(kDstSide, index); }

private:
    KArrayTemplate<KConnectionExt> mRecords[2];
};

} // namespace ozaplugins_200602_KBaselib
