#pragma once

namespace ozaplugins_200602_KBaselib {

/// The identifiers that IQuery answers to, one numbering for the whole system.
enum kInterfaceId : unsigned long {
    kInterfaceObject = 0,
    kInterfaceCallback = 2,
    kInterfaceRegister = 3,
    kInterfaceProgress = 12,
    kInterfaceQvObjectHolder = 51,
    kInterfaceOzaStorable = 1001,
    kInterfaceOzaObject = 1002,
    kInterfaceMotionParser = 39402,
    kInterfaceKObject = 0x98ABD146,
    kInterfaceKPlug = 0xDE1947F3,
};

/// The root of every interface of the object model.
///
/// There is no virtual destructor: an object that is only known by an interface is released with Destroy.
class IKObject {
public:
    /// The view of this object that implements the interface, or null. Cast the answer to exactly the class
    /// that the identifier stands for.
    virtual void* IQuery(unsigned long interfaceId, int request = 0) = 0;

    /// Releases the object. The argument is passed on by every class and read by none.
    virtual void Destroy(bool force = false) = 0;

protected:
    ~IKObject() = default;
};

/// Anything that can be called back with an event or a notification.
class ICallback : public IKObject {
protected:
    ~ICallback() = default;
};

/// IQuery for an object that may be null.
inline void* IQUERYFNC(IKObject* object, unsigned long interfaceId, int request = 0) {
    return object ? object->IQuery(interfaceId, request) : nullptr;
}

} // namespace ozaplugins_200602_KBaselib
