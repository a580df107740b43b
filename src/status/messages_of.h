// Inside src/status: how tasklets make their messages.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "base/codes.h"
#include "object/file_names.h"
#include "status/task_status.h"

namespace zar {

inline ObjectNames namesOf(const fileSpec_t* spec) {
    if (!spec) return {};
    return {fmGetRealFsName(*spec).str(), spec->hl.str(), spec->ll.str()};
}

template <class Message>
std::shared_ptr<Message> QzcTaskletStatus::messageOf(TaskletMsgId id, const fileSpec_t* spec) {
    auto message = std::make_shared<Message>(shared_from_this(), id);
    message->names = namesOf(spec);
    return message;
}

template <class Message, class Fill>
Rc QzcTaskletStatus::tell(TaskletMsgId id, Fill fill) {
    if (!run_.listens()) return {};
    auto message = std::make_shared<Message>(shared_from_this(), id);
    message->statusKind = static_cast<std::uint16_t>(kind_);
    fill(*message);
    return run_.ccPostMsg(std::move(message));
}

// The display name of a type bit of system objects.
std::u16string systemObjectTypeName(std::uint32_t type);

// What a status change stands for.
struct StatusOfChange {
    StatusKind kind = StatusKind::none;  // as before
    std::uint32_t firstValue = 0, thirdValue = 0;
    bool hasExtraText = false;
};
StatusOfChange statusOfChange(const StatusChange& change);

}  // namespace zar
