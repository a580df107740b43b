// An object's data on its way to the server: what was made ready before its turn, or what is
// read now.
#pragma once

#include <memory>
#include <utility>

#include "backup/sending/object_source.h"
#include "backup/sending/packing_tools.h"
#include "backup/sending/read_ahead.h"
#include "backup/sending/send_context.h"

namespace zar {

class FileDataSender {
public:
    FileDataSender(const SendContext& context, TxnItem& item, DataAhead ahead);

    // A file that is read at its turn may have changed since the walk.
    bool readsFile() const { return !ready_ && !own_; }
    // Before the server hears of the object: one that can't be opened costs no transaction.
    Rc open();
    // The result is that of sdSendObj. Fills the byte counts of the item.
    Rc SendFileData();

private:
    Rc openSource();
    ObjectSource& source() { return own_ ? *own_ : begun_ ? begun_->source() : file_; }

    const SendContext& context_;
    TxnItem& item_;
    std::unique_ptr<ReadyData> ready_;
    std::unique_ptr<BegunFile> begun_;
    ToolBox::Lease tools_;
    const std::unique_ptr<ObjectSource> own_;  // of a kind that does not send files
    FileSource file_;
};

}  // namespace zar
