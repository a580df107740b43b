#include "wire/client_action_data.h"

#include <algorithm>
#include <array>
#include <concepts>
#include <utility>

#include "base/codes.h"
#include "base/trace/trace_diagnostics.h"
#include "system/codes.h"
#include "wire/names.h"

namespace zar {
namespace {

constexpr std::uint16_t currentVersion = 1;
constexpr std::size_t longestText = 8193;  // characters
constexpr std::size_t longestBytes = 256;  // of a user's name or password
constexpr std::size_t logPathUnits = 6002, logRecordSize = 4 + 2 * logPathUnits;

class Writer {
public:
    Writer(std::span<std::uint8_t> room, std::size_t next) : room_(room), out_(room), next_(next) {}

    Rc result() const { return rc_.failed() || out_.ok() ? rc_ : rc::invalidParameter; }
    std::size_t length() const { return out_.position(); }
    std::size_t next() const { return next_; }
    bool complete() const { return complete_; }

    void version() { out_.u16(currentVersion); }
    template <std::unsigned_integral T>
    void operator()(const char*, T value) {
        out_.number(value);
    }
    void operator()(const char*, const std::u16string& text, std::size_t most) {
        if (text.size() > most) return fail(rc::nameTooLong);
        out_.u16(static_cast<std::uint16_t>(2 * text.size()));
        for (const char16_t unit : text) out_.u16(unit);
    }
    void operator()(const char*, const std::string& bytes) {
        putBytes({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
    }
    void operator()(const char*, const Secret& secret) { putBytes(secret.revealBytes()); }
    void memory(const char*, std::uint32_t flag, const std::u16string& path) {
        if (path.size() >= logPathUnits) return fail(rc::nameTooLong);
        std::array<std::uint8_t, logRecordSize> bytes{};
        ByteWriter record(bytes, ByteOrder::little);
        record.u32(flag);
        for (const char16_t unit : path) record.u16(unit);
        out_.put(bytes);
    }
    template <class Entry>
    void entries(const char* name, const std::vector<Entry>& list, std::size_t spare = 0) {
        const std::size_t first = next_;
        while (next_ < list.size() && put(name, list[next_], spare)) ++next_;
        complete_ = next_ >= list.size();
        if (complete_ || rc_.failed()) return;
        ZAR_TRACE(TR_VERBINFO, "writeActionData: Data buffer is full\n");
        if (next_ == first) fail(rc::invalidParameter);  // or a caller would go on for ever
    }
    template <class Entry>
    void counted(const char* name, const std::vector<Entry>& list) {
        out_.u32(static_cast<std::uint32_t>(list.size()));
        entries(name, list);
    }

private:
    void fail(Rc rc) {
        if (rc_.ok()) rc_ = rc;
    }
    void putBytes(ByteView bytes) {
        if (bytes.size() > longestBytes) return fail(rc::nameTooLong);
        out_.u16(static_cast<std::uint16_t>(bytes.size()));
        out_.put(bytes);
    }
    // False when the entry does not fit; then nothing of it counts.
    template <class Entry>
    bool put(const char* name, const Entry& entry, std::size_t spare) {
        const std::span<std::uint8_t> left = room_.subspan(out_.position());
        Writer one(left, 0);
        if constexpr (std::unsigned_integral<Entry>)
            one(name, entry);
        else
            const_cast<Entry&>(entry).fields(one);
        if (one.rc_.failed()) fail(one.rc_);
        if (one.result().failed() || spare > left.size() - one.length()) return false;
        out_.moveTo(out_.position() + one.length());
        return out_.ok();
    }

    std::span<std::uint8_t> room_;
    ByteWriter out_;
    std::size_t next_;
    bool complete_ = true;
    Rc rc_;
};

class Reader {
public:
    Reader(ByteView bytes, std::size_t entries) : in_(bytes), entries_(entries) {}

    Rc result(const char* kind) const {
        if (in_.ok()) return rc::success;
        if (version_ != currentVersion)
            traceErrorMsg(TR_VERBINFO, "readActionData: %s invalid version=%d\n", kind, version_);
        else
            traceErrorMsg(TR_VERBINFO, "readActionData: %s invalid field %s\n", kind, badField_);
        return rc::unexpected;
    }

    void version() {
        version_ = in_.u16();
        if (version_ != currentVersion) in_.fail();
    }
    template <std::unsigned_integral T>
    void operator()(const char* name, T& value) {
        value = in_.number<T>();
        check(name);
    }
    // The limit is the sender's: a longer text is taken whole, for half a name is another one.
    void operator()(const char* name, std::u16string& text, std::size_t) {
        text.clear();
        (void)cuExtractVchar(VF_WIDE, takeCounted(name, 2 * longestText + 1), text, {});
    }
    void operator()(const char* name, std::string& bytes) {
        const ByteView taken = takeCounted(name, longestBytes);
        bytes.assign(taken.begin(), taken.end());
    }
    void operator()(const char* name, Secret& secret) { secret = Secret(takeCounted(name, longestBytes)); }
    void memory(const char* name, std::uint32_t& flag, std::u16string& path) {
        ByteReader record(in_.take(logRecordSize), ByteOrder::little);
        flag = record.u32();
        path.clear();
        while (const char16_t unit = record.u16()) path += unit;
        if (!record.ok()) in_.fail();  // no end
        check(name);
    }
    template <class Entry>
    void entries(const char* name, std::vector<Entry>& list, std::size_t = 0) {
        list.clear();
        // Each takes some bytes, so a wrong number ends with them.
        while (in_.ok() && list.size() < entries_ && (entries_ != entriesToTheEnd || in_.left() > 0)) {
            Entry entry{};
            if constexpr (std::unsigned_integral<Entry>)
                (*this)(name, entry);
            else
                entry.fields(*this);
            check(name);
            if (in_.ok()) list.push_back(std::move(entry));
        }
    }
    // The sender's number stands there even when only some of them found room.
    template <class Entry>
    void counted(const char* name, std::vector<Entry>& list) {
        const auto count = static_cast<std::int32_t>(in_.u32());
        check(name);
        entries_ = std::min(count > 0 ? static_cast<std::size_t>(count) : 0, in_.left() / sizeof(Entry));
        entries(name, list);
    }

private:
    void check(const char* name) {
        if (!in_.ok() && !badField_) badField_ = name;
    }
    ByteView takeCounted(const char* name, std::size_t most) {
        const std::size_t length = in_.u16();
        if (length > most) in_.fail();
        const ByteView bytes = in_.take(length);
        check(name);
        return bytes;
    }

    ByteReader in_;
    std::size_t entries_;
    std::uint16_t version_ = currentVersion;
    const char* badField_ = nullptr;
};

}  // namespace

template <class Data>
Rc writeActionData(const Data& data, std::span<std::uint8_t> room, std::size_t& length, std::size_t* next) {
    Writer writer(room, next ? *next : 0);
    const_cast<Data&>(data).fields(writer);  // shared with the reader; the writer changes nothing
    Rc rc = writer.result();
    if (rc.ok() && !next && !writer.complete()) rc = rc::invalidParameter;
    length = rc.ok() ? writer.length() : 0;
    if (rc.ok() && next) *next = writer.next();
    return rc;
}

template <class Data>
Rc readActionData(ByteView bytes, Data& data, std::size_t entries) {
    Reader reader(bytes, entries);
    data.fields(reader);
    return reader.result(Data::kind);
}

template Rc writeActionData(const verb::InitSnapshotData&, std::span<std::uint8_t>, std::size_t&,
                            std::size_t*);
template Rc readActionData(ByteView, verb::InitSnapshotData&, std::size_t);
template Rc writeActionData(const verb::SnapshotHandleData&, std::span<std::uint8_t>, std::size_t&,
                            std::size_t*);
template Rc readActionData(ByteView, verb::SnapshotHandleData&, std::size_t);
template Rc writeActionData(const verb::InitHWData&, std::span<std::uint8_t>, std::size_t&, std::size_t*);
template Rc readActionData(ByteView, verb::InitHWData&, std::size_t);
template Rc writeActionData(const verb::AppData&, std::span<std::uint8_t>, std::size_t&, std::size_t*);
template Rc readActionData(ByteView, verb::AppData&, std::size_t);
template Rc writeActionData(const verb::ChangedVolumes&, std::span<std::uint8_t>, std::size_t&, std::size_t*);
template Rc readActionData(ByteView, verb::ChangedVolumes&, std::size_t);
template Rc writeActionData(const verb::DbLogPaths&, std::span<std::uint8_t>, std::size_t&, std::size_t*);
template Rc readActionData(ByteView, verb::DbLogPaths&, std::size_t);
template Rc writeActionData(const verb::SourceLuns&, std::span<std::uint8_t>, std::size_t&, std::size_t*);
template Rc readActionData(ByteView, verb::SourceLuns&, std::size_t);
template Rc writeActionData(const verb::DbPartitions&, std::span<std::uint8_t>, std::size_t&, std::size_t*);
template Rc readActionData(ByteView, verb::DbPartitions&, std::size_t);
template Rc writeActionData(const verb::AppFileSystems&, std::span<std::uint8_t>, std::size_t&, std::size_t*);
template Rc readActionData(ByteView, verb::AppFileSystems&, std::size_t);

}  // namespace zar
