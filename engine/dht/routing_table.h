// The contacts of one address family, in Kademlia's buckets (BEP 5).
//
// The buckets are the leaves of a binary tree over the id space. A full bucket splits only while it covers
// the node's own id, so the table is detailed near that id and coarse far from it. Contacts leave only by
// being replaced when they are bad.
//
// A table has no lock and no clock of its own.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "engine/dht/krpc.h"

namespace qv::dht {

using TimePoint = std::chrono::steady_clock::time_point;

// Kademlia's k: the contacts in a bucket, in an answer, and at the start of a lookup.
inline constexpr std::size_t bucket_size = 8;

// How long a contact stays good, and a bucket fresh, without a sign of life.
inline constexpr std::chrono::seconds inactivity_timeout{900};

// From the best to the worst.
enum class NodeStatus { good, questionable, unknown, bad };

struct RoutingTableNode {
    Contact contact;
    std::optional<TimePoint> last_request;   // ours to it
    std::optional<TimePoint> last_response;  // its answer
    std::optional<TimePoint> last_query;     // its own to us
    std::uint64_t errors_in_a_row = 0;

    NodeStatus status(TimePoint now) const;
};

// The ids that share all but their last `bits` bits.
struct IdRange {
    std::uint8_t bits = 0;
    Id160 start;
    Id160 end_inclusive;

    static IdRange everything();
    bool contains(const Id160& id) const { return start <= id && id <= end_inclusive; }
    IdRange lower_half() const;
    IdRange upper_half() const;
    Id160 random_id() const;
    bool operator==(const IdRange&) const = default;
};

struct LeafBucket {
    std::vector<RoutingTableNode> nodes;  // by ascending id
    TimePoint last_refreshed;
};

// The indexes of the two halves.
struct LeftRight {
    std::size_t left = 0;
    std::size_t right = 0;
};

struct BucketTreeNode {
    IdRange range;
    std::variant<LeafBucket, LeftRight> data;
};

struct BucketTree {
    std::vector<BucketTreeNode> data;  // the root first; children come after their parent
    std::uint64_t size = 0;            // the contacts in all leaves
    std::uint64_t max_size = 0;
};

enum class InsertResult { was_existing, replaced_bad, added, ignored };

class RoutingTable {
public:
    static constexpr std::uint64_t default_max_size = 512;

    RoutingTable(const Id160& own_id, TimePoint now, std::uint64_t max_size = default_max_size);

    // A table from a file. Fails unless the tree is one that add_node could have built for that family.
    static Result<RoutingTable> restore(const Id160& own_id, Family family, BucketTree tree,
                                        std::uint64_t insertions);

    const Id160& id() const { return id_; }
    const BucketTree& tree() const { return tree_; }
    // How many contacts were ever added; only the state file wants to know.
    std::uint64_t insertions() const { return insertions_; }

    // A contact that is there already keeps its address.
    InsertResult add_node(const Contact& contact, TimePoint now);

    // Each does nothing when no contact has the id.
    void mark_outgoing_request(const Id160& id, TimePoint now);
    void mark_response(const Id160& id, TimePoint now);
    void mark_error(const Id160& id);
    void mark_last_query(const Id160& id, TimePoint now);

    // The best `bucket_size` contacts for a target: by status first, then by distance.
    std::vector<Contact> closest_to(const Id160& target, TimePoint now) const;

    // Whether a contact is good. The node itself, which others name to it, does not count.
    bool has_good_contact(TimePoint now) const;
    // The contacts that are neither good nor bad.
    std::vector<Contact> doubtful_contacts(TimePoint now) const;
    // The buckets that have been silent for the inactivity timeout.
    std::vector<IdRange> stale_buckets(TimePoint now) const;

private:
    std::size_t find_leaf_index(const Id160& id) const;
    LeafBucket& leaf_for(const Id160& id);
    RoutingTableNode* find_node(const Id160& id);
    std::vector<const RoutingTableNode*> all_nodes() const;
    std::optional<InsertResult> add_to_leaf(LeafBucket& leaf, const Contact& contact, TimePoint now);
    void split(std::size_t index, TimePoint now);

    Id160 id_;
    std::uint64_t insertions_ = 0;
    BucketTree tree_;
};

}  // namespace qv::dht
