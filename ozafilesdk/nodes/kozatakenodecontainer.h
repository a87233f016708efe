#pragma once

#include "kbaselib/knamemap.h"
#include "kobject/kplughandle.h"
#include "ozafilesdk/nodes/kozaobject.h"
#include "ozafilesdk/nodes/kozapropertyhandler.h"
#include "ozafilesdk/nodes/kozatakenode.h"

#include <memory>
#include <span>

namespace ozaplugins_200602_KFCurve {
struct KFCurveEvent;
}

namespace ozaplugins_200602 {

class KOzaTakeNodeContainer;

/// The binding of a curve of the default take to one component of a property: what becomes the curve's
/// default value becomes the property's value.
class KOzaDefaultTakeCallback {
public:
    K_SDK_ALLOCATED
    KOzaDefaultTakeCallback(KProperty* property, int component, KFCurve* curve,
                            KOzaTakeNodeContainer* container)
        : mProperty(property), mComponent(component), mCurve(curve), mContainer(container) {}

    KProperty* mProperty;
    int mComponent;
    KFCurve* mCurve;
    KOzaTakeNodeContainer* mContainer;

private:
    friend class KOzaTakeNodeContainer;
    KOzaPlace mPlace;
};

/// An object that can be animated: a scene object with one take node for each take.
///
/// Take node 0 is the default take, whatever others are called. Its curves hold the values of the object's
/// properties, in both directions: a new default value of a curve goes into the property, a new default value
/// of a user property into the curves. Every later take node begins as a copy of it.
///
/// A derived class builds channels of its own in AddChannels, and its constructor ends with Init() and
/// PublishProperties(). Failures leave the error 0, with a text of their own, in the object given to the
/// constructor.
class KOzaTakeNodeContainer : public KOzaObject {
public:
    /// The error object belongs to the derived class.
    KOzaTakeNodeContainer(KOzaSdkManager& manager, const char* name, KError* error);
    ~KOzaTakeNodeContainer() override;

    /// Copies the names and all take nodes, and binds them to this object's properties.
    KOzaTakeNodeContainer& operator=(const KOzaTakeNodeContainer& other);

    /// Creates the take "Default" and makes it current.
    void Init();
    /// The same, without any take from before.
    void Reset();

    // Takes. Their names differ, with regard to case.

    /// Null when the object has that take already.
    KOzaTakeNode* CreateTakeNode(const char* name);
    /// The default take stays. When the current take goes, the one before it becomes current.
    bool RemoveTakeNode(int index);
    bool RemoveTakeNode(const char* name);

    /// Null when there is none, which is no failure. Of many takes, this costs no more than of few.
    KOzaTakeNode* FindTakeNode(const char* name) const;

    int GetTakeNodeCount() const { return mTakeNodes.GetCount(); }
    KOzaTakeNode* GetTakeNode(int index) const;
    const char* GetTakeNodeName(int index) const;
    /// Null while there is none.
    KOzaTakeNode* GetDefaultTakeNode() const { return mTakeNodes.GetAt(0); }

    KOzaTakeNode* GetCurrentTakeNode() const { return GetTakeNode(mCurrentTake); }
    const char* GetCurrentTakeNodeName() const { return GetTakeNodeName(mCurrentTake); }
    int GetCurrentTakeNodeIndex() const { return mCurrentTake; }
    /// A take that is missing makes the default take current.
    virtual bool SetCurrentTakeNode(int index);
    virtual bool SetCurrentTakeNode(const char* name);

    /// Widens the interval to the keys of the current take; false when there are none.
    virtual bool GetAnimationInterval(KTime& start, KTime& stop);

    /// Whether a take other than the default take has keys there; see KOzaTakeNode::GetKFCurve.
    bool IsChannelAnimated(const char* level1, const char* level2, const char* level3) const;
    bool IsChannelAnimated(const char* level1, const char* level2, const KDataType* type) const;

    /// Builds the object's channels in its first take node: those that its animatable properties do not have
    /// by then.
    virtual void AddChannels(KOzaTakeNode* takeNode);

    /// The curve that a take has for a source of this object, see KOzaConstraint; null for all other objects.
    virtual KFCurve* GetSourceCurve(KOzaObject*, EOzaSourceValue, const KOzaTakeNode*, int) {
        return nullptr;
    }

    // Properties and their channels.

    void FillPropertyList(void* list) override;
    void PropertyAdded(KOzaUserProperty* property) override;
    void PropertyRemoved(KOzaUserProperty* property) override;

    /// Shows the handler's new properties as user properties, and gives animatable ones their channels in
    /// every take. Call it after properties were added to the handler directly.
    void PublishProperties();

    /// The curve node of a property in a take: a child of the root, with one curve or one child for each
    /// component. Null for a property that is not animatable, and for one whose channel name is taken by the
    /// object itself (a user's "Visibility") or by another property ("bend" beside "Bend").
    ///
    /// The property may also belong to the node's attribute. Whoever brings the values or curves of
    /// properties and takes together finds them here, and nowhere else.
    KFCurveNode* FindPropertyChannel(const KProperty& property, const KOzaTakeNode& takeNode) const;

    struct KOzaPropertyName {
        ozaplugins_200602_KBaselib::HdlKObjectTemplate<KProperty> Property;
        KString Name;
    };
    /// Gives properties other names, and their channels in all takes with them. The list then has the names
    /// from before, for the way back.
    void ExchangePropertyNames(std::span<KOzaPropertyName> names);

    /// Builds the channel of a property, with the property's value. In the default take it is bound. Does
    /// nothing when there is one already or the name is taken.
    void CreateChannelsForProperty(KProperty* property, KOzaTakeNode* takeNode);
    /// Builds those of all animatable properties of the handler, whose names differ, in a take node that has
    /// no channels yet: no search for each of them.
    void CreateChannelsOfHandler(KOzaTakeNode* emptyTakeNode);

    /// Binds a curve of the default take to one component of a property, until the curve or the property is
    /// destroyed. Nothing happens when one of them is null.
    void RegisterDefaultTakeCallback(KProperty* property, int component, KFCurve* curve);
    /// Sets the pointer to null.
    void UnregisterDefaultTakeCallback(KOzaDefaultTakeCallback*& callback);
    void UnregisterAllDefaultTakeCallback();
    /// Ends all bindings of a property.
    void UnbindProperty(const KProperty& property);

    /// Binds all properties of FillPropertyList, those of the attribute included, to the curves that the
    /// default take has now, and gives them the values of these curves. A property whose value only has more
    /// digits keeps it. Run it whenever curves of the default take were replaced.
    void BindDefaultTake();

    /// A user property has a new default value: brings it into the current and the default take.
    void PropertyDefaultValueChanged(KOzaUserProperty* property);
    void PropertyDefaultValueChanged(KProperty* property);

    /// Brings the values of all properties into the default take. Call it after properties were read from a
    /// file.
    void UpdateDefaultTakeFromProperties();

protected:
    /// Whether the object keeps a channel of that name for itself, so that no property of the handler but its
    /// own gets it. The name is compared without regard to case.
    virtual bool IsChannelReserved(const char* name, const KProperty& property) const;

    void HandlerPropertyRemoved(KProperty* property, bool wasPublished) override;

    /// Leaves the message with error 0.
    void SetTakeError(const char* message) const;

private:
    friend class KOzaTakeNode;

    static void DefaultTakeValueChangedCallback(KFCurve* curve,
                                                ozaplugins_200602_KFCurve::KFCurveEvent* event,
                                                void* callback);
    void AddTakeNode(KOzaTakeNode* takeNode);
    void DeleteTakeNode(KOzaTakeNode* takeNode);
    void DeleteTakeNodes();
    void ListName(KOzaTakeNode& takeNode);
    void UnlistName(const KOzaTakeNode& takeNode);
    KArrayTemplate<KProperty*> ListAnimatableProperties();
    /// What a take without tree has in place of a property's curves; null when it has none for it.
    KOzaRestCurves::Channel* FindRestChannel(const KProperty& property, const KOzaTakeNode& takeNode) const;
    void UnbindRestCurves(const KProperty* property);
    void UpdateChannel(KProperty& property, const KOzaTakeNode& takeNode);
    void FillChannel(KProperty& property, KFCurveNode& channel, const KOzaTakeNode& takeNode);
    void BindChannel(KProperty& property, KFCurveNode& channel);
    void AnimateProperty(KProperty& property);
    bool IsBound(const KProperty& property) const;

    ozaplugins_200602_KBaselib::KSequence<KOzaTakeNode> mTakeNodes;
    /// Null while the takes are few.
    mutable std::unique_ptr<ozaplugins_200602_KBaselib::KNameMap<KOzaTakeNode>> mTakesByName;
    KOzaOrderedList<KOzaDefaultTakeCallback, &KOzaDefaultTakeCallback::mPlace> mCallbacks;
    int mCurrentTake = -1;
    KError* mError;
};

/// The property handler of an animated object: the base of all their handlers.
class KOzaAnimatedHandler : public KOzaPropertyHandler {
public:
    explicit KOzaAnimatedHandler(KOzaTakeNodeContainer& owner) : mOwner(owner) {}
    ~KOzaAnimatedHandler() override { DestructOnce(); }

    KOzaObject* GetKOzaObject() override { return &mOwner; }
    void DefaultValueChanged(KOzaUserProperty* property) override {
        mOwner.PropertyDefaultValueChanged(property);
    }

protected:
    KOzaTakeNodeContainer& mOwner;
};

/// The number of curves that a property takes: one for each of its components, four at most.
int GetCurveCount(const KProperty& property);

/// The curve of one of so many components; a channel of one has its curve itself.
KFCurve* GetComponentCurve(const KFCurveNode& channel, int component, int count);

/// Gives a curve a default value of which its listeners do not hear.
void SetValueQuietly(KFCurve* curve, double value);

/// Gives the curves of a channel the value of a property as their default value. Nobody hears of it.
void UpdateDefaultValuesWithProperty(KFCurveNode* channel, KProperty* property);

/// The name of a property's channel: "T", "R" and "S" for the local translation, rotation and scaling,
/// "Alpha" for "Texture alpha", else the name itself.
KString GetEffectivePropertyName(const char* name);

/// Another name for a property whose name belongs to another one, perhaps in another case: channels are found
/// without regard to it. It ends with a digit for each character, 1 for capitals, so that all names get one
/// of their own.
KString GetPropertyNameWithCase(const KString& name);

} // namespace ozaplugins_200602
