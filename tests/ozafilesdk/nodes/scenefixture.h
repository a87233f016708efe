/*
 * Gives the node tests a manager of their own and two helpers. SceneTest creates the manager with
 * the fixture and destroys it at the end; Interruption runs an action in the middle of an object's
 * property notifications; Swatch is a small concrete object whose handler, SwatchProperties, holds
 * its properties.
 */
#pragma once

#include "ozafilesdk/nodes/kozaentity.h"
#include "ozafilesdk/nodes/kozasdkmanager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

namespace ozaplugins_200602 {

/// A manager for each test.
class SceneTest : public testing::Test {
protected:
    ~SceneTest() override { mManager->DestroyKOzaSdkManager(); }

    // A failed AddChild() is reported as a test failure, but the node is returned all the same and
    // the test goes on.
    KOzaNode* CreateNode(const char* name, KOzaNode* parent = nullptr) {
        KOzaNode* node = mManager->CreateKOzaNode(name);
        if (parent) {
            EXPECT_TRUE(parent->AddChild(node));
        }
        return node;
    }

    KOzaSdkManager* mManager = KOzaSdkManager::CreateKOzaSdkManager();
};

/// Does something at one of the notifications that an object's property handler sends, counted from 0.
class Interruption : public KPlug {
public:
    Interruption(KOzaObject& object, int step, std::function<void()> action)
        : mStep(step), mAction(std::move(action)) {
        // All three kinds of notification end up in Hear(), so a step counts through them
        // together.
        object.GetPropertyHandler()->RegisterExternalPlugNotify(
            this, static_cast<PlugDataHandler>(&Interruption::HearState),
            static_cast<PlugStateHandler>(&Interruption::HearState),
            static_cast<PlugConnectionHandler>(&Interruption::HearConnection));
    }
    /// False when there were not as many notifications.
    bool HasHappened() const { return mStep < 0; }

private:
    bool HearState(ozaplugins_200602_KBaselib::KPlugCallstack*, ozaplugins_200602_KBaselib::kPlugAction,
                   KPlug*, const void*, const void*, int) {
        return Hear();
    }
    bool HearConnection(ozaplugins_200602_KBaselib::KPlugCallstack*, ozaplugins_200602_KBaselib::kPlugAction,
                        KPlug*, int, KPlug*, ozaplugins_200602_KBaselib::kConnectionType, KPlug*) {
        return Hear();
    }
    // With a step of 2, two calls lower it to 0 and the third runs the action. The step is already
    // -1 when the action starts, so notifications that the action itself causes don't run it
    // again.
    bool Hear() {
        if (mStep >= 0 && mStep-- == 0)
            mAction();
        return true;
    }

    int mStep;
    std::function<void()> mAction;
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
    // Copies through the base class and leaves mProperties alone. A memberwise copy would make two
    // objects share one handler, and both destructors would destroy it.
    Swatch& operator=(const Swatch& other) {
        KOzaTakeNodeContainer::operator=(other);
        return *this;
    }

    ENameSpace GetNameSpace() const override { return mNameSpace; }
    SwatchProperties* GetPropertyHandler() override { return mProperties; }
    void AddChannels(KOzaTakeNode*) override {}

    // The base class gets this object's address in the constructor, so a test can look here for
    // errors.
    KError mError{nullptr, 0};

private:
    SwatchProperties* mProperties;
    ENameSpace mNameSpace;
};

} // namespace ozaplugins_200602
