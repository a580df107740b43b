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

    void fields(auto&& field) { ZAR_EACH(field, fsID, objType, hl, ll, copyGroup); }
};

// What the object is bound to, and whose it is.
struct BoundObject : ObjectIdentity {
    std::uint32_t mgmtClass = 0;
    Text<VF_OWNER> owner;

    void fields(auto&& field) {
        ObjectIdentity::fields(field);
        ZAR_EACH(field, mgmtClass, owner);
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

    void fields(auto&& field) { ZAR_EACH(field, node, fsID, objType, hl, ll, copyGroup, mgmtClass, owner); }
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
        ZAR_EACH(field, setNode, setOwner, objectSetName, objectSetType, node, owner, objType, fsName, hl,
                 ll);
    }
};

}  // namespace zar::verb
