// A server that keeps the file spaces of a node, for tests of this room: computer PC1 with
// drive C:, and a session that is signed on.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "filespace/server_corr_table.h"
#include "session/sign_on/sign_on.h"
#include "session/test_peer.h"
#include "wire/filespace_verbs.h"

namespace zar {

// Compares from the left, one character per call. A matchManyCode first tries to stand for
// nothing, then takes one character of the name and tries again: followed by "b" it fails on "ab",
// takes the "a" and then matches "b". An empty pattern matches only an empty name.
inline bool matchesWildcards(std::u16string_view pattern, std::u16string_view name) {
    if (pattern.empty()) return name.empty();
    if (pattern[0] == matchManyCode)
        return matchesWildcards(pattern.substr(1), name) ||
               (!name.empty() && matchesWildcards(pattern, name.substr(1)));
    return !name.empty() && (pattern[0] == matchOneCode || pattern[0] == name[0]) &&
           matchesWildcards(pattern.substr(1), name.substr(1));
}

// The handlers set up in the constructor work on fileSpaces, which a test fills with give and
// inspects directly or through names. Queries are answered from it, and adds and updates change it
// at once, without waiting for the end of the transaction.
class FileSpaceServer : public testing::Test {
protected:
    FileSpaceServer() {
        EXPECT_TRUE(process.machine.machine().setComputerName(u"PC1"));
        peer.on<verb::FSQry>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            verb::FSQry question;
            if (Rc rc = verb.read(question); rc.failed()) return rc;
            return answer(client, question);
        });
        peer.on<verb::FSAdd>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            verb::FSAdd add;
            if (Rc rc = verb.read(add); rc.failed()) return rc;
            // The refused add is dropped without an error here; the client learns of it from the
            // vote that ends the transaction.
            if (refusal) return rc::success;
            const TextRules rules = rulesOf(client);
            FileSpaceRecord& record = give(add.fsName.text(rules), add.codePage);
            record.fsType = add.fsType.text(rules);
            record.fsInfo.assign(add.fsInfo.begin(), add.fsInfo.end());
            record.capacity = add.capacity;
            return rc::success;
        });
        peer.on<verb::FSUpdEnhanced>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            verb::FSUpdEnhanced update;
            if (Rc rc = verb.read(update); rc.failed()) return rc;
            const auto record = std::ranges::find(fileSpaces, update.fsID, &FileSpaceRecord::fsID);
            EXPECT_NE(record, fileSpaces.end());
            // EXPECT_NE records the failure but does not stop the handler, so it must return
            // before the end iterator is used.
            if (record == fileSpaces.end()) return rc::success;
            // Only fields whose bit is set are taken over, the others keep their value. The
            // renameState bit takes nothing from the verb: it puts the state back to 0.
            const std::uint64_t what = update.actionVector;
            if (what & fsUpdate::name) record->fsName = update.fsName.text(rulesOf(client));
            if (what & fsUpdate::info) record->fsInfo.assign(update.fsInfo.begin(), update.fsInfo.end());
            if (what & fsUpdate::capacity) record->capacity = update.capacity;
            if (what & fsUpdate::renameState) record->fsRenameState = 0;
            return rc::success;
        });
        peer.on<verb::EndTxnEnhanced>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            verb::EndTxnEnhanced end;
            if (Rc rc = verb.read(end); rc.failed()) return rc;
            // The client's own verb goes back as the reply, so without a refusal its vote returns
            // unchanged. Otherwise the vote becomes abort, with refusal as the reason code.
            if (refusal) {
                end.vote = Vote::abort;
                end.abortReasonCode = static_cast<decltype(end.abortReasonCode)>(refusal);
            }
            return send(client.connection, end);
        });
        // Signing on comes after the handlers are in place.
        session = peer.session();
        EXPECT_EQ(OpenSess(*session), Rc());
        peer.forget();
    }
    ~FileSpaceServer() override { clearTestFlags(); }

    // IDs are the count after adding, so the first record gets 1 and the second 2. The reference
    // points into the vector: the next give may move the records and leave it dangling.
    FileSpaceRecord& give(std::u16string_view name, std::uint16_t codePage = unicodeCodePage) {
        FileSpaceRecord& record = fileSpaces.emplace_back();
        record.fsName = name;
        record.fsID = static_cast<std::uint32_t>(fileSpaces.size());
        record.fsType = u"NTFS";
        record.codePage = codePage;
        record.fsInfo.resize(fsInfoSize);
        return record;
    }
    std::vector<std::u16string> names() const {
        std::vector<std::u16string> all;
        for (const FileSpaceRecord& record : fileSpaces) all.push_back(record.fsName);
        return all;
    }

    // Members are destroyed in reverse order: the session goes before the peer, and the peer
    // before the records and the refusal that its handlers use.
    TestProcess process;
    std::vector<FileSpaceRecord> fileSpaces;
    int refusal = 0;  // of every change
    TestPeer peer;
    std::shared_ptr<SessionObject> session;

private:
    static TextRules rulesOf(const TestPeer::Client& client) {
        return client.connection.textRules().with(Unicode::byMarker);
    }

    // The two forms of a name are two names.
    Rc answer(TestPeer::Client& client, const verb::FSQry& question) {
        const std::u16string pattern = question.fsName.text(rulesOf(client));
        const bool unicode = hasUnicodeMarker(question.fsName.wire());
        const std::u16string everything(1, matchManyCode);
        bool found = false;
        for (const FileSpaceRecord& record : fileSpaces) {
            // A pattern of just matchManyCode lists records of both forms. With other patterns the
            // form must agree too: a name sent with the Unicode marker does not find a code page
            // record of the same name.
            if (pattern != everything &&
                (record.isUnicode() != unicode || !matchesWildcards(pattern, record.fsName)))
                continue;
            found = true;
            verb::FSQryRespEnhanced2 answer;
            answer.fsName = std::u16string_view(record.fsName);
            answer.fsID = record.fsID;
            answer.fsType = std::u16string_view(record.fsType);
            answer.fsInfo = record.fsInfo;
            answer.dirDelimiter = static_cast<char>(record.dirDelimiter);
            answer.codePage = record.codePage;
            answer.backStartDate = record.backStartDate;
            answer.backCompleteDate = record.backCompleteDate;
            answer.deletionDate = record.deletionDate;
            answer.fsRenameState = record.fsRenameState;
            answer.capacity = record.capacity;
            answer.failOverWriteDelay = record.failOverWriteDelay;
            // Each record goes out in its own form, whichever form the question had.
            const Rc rc = send(client.connection, answer, record.isUnicode() ? Unicode::yes : Unicode::no);
            if (rc.failed()) return rc;
        }
        // No match is reported as an abort with a reason of its own, also when everything was
        // asked for and there are no records.
        return found ? TestPeer::endQuery(client)
                     : TestPeer::endQuery(client, Vote::abort, abortReason::noMatch);
    }
};

}  // namespace zar
