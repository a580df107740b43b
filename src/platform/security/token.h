// Who a thread or process acts as: what a token's handle stands for.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "platform/processes/handles.h"

namespace zar {

class Token : public KernelObject {
public:
    uid_t user = 0;
    gid_t group = 0;
    std::vector<gid_t> groups;

    static Token ofProcess();
    // Nothing when the account does not exist.
    static std::shared_ptr<Token> ofUser(const std::string& linuxName);

    Token() = default;
    Token(Token&& other) noexcept : user(other.user), group(other.group), groups(std::move(other.groups)) {}
};

}  // namespace zar
