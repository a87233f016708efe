#include "token/kozaobjectmanager.h"

#include <gtest/gtest.h>

#include <unistd.h>

using namespace ozaplugins_200602_KBaselib;
using namespace ozaplugins_200602_KOzaObject;

namespace {

class Listener : public ICallback {
public:
    void* IQuery(unsigned long, int) override { return nullptr; }
    void Destroy(bool) override {}
    void Hear(IRegister*, KEventBase* event) { LastCode = static_cast<KOzaObjectEvent*>(event)->Code; }

    int LastCode = 0;
};

const auto kHear = static_cast<KEventHandler>(&Listener::Hear);

TEST(OzaObjectEvents, ReachListenersUntilTheManagerIsDestroyed) {
    Listener listener;
    KOzaObject_Register(&listener, kHear);
    KOzaObject_GenerateEvent(nullptr, kOzaObjectPasswordMismatch);
    EXPECT_EQ(listener.LastCode, kOzaObjectPasswordMismatch);

    auto* source = static_cast<IRegister*>(KOzaObject_GetManager()->IQuery(kInterfaceRegister));
    EXPECT_FALSE(source->Unregister(KEventBase::kDefaultType, &listener, kHear));
    KOzaObject_GenerateEvent(nullptr, kOzaObjectFileNew);
    EXPECT_EQ(listener.LastCode, kOzaObjectFileNew);
    KOzaObject_Unregister(&listener, kHear);
    KOzaObject_GenerateEvent(nullptr, kOzaObjectPasswordMismatch);
    EXPECT_EQ(listener.LastCode, kOzaObjectFileNew);

    // In a process of its own, since the manager does not come back.
    EXPECT_EXIT(
        {
            DestroyKOzaObjectManager();
            KOzaObject_Register(&listener, kHear);
            KOzaObject_GenerateEvent(nullptr, kOzaObjectPasswordMismatch);
            _exit(KOzaObject_GetManager() || listener.LastCode != kOzaObjectFileNew);
        },
        testing::ExitedWithCode(0), "");
}

} // namespace
