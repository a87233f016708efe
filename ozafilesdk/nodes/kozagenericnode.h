#pragma once

#include "ozafilesdk/nodes/kozatakenodecontainer.h"

namespace ozaplugins_200602 {

class KOzaEntity;
class KOzaGenericNode;

/// Begins empty: every property is added by a reader or the application.
class KOzaGenericNodeProperties : public KOzaAnimatedHandler {
    K_DECLARE_CLASS(KOzaGenericNodeProperties, KOzaAnimatedHandler)
public:
    explicit KOzaGenericNodeProperties(KOzaGenericNode& owner);
    KOzaGenericNode* GetKOzaGenericNode();
};

/// Data of an application in a scene: an object outside the hierarchy that has nothing but user properties,
/// animated ones if need be.
///
/// The SDK manager creates and destroys generic nodes, whose names have no prefix.
class KOzaGenericNode : public KOzaTakeNodeContainer, private IKOzaReferrer {
public:
    KOzaGenericNode(KOzaSdkManager& manager, const char* name);
    ~KOzaGenericNode() override;
    KOzaGenericNode& operator=(const KOzaGenericNode&) = delete;
    void Destruct() override { mProperties->Destruct(); }

    /// Moves the node from its scene to another one, or to none. Always true.
    bool SetEntity(KOzaEntity* entity);
    KOzaEntity* GetEntity() const { return mEntity; }

    ENameSpace GetNameSpace() const override { return eGenericNameSpace; }
    KOzaGenericNodeProperties* GetPropertyHandler() override { return mProperties; }
    KString GetTypeName() override { return "GenericNode"; }
    KStringList GetTypeFlags() override { return {"GenericNode"}; }
    static int GetClassID() { return KOzaGenericNodeProperties::ClassId; }

    KError& GetError() { return mError; }
    int GetLastErrorID() const { return mError.GetLastErrorID(); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

private:
    /// The scene has gone.
    void ObjectDestroyed(KOzaManaged&) override { mEntity = nullptr; }

    KOzaEntity* mEntity = nullptr;
    KOzaGenericNodeProperties* mProperties;
    KError mError;
};

} // namespace ozaplugins_200602
