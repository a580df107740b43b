// The directories of a file space in memory, each with its subdirectories and files in order:
// the server's inventory that a backup compares with, or the tree that a restore shows.
//
//     DirTree tree{NameOrder(spec)};
//     while ((rc = cuGetBackQryResp(answers, object)).ok())
//         rc = tree.dtAddEntry(object.hl, object.ll, std::move(object.attrib), object.record.objId);
//     if (DirNode* directory = tree.dtFindDir(u"\\home\\frida"))
//         for (const DirFilePtr& file : directory->files()) ...
//
// A path is a row of names that each begin with the delimiter: "\a\b" is "\b" in "\a". The
// tree's one order of names, that of its file space, decides which names are the same.
//
// A million files take about 80 bytes each beside their names. One thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "filedata/object_names.h"
#include "object/attributes.h"
#include "object/packed_attributes.h"
#include "verbs/backup_answers.h"

namespace zar {

class DirNode;
class DirTree;

struct DirFileFacts {
    std::uint64_t value = 0;  // the caller's: the server's id of the object
    dsDate insDate;           // when the server got it, where the caller says so
};
using DirFile = PackedObject<DirFileFacts>;
using DirFilePtr = DirFile::Ptr;

// Directories lie in one piece of memory with their names.
struct DirTreeDelete {
    void operator()(DirNode* node) const;
};
using DirNodePtr = std::unique_ptr<DirNode, DirTreeDelete>;

class DirNode {
public:
    std::u16string_view name() const;  // empty for the root
    DirNode* parent() const { return parent_; }

    // Null for a directory that is only known from the paths of others.
    const attrib_t* attrib() const { return attrib_.get(); }
    const qryRespObj_t* record() const { return record_.get(); }
    std::uint64_t value() const { return value_; }

    // In order.
    std::span<const DirNodePtr> directories() const { return directories_; }
    std::span<const DirFilePtr> files() const;

private:
    friend class DirTree;
    friend struct DirTreeDelete;
    DirNode() = default;
    ~DirNode() = default;

    DirNode* parent_ = nullptr;
    std::unique_ptr<attrib_t> attrib_;
    std::unique_ptr<qryRespObj_t> record_;
    std::uint64_t value_ = 0;
    std::vector<DirNodePtr> directories_;
    mutable std::vector<DirFilePtr> files_;
    DirTree* tree_ = nullptr;
    mutable bool filesInOrder_ = true;
    std::uint32_t nameSize_ = 0;
};

class DirTree {
public:
    // `escape` makes a delimiter in a name an ordinary character; 0 for none.
    explicit DirTree(const NameOrder& order, char16_t escape = 0);
    ~DirTree();
    DirTree(const DirTree&) = delete;
    DirTree& operator=(const DirTree&) = delete;

    // Directories above that are missing come into being without attributes. rc::noMemory without memory; the
    // tree is as before then.
    //
    // A directory that has its attributes keeps them; of two records the later one stays.
    Rc dtAddDir(std::u16string_view path, const attrib_t& attrib, const qryRespObj_t* record = nullptr,
                std::uint64_t value = 0);
    Rc dtAddDir(std::u16string_view path);
    // A file that is there gets the new attributes and keeps its value.
    Rc dtAddEntry(std::u16string_view directory, std::u16string_view name, const attrib_t& attrib,
                  std::uint64_t value = 0, const dsDate& insDate = {});

    const DirNode& root() const { return *root_; }
    DirNode* dtFindDir(std::u16string_view path);  // null when it is not there
    const DirFile* dtFindEntry(std::u16string_view directory, std::u16string_view name);

    // What follows a directory where each stands before those in it; null behind the last one.
    const DirNode* dtNextDir(const DirNode& directory) const;
    static std::u16string dtPathOf(const DirNode& directory);

    // The path up to the first directory that has no attributes; nothing when all have them.
    std::optional<std::u16string> dtFindMissingdir(std::u16string_view path) const;

    // Everything below a directory, what a directory holds before itself: the order in which
    // things are deleted. Stops at the first result that is not 0 and answers it.
    struct Object {
        std::u16string_view hl, ll;
        const attrib_t& attrib;
        std::uint64_t value;
        bool isDirectory;
    };
    Rc dtWalk(std::u16string_view start, const std::function<Rc(const Object&)>& visit);

    // Gives the memory of a directory's files back.
    void dtDropFiles(DirNode& directory);

    std::size_t dtCountDirs() const { return directoryCount_; }  // the root included
    void dtDump() const;

private:
    friend class DirNode;
    enum class Missing : bool { ignore, create };
    DirNode* find(std::u16string_view path, Missing missing);
    DirNodePtr makeNode(std::u16string_view name, DirNode* parent);
    std::size_t childPlace(const DirNode& parent, std::u16string_view name, bool& found) const;
    std::size_t nameEnd(std::u16string_view path, std::size_t start) const;

    const NameOrder order_;
    const char16_t escape_;
    AttributePacker packer_;  // of all files
    DirNodePtr root_;
    std::size_t directoryCount_ = 1;

    // Objects come directory by directory: the last path is found at once.
    std::u16string lastPath_;
    DirNode* lastNode_ = nullptr;
};

// All directories of a tree, the root first and each before those below it.
//
//     DirTreeWalk walk(tree);
//     while (const DirNode* directory = walk.dtGetNextDir()) use(walk.parentPath(), *directory);
//
// The tree must not change meanwhile.
class DirTreeWalk {
public:
    explicit DirTreeWalk(const DirTree& tree) : root_(&tree.root()) {}

    const DirNode* dtGetNextDir();  // null at the end

    // Of the directory that came last.
    std::u16string_view parentPath() const { return std::u16string_view(path_).substr(0, parentSize_); }
    std::size_t depth() const { return depth_; }  // 0 for the root
    bool isLastChild() const { return isLast_; }

private:
    struct Level {
        const DirNode* parent;
        std::size_t next;      // child
        std::size_t pathSize;  // of the parent's path
    };

    const DirNode* root_;  // until it was returned
    std::vector<Level> levels_;
    std::u16string path_;
    std::size_t parentSize_ = 0, depth_ = 0;
    bool isLast_ = true;
};

}  // namespace zar
