/*
 * Finds, stores, deletes and walks records of one size in the nodes of a database file. An
 * operation descends from the root and keeps the nodes it passes as a way, whose steps tell the
 * later stages where to change the tree. Insert splits full nodes from the leaf upwards; Delete
 * borrows from a sibling or merges with it, also upwards. Both read the nodes they need, then call
 * prepare() and log(), and only then alter a node, so an error returned before that leaves the
 * nodes as they were. Results go through noted(), except what a walk's callback returns.
 */
#include "localdb/btree.h"

#include <algorithm>

#include "base/codes.h"
#include "base/trace/trace_diagnostics.h"
#include "localdb/codes.h"

namespace zar {

using namespace dbformat;

// Remembers the result for dbGetLastError(). A key that is not there counts as no error, and
// dbCorrupt is also passed on to the file, whose answer becomes the result.
Rc bTree::noted(Rc rc) {
    lastError_ = rc == rc::notFound ? Rc{} : rc;
    if (rc == rc::dbCorrupt) return file_.corrupt();
    return rc;
}

Rc bTree::openBtDb(std::u16string_view fileName, bool createFromScratch, bool readOnly) {
    // Logged changes are applied through the ordinary Insert and Delete. A deletion whose key is
    // already gone counts as done, so applying it twice does no harm.
    const Rc rc = file_.open(fileName, createFromScratch, readOnly, [&](const RedoLog::Change& change) {
        if (change.kind == RedoLog::Kind::put) return Insert(change.key, change.bytes);
        const Rc deleted = Delete(change.key);
        return deleted == rc::notFound ? Rc{} : deleted;
    });
    // A file that was begun anew still opens with success; only lastError_ tells of it. Setting it
    // here also overwrites what the replayed changes noted.
    lastError_ = rc.ok() && file_.wasReset() ? rc::dbDownlevel : rc;
    return rc;
}

Rc bTree::btDbReadCtrlRec(DbDisk& disk, std::u16string_view fileName, ControlRecord& record) {
    std::unique_ptr<DbFile> file;
    if (const Rc rc = disk.open(fileName, DbDisk::Open::existing, file); rc.failed()) {
        if (rc != rc::notFound)
            traceErrorMsg(TR_BTREEDB, "btDbReadCtrlRec(): '%s' can't be opened, rc=%d.\n", fileName, rc);
        return rc;
    }
    // A file that says it is corrupt says no more.
    Rc rc = record.readHeader(*file);
    if (rc == rc::finished) return rc::dbBadMagic;
    // The header is looked at even when the version is another one, so a wrong magic or a corrupt
    // state is reported rather than dbDownlevel. The rest is read only when none of these applies.
    if (rc.ok() || rc == rc::dbDownlevel) {
        if (record.header.dbMagic != magic)
            rc = rc::dbBadMagic;
        else if (record.header.dbState == DbState::corrupt)
            rc = rc::dbCorrupt;
    }
    if (rc.ok()) rc = record.readRest(*file);
    if (rc == rc::finished) rc = rc::dbBadMagic;
    if (rc == rc::ioFailure) rc = rc::readFailed;
    if (rc.failed()) traceErrorMsg(TR_BTREEDB, "btDbReadCtrlRec(): '%s': rc=%d.\n", fileName, rc);
    return rc;
}

// Compares addresses, so it relies on getting the same Node object for the same subscript while an
// operation runs.
bool bTree::leadsOver(const Way& way, const Node* node) {
    return std::any_of(way.begin(), way.end(),
                       [&](const Step& step) { return step.node == node || step.sibling == node; });
}

// Adds a step with position 0 and no sibling when it succeeds, and leaves the way unchanged when
// it fails.
Rc bTree::fetch(std::uint32_t subscript, Way& way, Node*& node) {
    Rc rc = file_.nodes().fetch(subscript, node);
    // A damaged file may lead in circles.
    if (rc.ok() && leadsOver(way, node)) rc = rc::dbCorrupt;
    if (rc.failed())
        traceErrorMsg(TR_BTREEDB, "fetchPage(): node %u can't be read, rc=%d.\n", subscript, rc);
    else
        way.push_back({node});
    return rc;
}

// Down to the key, or to the leaf where it would stand.
Rc bTree::descend(std::u16string_view key, Way& way, bool& found) {
    way.clear();
    std::uint32_t next = file_.root();
    for (;;) {
        Node* node = nullptr;
        if (const Rc rc = fetch(next, way, node); rc.failed()) return rc;
        const Node::Place place = node->find(key);
        // In a leaf this is the entry or the gap where the key belongs; in an inner node without
        // the key it is the branch taken next.
        way.back().position = place.position;
        found = place.found;
        // A key can stand in an inner node, so the way may end above the leaves. When the key is
        // not found it ends at a leaf.
        if (found || node->leaf()) return {};
        next = node->branch(place.position);
    }
}

Rc bTree::Search(std::u16string_view key, std::span<std::uint8_t> record) {
    if (!isOpen()) return noted(rc::dbUnusable);
    if (record.size() != dataSize_) return noted(rc::invalidParameter);
    file_.nodes().begin();
    Way& way = way_;
    bool found = false;
    const Rc rc = descend(key, way, found);
    if (rc.ok() && found) {
        // The view points into the node, so the record is copied out before drop().
        const ByteView stored = way.back().node->record(way.back().position);
        std::copy_n(stored.begin(), dataSize_, record.begin());
    }
    file_.nodes().drop();
    return noted(rc.failed() || found ? rc : rc::notFound);
}

Rc bTree::Insert(std::u16string_view key, ByteView record) {
    if (!isOpen() || file_.readOnly()) return noted(rc::dbUnusable);
    // An empty key is refused; the walk uses one to mean that nothing was visited yet.
    if (key.empty() || record.size() != dataSize_ || entrySize(key.size(), dataSize_) > maxEntrySize)
        return noted(rc::invalidParameter);
    NodeCache& nodes = file_.nodes();
    nodes.begin();
    Way& way = way_;
    bool found = false;
    Rc rc = descend(key, way, found);
    if (rc.ok()) rc = file_.prepare(way.size(), entrySize(key.size(), dataSize_));
    // The change is in the log before the first node is touched. If reading, preparing or logging
    // fails, the nodes are still as they were.
    if (rc.ok()) rc = file_.log({RedoLog::Kind::put, key, record});
    if (rc.failed()) return noted(rc);

    // Records have one size, so a new one fits in the old place and no node has to split.
    if (found) {
        way.back().node->overwriteRecord(way.back().position, record);
        nodes.changed(*way.back().node);
        return noted({});
    }
    // A full node splits and hands its middle entry up.
    NodeEntry entry(key, record);
    std::uint32_t rightBranch = Node::noChild;
    // The step above holds the branch that led here, and that is the position where the middle
    // entry belongs. Its right branch is the node split off below; a leaf entry has none.
    for (; !way.empty(); way.pop_back()) {
        Node& node = *way.back().node;
        if (!node.full()) {
            node.insert(way.back().position, entry.bytes(), rightBranch);
            nodes.changed(node);
            return noted({});
        }
        Node& right = nodes.add();
        entry = split(node, way.back().position, entry.bytes(), rightBranch, right);
        rightBranch = right.subscript();
        nodes.changed(node);
        nodes.changed(right);
    }
    // The old root was split too. The new one gets a single entry between the two halves, and the
    // tree grows by one level at the top, so that all leaves stay equally deep.
    Node& root = nodes.add();
    root.setBranch(0, file_.root());
    root.insert(0, entry.bytes(), rightBranch);
    nodes.changed(root);
    file_.setRoot(root.subscript());
    return noted({});
}

NodeEntry bTree::split(Node& node, unsigned position, ByteView entry, std::uint32_t rightBranch,
                       Node& right) {
    // The left node ends with minEntries either way: it keeps that many, gains the new entry and
    // gives up its last, or it keeps one more and gives that up. At position == minEntries the new
    // entry is itself the middle one; at minEntries + 1 it becomes entry 0 on the right.
    const unsigned half = position <= minEntries ? minEntries : minEntries + 1;
    right.append(node, half);
    node.cutFrom(half);
    if (position <= minEntries)
        node.insert(position, entry, rightBranch);
    else
        right.insert(position - half, entry, rightBranch);
    const unsigned last = node.count() - 1;
    NodeEntry middle(node.entry(last));
    // The branch behind the middle entry leads to keys greater than it, so it becomes the first
    // branch on the right. It has to be read before remove(last).
    right.setBranch(0, node.branch(last + 1));
    node.remove(last);
    return middle;
}

Rc bTree::Delete(std::u16string_view key) {
    if (!isOpen() || file_.readOnly()) return noted(rc::dbUnusable);
    NodeCache& nodes = file_.nodes();
    nodes.begin();
    Way& way = way_;
    bool found = false;
    if (const Rc rc = descend(key, way, found); rc.failed()) return noted(rc);
    if (!found) return noted(rc::notFound);

    // An entry of an inner node is replaced by the one that follows it, which stands first in a leaf.
    const std::size_t level = way.size() - 1;
    if (!way[level].node->leaf()) {
        Node* node = way[level].node;
        // The position now names the branch taken, as in the other steps, and the deleted entry
        // stands at position - 1. From there the first branches lead to the next greater key.
        std::uint32_t below = node->branch(++way[level].position);
        do {
            if (const Rc rc = fetch(below, way, node); rc.failed()) return noted(rc);
            below = node->branch(0);
        } while (!node->leaf());
        if (node->count() == 0) return noted(rc::dbCorrupt);
    }
    // The siblings are read before the change is logged, so rebalance() needs no further reading
    // and can't fail halfway.
    Rc rc = findSiblings(way);
    if (rc.ok()) rc = file_.prepare(way.size(), way.back().node->entry(way.back().position).size());
    if (rc.ok()) rc = file_.log({RedoLog::Kind::erase, key, {}});
    if (rc.failed()) return noted(rc);

    Step& leaf = way.back();
    if (level + 1 < way.size()) {
        // The successor is copied up before it is removed from the leaf, since entry() refers to
        // the leaf's own bytes.
        way[level].node->replace(way[level].position - 1, leaf.node->entry(leaf.position));
        nodes.changed(*way[level].node);
    }
    leaf.node->remove(leaf.position);
    nodes.changed(*leaf.node);
    rebalance(way);
    return noted({});
}

// A leaf that loses an entry may need one of a node beside it, or merge with
// it; then the node above loses an entry, and so on.
Rc bTree::findSiblings(Way& way) {
    // The root is left out, as it may hold fewer than minEntries. A node with more than that can
    // lose an entry and ends the search.
    for (std::size_t i = way.size() - 1; i > 0 && way[i].node->count() <= minEntries; --i) {
        const Step& above = way[i - 1];
        if (above.node->count() == 0) return rc::dbCorrupt;
        // The left neighbour is taken, except at the first branch: position 3 gives branch 2,
        // position 0 gives branch 1.
        const unsigned beside = above.position == 0 ? 1 : above.position - 1;
        Node* sibling = nullptr;
        if (const Rc rc = file_.nodes().fetch(above.node->branch(beside), sibling); rc.failed()) return rc;
        if (leadsOver(way, sibling) || sibling->leaf() != way[i].node->leaf()) return rc::dbCorrupt;
        way[i].sibling = sibling;
        // This sibling can spare an entry, so the node above loses none and needs no sibling
        // itself.
        if (sibling->count() > minEntries) break;
    }
    return {};
}

void bTree::rebalance(Way& way) {
    NodeCache& nodes = file_.nodes();
    for (std::size_t i = way.size() - 1; i > 0 && way[i].sibling != nullptr; --i) {
        Node& parent = *way[i - 1].node;
        const bool first = way[i - 1].position == 0;
        // The entry of the parent that stands between left and right. At position 3 the sibling is
        // branch 2 and the separator entry 2; at position 0 both nodes lie around entry 0.
        const unsigned separator = first ? 0 : way[i - 1].position - 1;
        Node& left = first ? *way[i].node : *way[i].sibling;
        Node& right = first ? *way[i].sibling : *way[i].node;
        // The node has at most minEntries - 1 entries now, so with the separator and the sibling
        // the merged node holds at most 2 * minEntries.
        if (way[i].sibling->count() <= minEntries) {
            combine(parent, separator, left, right);
            continue;
        }
        // An entry moves through the parent to keep the order: the separator comes down, and the
        // sibling's nearest entry replaces it. The branch beside that entry changes nodes too.
        if (first) {
            left.insert(left.count(), parent.entry(separator), right.branch(0));
            parent.replace(separator, right.entry(0));
            right.removeFirst();
        } else {
            const unsigned last = left.count() - 1;
            right.insertFirst(left.branch(last + 1), parent.entry(separator));
            parent.replace(separator, left.entry(last));
            left.remove(last);
        }
        nodes.changed(left);
        nodes.changed(right);
        nodes.changed(parent);
    }

    Node& root = *way.front().node;
    // Only the root may run empty. A leaf then means an empty tree; an inner node has one branch
    // left, which becomes the root, and the tree loses a level.
    if (root.count() > 0) return;
    if (root.leaf()) {
        file_.makeEmpty();
    } else {
        file_.setRoot(root.branch(0));
        nodes.remove(root);
    }
}

void bTree::combine(Node& parent, unsigned position, Node& left, Node& right) {
    // The right node is always merged into the left one, so the parent's branch to the left node
    // stays valid while the separator and the branch behind it go.
    left.insert(left.count(), parent.entry(position), right.branch(0));
    left.append(right, 0);
    parent.remove(position);
    file_.nodes().remove(right);
    file_.nodes().changed(left);
    file_.nodes().changed(parent);
}

// To the first entry that is not less than the key, or is greater than it. The
// way then ends at that entry, and is empty behind the last one.
Rc bTree::seek(std::u16string_view key, bool after, Way& way) {
    // A key that is not there may belong behind the last entry of its leaf. The next entry is then
    // in the nearest node above whose position still names one, because branch p stands just
    // before entry p.
    bool found = false;
    if (const Rc rc = descend(key, way, found); rc.failed()) return rc;
    if (found && after) return next(way);
    while (!way.empty() && way.back().position >= way.back().node->count()) way.pop_back();
    return {};
}

Rc bTree::next(Way& way) {
    // In a leaf this is the next entry. In an inner node it is the branch behind the entry just
    // visited, and the loop follows first branches down to the smallest key there. The way must
    // not be empty.
    ++way.back().position;
    while (!way.back().node->leaf()) {
        Node* node = nullptr;
        if (const Rc rc = fetch(way.back().node->branch(way.back().position), way, node); rc.failed())
            return rc;
    }
    while (!way.empty() && way.back().position >= way.back().node->count()) way.pop_back();
    return {};
}

Rc bTree::WalkSubTree(std::u16string_view startKey, const Callback& callback) {
    if (!isOpen()) return noted(rc::dbUnusable);
    NodeCache& nodes = file_.nodes();
    nodes.begin();
    Way way;
    if (const Rc rc = seek(startKey, false, way); rc.failed()) return noted(rc);

    // The callback gets copies, which stay valid when it changes the nodes they came from.
    std::u16string key;
    std::vector<std::uint8_t> record(dataSize_);
    while (!way.empty()) {
        const Step& here = way.back();
        const std::u16string_view found = here.node->key(here.position);
        // Nodes that lead back up would otherwise be walked for ever.
        if (!key.empty() && compareKeys(found, key) <= 0) return noted(rc::dbCorrupt);
        key = found;
        const ByteView stored = here.node->record(here.position);
        std::copy_n(stored.begin(), dataSize_, record.begin());

        const std::uint32_t operation = nodes.operation();
        // Returned without noted(): a callback that stops the walk is no error of the tree.
        if (const Rc rc = callback(key, record); rc.failed()) return rc;
        if (!isOpen()) return noted(rc::dbUnusable);
        Rc rc;
        if (nodes.operation() != operation) {
            // The callback used the tree: this way through it may be gone.
            nodes.begin();
            // Searching for the next greater key works even if the callback deleted the current
            // one.
            rc = seek(key, true, way);
        } else {
            nodes.begin();
            // The way holds pointers to these nodes, and next() may go back up to any of them, so
            // they are kept across the new operation.
            for (const Step& step : way) nodes.keep(*step.node);
            nodes.drop();
            rc = next(way);
        }
        if (rc.failed()) return noted(rc);
    }
    return noted({});
}

}  // namespace zar
