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

// As long as it stands, this thread finds, makes and removes files as that user does: for libraries that
// do what a user's files ask them to. A process without rights stays what it is.
class FilesOfUser : NoCopy {
public:
    FilesOfUser(uid_t user, gid_t group);
    ~FilesOfUser();

    bool isUser() const { return isUser_; }  // or the process can't become that one

private:
    const bool changes_;
    bool isUser_ = true;
};

}  // namespace zar
