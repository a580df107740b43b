// What many verbs say of an object, in the order in which they all say it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

// All versions of an object have this in common.
struct ObjectIdentity {
    std::uint32_t fsID = 0;
    ObjType objType{};
    Text<VF_HL> hl;
    Text<VF_LL> ll;
    std::uint32_t copyGroup = 0;

    void fields(auto&& field) {
        field("fsID", fsID);
        field("objType", objType);
        field("hl", hl);
        field("ll", ll);
        field("copyGroup", copyGroup);
    }
};

// What the object is bound to, and whose it is.
struct BoundObject : ObjectIdentity {
    std::uint32_t mgmtClass = 0;
    Text<VF_OWNER> owner;

    void fields(auto&& field) {
        ObjectIdentity::fields(field);
        field("mgmtClass", mgmtClass);
        field("owner", owner);
    }
};

// Where an object's data lies at the server: restores ask for objects in this order.
using RestoreOrder = std::array<std::uint32_t, 5>;  // one number, in old answers

template <class Order>
struct StoredObject : BoundObject {
    std::uint64_t versId = 0;
    Order restoreOrder{};
    std::uint8_t mediaClass = 0;

    void fields(auto&& field) {
        BoundObject::fields(field);
        field("versIdHi", "versIdLo", versId);
        if constexpr (std::is_same_v<Order, RestoreOrder>)
            field("restoreOrder", restoreOrder);
        else
            field("restoreOrderHi", "restoreOrderLo", restoreOrder);
        field("mediaClass", mediaClass);
    }
};

// Which objects a question is about.
struct ObjectQuestion {
    Text<VF_NODE> node;
    std::uint32_t fsID = 0;
    ObjType objType{};
    Text<VF_HL, DOENCODE> hl;
    Text<VF_LL, DOENCODE> ll;
    std::uint32_t copyGroup = 0, mgmtClass = 0;
    Text<VF_OWNER, DOENCODE> owner;

    void fields(auto&& field) {
        field("node", node);
        field("fsID", fsID);
        field("objType", objType);
        field("hl", hl);
        field("ll", ll);
        field("copyGroup", copyGroup);
        field("mgmtClass", mgmtClass);
        field("owner", owner);
    }
};

// The same of objects in backup sets.
struct ObjectsInSet {
    Text<VF_NODE> setNode;
    Text<VF_NODE, DOENCODE> setOwner;
    Text<VF_NODE> objectSetName;
    std::uint8_t objectSetType = 0;
    Text<VF_NODE> node;
    Text<VF_OWNER, DOENCODE> owner;
    ObjType objType{};
    Text<VF_FSNAME, DOENCODE> fsName;
    Text<VF_HL, DOENCODE> hl;
    Text<VF_LL, DOENCODE> ll;

    void fields(auto&& field) {
        field("setNode", setNode);
        field("setOwner", setOwner);
        field("objectSetName", objectSetName);
        field("objectSetType", objectSetType);
        field("node", node);
        field("owner", owner);
        field("objType", objType);
        field("fsName", fsName);
        field("hl", hl);
        field("ll", ll);
    }
};

}  // namespace zar::verb
