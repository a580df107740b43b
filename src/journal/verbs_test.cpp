/*
 * Holds the verbs to their byte layout, to a round trip through writer and reader, and to the
 * checks on responses. The layout test uses literal offsets and lengths instead of the reader,
 * because a change to a shared fields() would alter both directions alike and a round trip would
 * still pass. The refusal test starts from well-formed verbs and spoils one thing in each.
 */
#include "journal/verbs.h"

#include <gtest/gtest.h>

#include <cstring>

namespace zar {
namespace {

const JnlOwner owner{u"SRV", u"NODE"};

template <class T>
T at(const std::vector<std::uint8_t>& bytes, std::size_t offset) {
    // Past the end this gives zero instead of reading outside the vector. The bytes are copied
    // because an offset need not be aligned; they are taken in the machine's own order, so the
    // expected numbers suppose a little-endian one.
    T value{};
    if (offset + sizeof value <= bytes.size()) std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

std::u16string textAt(const std::vector<std::uint8_t>& bytes, std::size_t offset, std::size_t length) {
    std::u16string text;
    for (std::size_t i = 0; i < length; ++i) text += at<char16_t>(bytes, offset + 2 * i);
    return text;
}

// Where the names lie: other services and clients rely on it.
TEST(JournalVerbs, haveTheirLayout) {
    const std::u16string all = u"C:\\dSRVNODE";
    const auto query = jnlBytes(JnlFileSpaceID{JnlVerbId::queryObj, u"\\\\.\\pipe\\a", 15, u"C:\\d", owner});
    // 8 for the header, 512 for the pipe, 4 for server length and gap, 4 for the code and 8 for
    // two places put the names at 536; their null makes 538. The 11 units add 22, so the verb has
    // 560 bytes.
    EXPECT_EQ(query.size(), 538 + 2 * all.size());
    EXPECT_EQ(at<std::uint32_t>(query, 0), query.size());
    EXPECT_EQ(query[4], 3);
    EXPECT_EQ(textAt(query, 8, 10), std::u16string(u"\\\\.\\pipe\\a").substr(0, 10));
    EXPECT_EQ(query[520], 3);
    EXPECT_EQ(at<std::uint32_t>(query, 524), 15u);
    EXPECT_EQ(at<std::uint16_t>(query, 530), 4);
    EXPECT_EQ(at<std::uint16_t>(query, 532), 4);
    // The owner starts at unit 4, right behind the name, and has 3 + 4 = 7 units.
    EXPECT_EQ(at<std::uint16_t>(query, 534), 7);
    EXPECT_EQ(textAt(query, 536, all.size()), all);

    JnlNotifyVerb news;
    news.event = JnlVerbEventType::fullIncr;
    news.objectTime = 77;
    news.name = u"C:\\d";
    news.owner = owner;
    const auto notify = jnlBytes(news);
    // The names begin at 50. Behind them come the null and a gap of two bytes, hence 54.
    EXPECT_EQ(notify.size(), 54 + 2 * all.size());
    EXPECT_EQ(at<std::uint32_t>(notify, 8), 7u);
    EXPECT_EQ(at<std::int64_t>(notify, 24), 77);
    EXPECT_EQ(textAt(notify, 50, all.size()), all);

    // Lock and unlock come out equally long although only lock has a duration: unlock has a gap of
    // two bytes at its end instead, so its name lies two bytes earlier.
    const std::size_t lengths[][2] = {
        {jnlBytes(JnlQueryIncNeeded{u"p", u"C:\\d", owner, 2}).size(), 538 + 2 * all.size()},
        {jnlBytes(JnlLockVerb{JnlVerbId::lockJournal, u"p", 0, 600, u"C:\\d"}).size(), 536 + 8},
        {jnlBytes(JnlLockVerb{JnlVerbId::unlockJournal, u"p", 0, 0, u"C:\\d"}).size(), 536 + 8},
        {jnlBytes(JnlPipeVerb{JnlVerbId::ping, {}}).size(), 520},
        {jnlBytes(JnlCloseSession()).size(), 12},
        {jnlBytes(JnlPingResp()).size(), 8},
        {jnlBytes(JnlLockJournalResp()).size(), 12},
        {jnlBytes(JnlSignonResp()).size(), 524},
        {jnlBytes(JnlQueryIncNeededResp()).size(), 14},
    };
    for (const auto& [length, expected] : lengths) EXPECT_EQ(length, expected);
}

TEST(JournalVerbs, comeBackAsTheyWere) {
    JnlQueryObjResp sent, read;
    sent.action = JnlVerbEventType::fileChange;
    sent.entryType = 1;
    sent.name = u"C:\\a\\Äpfel";
    ASSERT_TRUE(jnlRead(jnlBytes(sent), read));
    EXPECT_EQ(read.name, sent.name);
    JnlNotifyVerb news, heard;
    news.name = u"C:\\";
    news.owner = owner;
    ASSERT_TRUE(jnlRead(jnlBytes(news), heard));
    EXPECT_EQ(heard.owner, owner);
    JnlFileSpaceIDResp other;
    EXPECT_FALSE(jnlRead(jnlBytes(sent), other)) << "the id decides, not what lies behind it";
    // A name that does not fit is never cut.
    EXPECT_TRUE(jnlBytes(JnlPipeVerb{JnlVerbId::ping, std::u16string(256, u'p')}).empty());
    // One unit more than 16 bits can count. Written without the check, its length would read as 0.
    news.name = std::u16string(0x10000, u'n');
    EXPECT_TRUE(jnlBytes(news).empty());
}

TEST(JournalVerbs, areRefusedWhenTheyAreNotWhatTheySay) {
    JnlQueryObjResp file, end;
    file.entryType = 1;
    file.action = JnlVerbEventType::add;
    file.name = u"C:\\f";
    // Takes the verb by value, so the original stays whole. `more` appends zero bytes but leaves
    // the length in the header as it was; validateResponseVerb() goes by the size of the view.
    const auto with = [](std::vector<std::uint8_t> verb, std::size_t at, std::uint8_t value, int more = 0) {
        verb[at] = value;
        verb.resize(verb.size() + static_cast<std::size_t>(more));
        return verb;
    };
    // The offsets are those of the fields: 8 is the state or action, 12 the entry type, 40 the
    // start of the name. Zeroing byte 44 turns the third character into a null, so 2 units are
    // found where the length calls for 4. Action 24 is one above the highest.
    const struct {
        const char* what;
        std::vector<std::uint8_t> verb;
        bool isValid;
    } cases[] = {
        {"a state", jnlBytes(JnlFileSpaceIDResp{3}), true},
        {"an unknown state", jnlBytes(JnlFileSpaceIDResp{4}), false},
        {"a longer state", with(jnlBytes(JnlFileSpaceIDResp{}), 8, 0, 1), false},
        {"a file", jnlBytes(file), true},
        {"the end of a query", jnlBytes(end), true},
        {"the end with two bytes more", with(jnlBytes(end), 8, 0, 2), false},
        {"a file without a name", with(jnlBytes(end), 12, 1), false},
        {"an unknown kind of entry", with(jnlBytes(file), 12, 3), false},
        {"an unknown action", with(jnlBytes(file), 8, 24), false},
        {"a name that ends early", with(jnlBytes(file), 44, 0), false},
        {"a request", jnlBytes(JnlPipeVerb{JnlVerbId::ping, {}}), false},
        {"nothing", {}, false},
    };
    for (const auto& c : cases) EXPECT_EQ(validateResponseVerb(c.verb), c.isValid) << c.what;
}

}  // namespace
}  // namespace zar
