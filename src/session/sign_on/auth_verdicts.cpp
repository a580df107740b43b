// What a session may do after node and user id were judged apart.
#include <algorithm>

#include "session/sign_on/authentication.h"
#include "session/sign_on/session_attributes.h"
#include "system/codes.h"

namespace zar {
namespace {

enum class Use : std::uint8_t { node, userId };  // whose last access date counts

constexpr int any = -1, userIds = -2, keep = -1;  // userIds: the user id's own result

struct Row {
    int node, userId, result;
    int state, authentication;  // attributes; keep leaves the state as it was
    bool nodeAlone;             // with a node's authority
    Use date;
};

// clang-format off
constexpr Row rows[] = {
    // node, user id, result, state, authentication, node alone, date
    {  0,   0,   0, keep, 3, false, Use::node},
    {  0,  52,  52,    4, 3, false, Use::node},
    {  0,  80,   0, keep, 1, true,  Use::node},
    {  0, 444,   0, keep, 1, true,  Use::node},
    {  0, 137,   0, keep, 1, true,  Use::node},
    {  0, 443, 443, keep, 3, false, Use::node},
    {  0, any, userIds, keep, 3, false, Use::node},
    { 52,   0,   0, keep, 2, false, Use::userId},
    { 52,  52,  52,    4, 3, false, Use::node},
    { 52,  80,  52,    2, 1, true,  Use::node},
    { 52, 444,  52,    2, 1, true,  Use::node},
    { 52, 137,  52,    2, 1, true,  Use::node},
    { 52, 443, 443,    2, 3, false, Use::node},
    { 52, any, userIds, keep, 2, false, Use::userId},
    { 61, any, 137,    0, 0, false, Use::node},
    {443,  80, 443, keep, 1, true,  Use::node},
    {443, 444, 443, keep, 1, true,  Use::node},
    {443, 137, 443, keep, 1, true,  Use::node},
    {443,  52, 443,    3, 3, false, Use::node},
    {443, any, 443, keep, 3, false, Use::node},
    {445,   0,   0, keep, 2, false, Use::userId},
    {445,  52,  52,    3, 2, false, Use::userId},
    {445, 443, 443, keep, 2, false, Use::userId},
    {445,  80,  61,    6, 0, false, Use::node},
    {445, 444,  61,    6, 0, false, Use::node},
    {445, 137,  61,    6, 0, false, Use::node},
    {445, any, userIds, keep, 2, false, Use::userId},
    {137,   0,   0, keep, 2, false, Use::userId},
    {137,  52,  52,    3, 2, false, Use::userId},
    {137, 443, 443, keep, 2, false, Use::userId},
    {137,  80, 137,    0, 0, false, Use::node},
    {137, 444,  61,    6, 0, false, Use::node},
    {137, 137, 137,    0, 0, false, Use::node},
    {137, any, userIds, keep, 2, false, Use::userId},
};
// clang-format on

}  // namespace

Rc combineVerdicts(SessionAttributes& attr, const AuthVerdict& verdict) {
    const auto row = std::ranges::find_if(rows, [&](const Row& r) {
        return r.node == verdict.node.number() && (r.userId == any || r.userId == verdict.userId.number());
    });
    if (row == std::end(rows)) return rc::authenticationFailure;
    if (row->state != keep) attr.authenticationState = static_cast<std::uint8_t>(row->state);
    attr.authentication = static_cast<std::uint8_t>(row->authentication);
    if (row->nodeAlone) attr.adminAuthority = 2;
    if (row->authentication != 0)
        attr.lastAccess = row->date == Use::node ? verdict.nodeAccess : verdict.userIdAccess;
    return row->result == userIds ? verdict.userId : Rc(row->result);
}

}  // namespace zar
