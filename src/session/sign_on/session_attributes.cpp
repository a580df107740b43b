#include "session/sign_on/session_attributes.h"

namespace zar {

void SessionNames::setNode(std::u16string_view name) {
    node_ = name;
    fromNode_ = name;
}

void SessionNames::setFromNode(std::u16string_view name) {
    if (name.size() <= longest) fromNode_ = name;
}

void SessionNames::setAsNode(std::u16string_view name) {
    if (name.empty() || name == node_) {
        asNode_.clear();
        asNodePending = proxy;  // the proxy in force has to end
    } else if (name.size() <= longest) {
        asNode_ = name;
        asNodePending = true;
    }
}

void SessionNames::setOwner(std::u16string_view name) {
    if (name.size() <= longest) owner_ = queryOwner_ = name;
}

void SessionNames::setQueryOwner(std::u16string_view name) {
    if (name.size() <= longest) queryOwner_ = name;
}

}  // namespace zar
