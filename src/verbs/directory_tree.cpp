#include "verbs/directory_tree.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "object/file_names.h"

namespace zar {
namespace {

Rc withoutMemory() {
    (void)trMsgPrintfIf(TR_ERROR, 20480);
    return rc::noMemory;
}

}  // namespace

void DirTreeDelete::operator()(DirNode* node) const {
    node->~DirNode();
    ::operator delete(node);
}

std::u16string_view DirNode::name() const {
    return {reinterpret_cast<const char16_t*>(this + 1), nameSize_};
}

// Files that came out of order are put in order when somebody looks. Of several with one
// name the first keeps its value, and the last one's attributes count.
std::span<const DirFilePtr> DirNode::files() const {
    if (filesInOrder_) return files_;
    const NameOrder& order = tree_->order_;
    std::stable_sort(files_.begin(), files_.end(), [&](const DirFilePtr& a, const DirFilePtr& b) {
        return order.compare(a->name(), b->name()) < 0;
    });
    std::size_t kept = 1;
    for (std::size_t i = 1; i < files_.size(); ++i) {
        DirFilePtr& last = files_[kept - 1];
        if (order.compare(last->name(), files_[i]->name()) == 0)
            last = DirFile::make(last->name(), files_[i]->attrib(), tree_->packer_, *last);
        else if (kept++ != i)
            files_[kept - 1] = std::move(files_[i]);
    }
    files_.resize(kept);
    filesInOrder_ = true;
    return files_;
}

DirTree::DirTree(const NameOrder& order, char16_t escape)
    : order_(order), escape_(escape), root_(makeNode({}, nullptr)) {
    traceMsg(TR_DIRDETAIL, 20464);
}

DirTree::~DirTree() = default;

DirNodePtr DirTree::makeNode(std::u16string_view name, DirNode* parent) {
    void* const memory = ::operator new(sizeof(DirNode) + name.size() * sizeof(char16_t));
    DirNodePtr node(new (memory) DirNode);
    std::ranges::copy(name, reinterpret_cast<char16_t*>(node.get() + 1));
    node->nameSize_ = static_cast<std::uint32_t>(name.size());
    node->parent_ = parent;
    node->tree_ = this;
    return node;
}

// --- Finding the way ---

// Where the name that begins at `start` ends.
std::size_t DirTree::nameEnd(std::u16string_view path, std::size_t start) const {
    const char16_t delimiter = path.front();
    std::size_t at = start;
    do {
        at = path.find(delimiter, at + 1);
    } while (escape_ != 0 && at != std::u16string_view::npos &&
             !fmIsUnescapedDelimiter(path, at, delimiter, escape_));
    return std::min(at, path.size());
}

// Where the name stands among the subdirectories, or belongs. Most come in order.
std::size_t DirTree::childPlace(const DirNode& parent, std::u16string_view name, bool& found) const {
    const std::vector<DirNodePtr>& children = parent.directories_;
    if (children.empty()) return found = false, 0;
    const int toLast = order_.compare(name, children.back()->name());
    found = toLast == 0;
    if (toLast >= 0) return found ? children.size() - 1 : children.size();
    const auto place = std::lower_bound(
        children.begin(), children.end(), name,
        [&](const DirNodePtr& child, auto wanted) { return order_.compare(child->name(), wanted) < 0; });
    found = order_.compare((*place)->name(), name) == 0;
    return static_cast<std::size_t>(place - children.begin());
}

DirNode* DirTree::find(std::u16string_view path, Missing missing) {
    if (path.size() <= 1) return root_.get();
    if (path == lastPath_) return lastNode_;
    DirNode* node = root_.get();
    for (std::size_t start = 0; start < path.size();) {
        const std::size_t end = nameEnd(path, start);
        const std::u16string_view name = path.substr(start, end - start);
        start = end;
        if (name.size() == 1) continue;  // a delimiter by itself
        bool found;
        const std::size_t place = childPlace(*node, name, found);
        if (!found) {
            if (missing == Missing::ignore) return nullptr;
            node->directories_.insert(node->directories_.begin() + static_cast<std::ptrdiff_t>(place),
                                      makeNode(name, node));
            ++directoryCount_;
        }
        node = node->directories_[place].get();
    }
    lastPath_ = path;
    return lastNode_ = node;
}

DirNode* DirTree::dtFindDir(std::u16string_view path) {
    return find(path, Missing::ignore);
}

// --- Adding ---

Rc DirTree::dtAddDir(std::u16string_view path) try {
    find(path, Missing::create);
    return {};
} catch (const std::bad_alloc&) {
    return withoutMemory();
}

Rc DirTree::dtAddDir(std::u16string_view path, const attrib_t& attrib, const qryRespObj_t* record,
                     std::uint64_t value) try {
    DirNode& node = *find(path, Missing::create);
    if (record && (!node.record_ || record->objId > node.record_->objId))
        node.record_ = std::make_unique<qryRespObj_t>(*record);
    if (node.attrib_) return {};
    node.attrib_ = std::make_unique<attrib_t>(attrib);
    node.value_ = value;
    return {};
} catch (const std::bad_alloc&) {
    return withoutMemory();
}

Rc DirTree::dtAddEntry(std::u16string_view directory, std::u16string_view name, const attrib_t& attrib,
                       std::uint64_t value, const dsDate& insDate) try {
    DirNode& node = *find(directory, Missing::create);
    std::vector<DirFilePtr>& files = node.files_;
    const int toLast = files.empty() ? 1 : order_.compare(name, files.back()->name());
    if (toLast == 0)
        files.back() = DirFile::make(files.back()->name(), attrib, packer_, *files.back());
    else
        files.push_back(DirFile::make(name, attrib, packer_, {value, insDate}));
    if (toLast < 0) node.filesInOrder_ = false;
    return {};
} catch (const std::bad_alloc&) {
    return withoutMemory();
}

void DirTree::dtDropFiles(DirNode& directory) {
    std::vector<DirFilePtr>().swap(directory.files_);
    directory.filesInOrder_ = true;
}

// --- Asking ---

const DirFile* DirTree::dtFindEntry(std::u16string_view directory, std::u16string_view name) {
    const DirNode* const node = find(directory, Missing::ignore);
    if (!node) return nullptr;
    const std::span<const DirFilePtr> files = node->files();
    const auto place = std::lower_bound(
        files.begin(), files.end(), name,
        [&](const DirFilePtr& file, auto wanted) { return order_.compare(file->name(), wanted) < 0; });
    return place != files.end() && order_.compare((*place)->name(), name) == 0 ? place->get() : nullptr;
}

const DirNode* DirTree::dtNextDir(const DirNode& directory) const {
    if (!directory.directories_.empty()) return directory.directories_.front().get();
    for (const DirNode* node = &directory; node->parent_; node = node->parent_) {
        const std::vector<DirNodePtr>& siblings = node->parent_->directories_;
        bool found;
        const std::size_t next = childPlace(*node->parent_, node->name(), found) + 1;
        if (next < siblings.size()) return siblings[next].get();
    }
    return nullptr;
}

std::u16string DirTree::dtPathOf(const DirNode& directory) {
    return directory.parent_ ? dtPathOf(*directory.parent_).append(directory.name()) : std::u16string();
}

std::optional<std::u16string> DirTree::dtFindMissingdir(std::u16string_view path) const {
    const DirNode* node = root_.get();
    for (std::size_t start = 0; start < path.size();) {
        const std::size_t end = nameEnd(path, start);
        const std::u16string_view name = path.substr(start, end - start);
        start = end;
        if (name.size() == 1) continue;
        bool found;
        const std::size_t place = childPlace(*node, name, found);
        traceMsg(TR_DIRDETAIL, 22140, name,
                 found ? node->directories_[place]->name() : std::u16string_view());
        if (!found || !node->directories_[place]->attrib_) return std::u16string(path.substr(0, end));
        node = node->directories_[place].get();
    }
    return {};
}

Rc DirTree::dtWalk(std::u16string_view start, const std::function<Rc(const Object&)>& visit) {
    struct Level {
        const DirNode* node;
        std::size_t next;
    };
    std::vector<Level> levels;
    std::u16string path;

    const auto enter = [&](const DirNode& node) -> Rc {
        levels.push_back({&node, 0});
        for (const DirFilePtr& file : node.files())
            if (Rc rc = visit({path, file->name(), file->attrib(), file->value, false}); rc.failed())
                return rc;
        return {};
    };
    const DirNode* const top = find(start, Missing::ignore);
    if (!top) return {};
    if (top != root_.get()) path = start;
    if (Rc rc = enter(*top); rc.failed()) return rc;
    while (true) {
        Level& level = levels.back();
        if (level.next < level.node->directories().size()) {
            const DirNode& below = *level.node->directories()[level.next++];
            path += below.name();
            if (Rc rc = enter(below); rc.failed()) return rc;
            continue;
        }
        const DirNode& done = *level.node;
        levels.pop_back();
        if (levels.empty()) return {};
        path.resize(path.size() - done.name().size());
        if (!done.attrib()) continue;
        if (Rc rc = visit({path, done.name(), *done.attrib(), done.value(), true}); rc.failed()) return rc;
    }
}

void DirTree::dtDump() const {
    DirTreeWalk walk(*this);
    while (const DirNode* directory = walk.dtGetNextDir())
        traceLine(std::string(3 * walk.depth(), ' ') + formatNarrow("%s", directory->name()));
}

const DirNode* DirTreeWalk::dtGetNextDir() {
    if (root_) {
        levels_.push_back({root_, 0, 0});
        return std::exchange(root_, nullptr);
    }
    while (!levels_.empty()) {
        Level& level = levels_.back();
        const std::span<const DirNodePtr> children = level.parent->directories();
        if (level.next == children.size()) {
            levels_.pop_back();
            continue;
        }
        const DirNode* const node = children[level.next++].get();
        isLast_ = level.next == children.size();
        parentSize_ = level.pathSize;
        depth_ = levels_.size();
        path_.resize(parentSize_);
        path_ += node->name();
        levels_.push_back({node, 0, path_.size()});
        return node;
    }
    return nullptr;
}

}  // namespace zar
