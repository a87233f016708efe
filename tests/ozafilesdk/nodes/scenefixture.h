#pragma once

#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace ozaplugins_200602 {

/// A manager for each test.
class SceneTest : public testing::Test {
protected:
    ~SceneTest() override { mManager->DestroyKOzaSdkManager(); }

    KOzaNode* CreateNode(const char* name, KOzaNode* parent = nullptr) {
        KOzaNode* node = mManager->CreateKOzaNode(name);
        if (parent) {
            EXPECT_TRUE(parent->AddChild(node));
        }
        return node;
    }

    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
};

class SwatchProperties : public KOzaAnimatedHandler {
    K_DECLARE_CLASS(SwatchProperties, KOzaAnimatedHandler)
public:
    explicit SwatchProperties(KOzaTakeNodeContainer& owner);

    K_DECLARE_PROPERTY(int, Grade)
};

/// An animated object of any kind, with one colour and one number.
class Swatch : public KOzaTakeNodeContainer {
public:
    Swatch(KOzaSdkManager& manager, const char* name, ENameSpace nameSpace = eMaterialNameSpace)
        : KOzaTakeNodeContainer(manager, name, &mError), mProperties(new SwatchProperties(*this)),
          mNameSpace(nameSpace) {
        Init();
        PublishProperties();
    }
    ~Swatch() override { mProperties->Destroy(); }
    Swatch& operator=(const Swatch& other) {
        KOzaTakeNodeContainer::operator=(other);
        return *this;
    }

    ENameSpace GetNameSpace() const override { return mNameSpace; }
    SwatchProperties* GetPropertyHandler() override { return mProperties; }
    void AddChannels(KOzaTakeNode*) override {}

    KError mError{nullptr, 0};

private:
    SwatchProperties* mProperties;
    ENameSpace mNameSpace;
};

} // namespace ozaplugins_200602
