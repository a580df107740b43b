// Where the bytes of an object that is sent come from: a file, and whatever else a kind of backup
// names in BackupKind::sourceOf.
//
//     rc = source.open(item);                   nothing has been told to the server yet
//     rc = source.read(room, count, marker);    until rc::finished, without bytes
//     rc = source.close(item, changed);         it is still what its attributes say, or changed
//     rc = source.settleChange(item);           its attributes are those of today
//
// The bytes are compressed and enciphered behind it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "backup/transactions/transaction_item.h"
#include "base/codes.h"
#include "filedata/codes.h"
#include "filedata/fio.h"

namespace zar {

class dcObj;

class ObjectSource {
public:
    virtual ~ObjectSource() = default;

    virtual Rc open(const TxnItem& item) = 0;
    // Files say in `marker` where their second part begins. Others may leave it alone.
    virtual Rc read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) = 0;
    virtual Rc close(const TxnItem& item, bool& changed) = 0;
    // rc::fileChanging: the object is sent again, as often as its copy group lets it.
    virtual Rc settleChange(TxnItem&) { return rc::fileChanging; }
};

class FileSource final : public ObjectSource {
public:
    // With deltas, of some files only the differences to an earlier version are read.
    explicit FileSource(std::shared_ptr<dcObj> deltas = nullptr) : deltas_(std::move(deltas)) {}

    Rc open(const TxnItem& item) override;
    Rc read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) override {
        return fioRead(*file_, room, count, &marker);
    }
    Rc close(const TxnItem& item, bool& changed) override;
    Rc settleChange(TxnItem& item) override;

    // Once it is open: it is not the file that the attributes are of, but another one of that name.
    bool isOther(const TxnItem& item) const;
    // Once it is open. Told from its first bytes, where those are what is sent.
    bool mayBeDatabase() const;
    // Once it is open; null: the file is sent as it is.
    const std::shared_ptr<SentSubfile>& subfile() const { return subfile_; }

private:
    Rc openFile(const fileSpec_t& spec, const TxnItem& item);

    const std::shared_ptr<dcObj> deltas_;
    std::shared_ptr<SentSubfile> subfile_;
    fioHandlePtr file_;
};

}  // namespace zar
