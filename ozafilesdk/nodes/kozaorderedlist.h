#pragma once

#include "kbaselib/karray.h"
#include "kbaselib/knamespaces.h"

namespace ozaplugins_200602 {

/// Where an object stands in an ordered list. An object has one for each list that it may stand in.
class KOzaPlace {
private:
    template <typename T, KOzaPlace T::*Place> friend class KOzaOrderedList;
    int mPosition = -1;
};

/// Objects in the order in which they were added. Finding, adding and removing one takes the same time
/// however long the list is. The list does not own them.
///
/// A removed object leaves a hole: at an end it closes at once, elsewhere when an index is next asked for. So
/// removing many objects, in any order, costs what one pass does, unless each is looked up by its index.
template <typename T, KOzaPlace T::*Place> class KOzaOrderedList {
public:
    int GetCount() const { return mItems.GetCount() - mFirst - mHoleCount; }

    bool Contains(const T* object) const {
        return object && mItems.ValidateIndex(GetPosition(object)) && mItems[GetPosition(object)] == object;
    }

    /// False when no memory is left or the object is there already.
    bool Add(T* object) {
        if (!object || Contains(object))
            return false;
        const int position = mItems.Add(object);
        if (position < 0)
            return false;
        (object->*Place).mPosition = position;
        return true;
    }

    /// False when the object is not in the list.
    bool Remove(T* object) {
        if (!Contains(object))
            return false;
        mItems[GetPosition(object)] = nullptr;
        (object->*Place).mPosition = -1;
        ++mHoleCount;
        CloseEnds();
        return true;
    }

    /// Null outside the list.
    T* GetAt(int index) const {
        if (index < 0 || index >= GetCount())
            return nullptr;
        CloseHoles();
        return mItems[mFirst + index];
    }
    T* GetFirst() const { return GetCount() > 0 ? mItems[mFirst] : nullptr; }
    T* GetLast() const { return GetCount() > 0 ? mItems.GetLast() : nullptr; }

    /// -1 for an object that is not in the list.
    int GetIndex(const T* object) const {
        if (!Contains(object))
            return -1;
        CloseHoles();
        return GetPosition(object) - mFirst;
    }

    /// The list must not change while it is walked in this way.
    T* const* begin() const {
        CloseHoles();
        return mItems.begin() + mFirst;
    }
    T* const* end() const {
        CloseHoles();
        return mItems.end();
    }

private:
    static int GetPosition(const T* object) { return (object->*Place).mPosition; }

    void CloseEnds() {
        for (; mItems.GetCount() > mFirst && !mItems.GetLast(); --mHoleCount)
            mItems.SetCount(mItems.GetCount() - 1);
        for (; mFirst < mItems.GetCount() && !mItems[mFirst]; --mHoleCount)
            ++mFirst;
        if (mFirst == mItems.GetCount()) {
            mItems.Clear();
            mFirst = 0;
        }
    }

    void CloseHoles() const {
        // What is missing in front only costs room until it makes up half of the items.
        if (mHoleCount == 0 && mFirst <= mItems.GetCount() / 2)
            return;
        int count = 0;
        for (T* object : mItems) {
            if (object) {
                (object->*Place).mPosition = count;
                mItems[count++] = object;
            }
        }
        mItems.SetCount(count);
        mFirst = 0;
        mHoleCount = 0;
    }

    mutable KArrayTemplate<T*> mItems;
    /// The items before it are gone, and are no holes.
    mutable int mFirst = 0;
    mutable int mHoleCount = 0;
};

} // namespace ozaplugins_200602
