#pragma once

#include <boost/endian/arithmetic.hpp>
#include <cstddef>

// What lies on an HFS+ or HFSX volume. What lies in its journal is in journal_format.h.
namespace hfsplus {

using boost::endian::big_uint16_t;
using boost::endian::big_uint32_t;
using boost::endian::big_uint64_t;

// The numbers of these files and folders, "CNIDs", are the same on every volume.
enum FixedId : uint32_t {
  kRootParentId = 1,
  kRootFolderId = 2,
  kExtentsFileId = 3,
  kCatalogFileId = 4,
  kAllocationFileId = 6,
  kStartupFileId = 7,
  kAttributesFileId = 8,
  kFirstUserId = 16,
};

enum ForkType : uint8_t {
  kDataFork = 0,
  kResourceFork = 0xFF,
};

struct HFSPlusExtentDescriptor {
  big_uint32_t start_block;
  big_uint32_t block_count;
};
static_assert(sizeof(HFSPlusExtentDescriptor) == 8);

inline constexpr uint32_t kExtentsPerRecord = 8;
using HFSPlusExtentRecord = HFSPlusExtentDescriptor[kExtentsPerRecord];

struct HFSPlusForkData {
  big_uint64_t logical_size;  // in bytes
  big_uint32_t clump_size;    // in bytes
  big_uint32_t total_blocks;
  HFSPlusExtentRecord extents;  // the first eight; the extents overflow file has the others
};
static_assert(sizeof(HFSPlusForkData) == 80);

// The volume header lies so many bytes behind the volume's start, and its copy begins so many
// before the end.
inline constexpr uint32_t kVolumeHeaderOffset = 1024;

inline constexpr uint16_t kSignature = 0x482B;               // "H+", version 4
inline constexpr uint16_t kCaseSensitiveSignature = 0x4858;  // "HX", version 5

enum VolumeAttribute : uint32_t {
  kHardwareLock = 1 << 7,
  kUnmounted = 1 << 8,
  kInconsistent = 1 << 11,
  kNumbersReused = 1 << 12,  // the last number was given, so free ones must be searched
  kJournaled = 1 << 13,
  kSoftwareLock = 1 << 15,
};

struct VolumeHeader {
  big_uint16_t signature;
  big_uint16_t version;
  big_uint32_t attributes;
  char last_mounted_version[4];
  big_uint32_t journal_info_block;
  big_uint32_t create_date;
  big_uint32_t modify_date;
  big_uint32_t backup_date;
  big_uint32_t checked_date;
  big_uint32_t file_count;
  big_uint32_t folder_count;
  big_uint32_t block_size;
  big_uint32_t total_blocks;
  big_uint32_t free_blocks;
  big_uint32_t next_allocation;
  big_uint32_t resource_clump_size;
  big_uint32_t data_clump_size;
  big_uint32_t next_catalog_id;
  big_uint32_t write_count;
  big_uint64_t encodings;
  big_uint32_t finder_info[8];  // the words 0, 1 and 5 name folders to boot from
  HFSPlusForkData allocation_file;
  HFSPlusForkData extents_file;
  HFSPlusForkData catalog_file;
  HFSPlusForkData attributes_file;
  HFSPlusForkData startup_file;
};
static_assert(sizeof(VolumeHeader) == 512);

// --- Trees

enum NodeKind : int8_t {
  kLeafNode = -1,
  kIndexNode = 0,
  kHeaderNode = 1,
  kMapNode = 2,
};

// Stands at the start of each node. The records follow it. Their offsets stand at the node's end,
// the first record's last, and before them the offset of the free space.
struct NodeDescriptor {
  big_uint32_t next;  // node of the same kind and height, or 0 at the end
  big_uint32_t previous;
  int8_t kind;
  uint8_t height;  // 1 in leaves, 0 in header and map nodes
  big_uint16_t record_count;
  big_uint16_t reserved;
};
static_assert(sizeof(NodeDescriptor) == 14);

inline constexpr uint8_t kPlainNameOrder = 0xBC;  // in a catalog that tells "a" from "A"

// The first record of the header node. Behind it come a record that this driver doesn't use, and
// the beginning of the node map.
struct HeaderRecord {
  big_uint16_t tree_depth;
  big_uint32_t root_node;
  big_uint32_t leaf_records;
  big_uint32_t first_leaf_node;
  big_uint32_t last_leaf_node;
  big_uint16_t node_size;
  big_uint16_t max_key_length;
  big_uint32_t total_nodes;
  big_uint32_t free_nodes;
  big_uint16_t reserved1;
  big_uint32_t clump_size;
  uint8_t btree_type;
  uint8_t key_compare_type;
  big_uint32_t attributes;
  big_uint32_t reserved3[16];
};
static_assert(sizeof(HeaderRecord) == 106);

// Each key begins with its length, which counts the bytes behind the length itself.

// The units of the name follow this. The key of a thread record has an empty name.
struct CatalogKey {
  big_uint16_t key_length;
  big_uint32_t parent_id;
  big_uint16_t name_length;
};
static_assert(sizeof(CatalogKey) == 8);

struct ExtentsKey {
  big_uint16_t key_length;
  uint8_t fork_type;
  uint8_t pad;
  big_uint32_t file_id;
  big_uint32_t start_block;  // of the fork
};
static_assert(sizeof(ExtentsKey) == 12);

// The units of the name follow this.
struct AttributeKey {
  big_uint16_t key_length;
  big_uint16_t pad;
  big_uint32_t file_id;
  big_uint32_t start_block;  // of the attribute's fork
  big_uint16_t name_length;
};
static_assert(sizeof(AttributeKey) == 14);

// --- Catalog records

enum CatalogRecordType : uint16_t {
  kFolderRecord = 1,
  kFileRecord = 2,
  kFolderThread = 3,
  kFileThread = 4,
};

inline constexpr uint8_t kCompressedFile = 0x20;  // of the owner's flags

struct Permissions {
  big_uint32_t owner_id;
  big_uint32_t group_id;
  uint8_t admin_flags;
  uint8_t owner_flags;
  big_uint16_t file_mode;
  big_uint32_t special;  // a link's number, its target's count of links, or a device's numbers
};
static_assert(sizeof(Permissions) == 16);

inline constexpr uint32_t kHardLinkType = 0x686C6E6B;         // "hlnk"
inline constexpr uint32_t kHardLinkCreator = 0x6866732B;      // "hfs+"
inline constexpr uint32_t kSymbolicLinkType = 0x736C6E6B;     // "slnk"
inline constexpr uint32_t kSymbolicLinkCreator = 0x72686170;  // "rhap"

enum FinderFlag : uint16_t {
  kInitialised = 0x0100,
  kNameLocked = 0x1000,
  kInvisible = 0x4000,
};

// The part that the records of folders and files have in common.
struct CatalogRecord {
  big_uint16_t record_type;
  big_uint16_t flags;
  big_uint32_t valence;  // counts the entries of a folder
  big_uint32_t id;
  big_uint32_t create_date;
  big_uint32_t content_mod_date;
  big_uint32_t attribute_mod_date;
  big_uint32_t access_date;
  big_uint32_t backup_date;
  Permissions permissions;
  big_uint32_t finder_type;  // of a folder, these two are part of its window's place
  big_uint32_t finder_creator;
  big_uint16_t finder_flags;
  uint8_t finder_location[4];
  big_uint16_t reserved;
  uint8_t finder_info[16];
  big_uint32_t text_encoding;
  big_uint32_t subfolder_count;  // only right in a folder with kHasFolderCount
};
static_assert(sizeof(CatalogRecord) == 88);

struct CatalogFileRecord : CatalogRecord {
  HFSPlusForkData data_fork;
  HFSPlusForkData resource_fork;
};
static_assert(sizeof(CatalogFileRecord) == 248);

inline constexpr uint16_t kLocked = 0x0001;          // of a file's flags
inline constexpr uint16_t kThreadExists = 0x0002;    // of a file's flags
inline constexpr uint16_t kHasAttributes = 0x0004;   // of a file's or a folder's flags
inline constexpr uint16_t kHasFolderCount = 0x0010;  // of a folder's flags

// The units of the name follow this.
struct ThreadRecord {
  big_uint16_t record_type;
  big_uint16_t reserved;
  big_uint32_t parent_id;
  big_uint16_t name_length;
};
static_assert(sizeof(ThreadRecord) == 10);

// --- Attribute records

enum AttributeRecordType : uint32_t {
  kInlineAttribute = 0x10,
  kForkAttribute = 0x20,
  kAttributeExtents = 0x30,
};

// The data of the attribute follow this.
struct InlineAttributeRecord {
  big_uint32_t record_type;
  big_uint32_t reserved[2];
  big_uint32_t size;
};
static_assert(sizeof(InlineAttributeRecord) == 16);

struct ForkAttributeRecord {
  big_uint32_t record_type;
  big_uint32_t reserved;
  HFSPlusForkData fork;
};
static_assert(sizeof(ForkAttributeRecord) == 88);

struct AttributeExtentsRecord {
  big_uint32_t record_type;
  big_uint32_t reserved;
  HFSPlusExtentRecord extents;
};
static_assert(sizeof(AttributeExtentsRecord) == 72);

}  // namespace hfsplus
