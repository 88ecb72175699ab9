#include "engine/dht/routing_table.h"

#include <algorithm>

#include "engine/dht/dht_log.h"
#include "platform/random.h"

namespace qv::dht {

namespace {

const Id160& id_of(const RoutingTableNode& node) { return node.contact.id; }

// Walks a tree from a file. Ranges halve at each step, so the walk ends, and reaches no node twice.
class TreeValidator {
public:
    TreeValidator(const BucketTree& tree, Family family) : tree_(tree), family_(family) {}

    Result<> validate() {
        QV_TRY(validate_node(0, IdRange::everything()));
        if (nodes_ != tree_.data.size()) return damaged("a bucket is not part of the tree");
        if (contacts_ != tree_.size || tree_.size > tree_.max_size)
            return damaged("wrong number of contacts");
        return {};
    }

private:
    static std::unexpected<Error> damaged(std::string_view fault) {
        return fail(fmt::format("damaged routing table: {}", fault), ErrorKind::invalid_input);
    }

    Result<> validate_node(std::size_t index, const IdRange& range) {
        if (index >= tree_.data.size()) return damaged("index out of range");
        const BucketTreeNode& node = tree_.data[index];
        if (node.range != range) return damaged("a bucket has the wrong range");
        ++nodes_;
        if (const auto* leaf = std::get_if<LeafBucket>(&node.data)) return validate_leaf(*leaf, range);
        const auto [left, right] = std::get<LeftRight>(node.data);
        if (left <= index || right <= index) return damaged("a bucket comes before its parent");
        if (range.bits == 0) return damaged("a single id is split");
        QV_TRY(validate_node(left, range.lower_half()));
        return validate_node(right, range.upper_half());
    }

    Result<> validate_leaf(const LeafBucket& leaf, const IdRange& range) {
        if (leaf.nodes.size() > bucket_size) return damaged("a bucket is overfull");
        if (std::ranges::adjacent_find(leaf.nodes, std::greater_equal(), id_of) != leaf.nodes.end())
            return damaged("contacts are out of order");
        for (const RoutingTableNode& node : leaf.nodes) {
            if (!range.contains(node.contact.id)) return damaged("a contact lies outside its bucket");
            if (family_of(node.contact.address) != family_) return damaged("a contact of the other family");
        }
        contacts_ += leaf.nodes.size();
        return {};
    }

    const BucketTree& tree_;
    Family family_;
    std::size_t nodes_ = 0;
    std::uint64_t contacts_ = 0;
};

}  // namespace

NodeStatus RoutingTableNode::status(TimePoint now) const {
    // An age of exactly the timeout is neither recent nor old.
    const auto recent = [&](std::optional<TimePoint> time) {
        return time && now - *time < inactivity_timeout;
    };
    const auto old = [&](std::optional<TimePoint> time) { return time && now - *time > inactivity_timeout; };

    if (last_request && errors_in_a_row > 1) return NodeStatus::bad;
    if (last_request && last_response && (recent(last_response) || recent(last_query)))
        return NodeStatus::good;
    if ((old(last_query) || old(last_response)) && (!last_request || old(last_request)))
        return NodeStatus::questionable;
    return NodeStatus::unknown;
}

IdRange IdRange::everything() {
    IdRange range{.bits = Id160::bit_count};
    range.end_inclusive.bytes.fill(0xff);
    return range;
}

IdRange IdRange::lower_half() const {
    IdRange half = *this;
    half.end_inclusive.set_bit(Id160::bit_count - half.bits--, false);
    return half;
}

IdRange IdRange::upper_half() const {
    IdRange half = *this;
    half.start.set_bit(Id160::bit_count - half.bits--, true);
    return half;
}

Id160 IdRange::random_id() const {
    Id160 id;
    platform::fill_random(id.bytes);
    for (unsigned bit = 0; bit < Id160::bit_count - bits; ++bit) id.set_bit(bit, start.bit(bit));
    return id;
}

RoutingTable::RoutingTable(const Id160& own_id, TimePoint now, std::uint64_t max_size) : id_(own_id) {
    tree_.data.push_back({IdRange::everything(), LeafBucket{.last_refreshed = now}});
    tree_.max_size = max_size;
}

Result<RoutingTable> RoutingTable::restore(const Id160& own_id, Family family, BucketTree tree,
                                           std::uint64_t insertions) {
    QV_TRY(TreeValidator(tree, family).validate());
    RoutingTable table(own_id, TimePoint());
    table.tree_ = std::move(tree);
    table.insertions_ = insertions;
    return table;
}

InsertResult RoutingTable::add_node(const Contact& contact, TimePoint now) {
    if (find_node(contact.id)) return InsertResult::was_existing;
    for (;;) {
        if (const auto result = add_to_leaf(leaf_for(contact.id), contact, now)) return *result;
        const std::size_t full = find_leaf_index(contact.id);
        if (!tree_.data[full].range.contains(id_)) return InsertResult::ignored;
        split(full, now);
    }
}

// Nothing when only a split could help.
std::optional<InsertResult> RoutingTable::add_to_leaf(LeafBucket& leaf, const Contact& contact,
                                                      TimePoint now) {
    const auto bad = std::ranges::find(leaf.nodes, NodeStatus::bad,
                                       [&](const RoutingTableNode& node) { return node.status(now); });
    const bool replaces = bad != leaf.nodes.end();
    if (replaces) {
        platform::log_debug(log_target,
                            "replaced bad node RoutingTableNode {{ id: {}, addr: {}, errors_in_a_row: {} }}",
                            bad->contact.id.hex(), bad->contact.address.text(), bad->errors_in_a_row);
        leaf.nodes.erase(bad);
    } else if (tree_.size == tree_.max_size) {
        platform::log_trace(log_target, "can't add node to routing table, max size of {} reached",
                            tree_.max_size);
        return InsertResult::ignored;
    } else if (leaf.nodes.size() == bucket_size) {
        return std::nullopt;
    } else {
        ++tree_.size;
    }
    leaf.nodes.insert(std::ranges::lower_bound(leaf.nodes, contact.id, {}, id_of), RoutingTableNode{contact});
    leaf.last_refreshed = now;
    ++insertions_;
    return replaces ? InsertResult::replaced_bad : InsertResult::added;
}

void RoutingTable::split(std::size_t index, TimePoint now) {
    const IdRange range = tree_.data[index].range;
    const LeafBucket full = std::get<LeafBucket>(tree_.data[index].data);
    tree_.data[index].data = LeftRight{tree_.data.size(), tree_.data.size() + 1};
    for (const IdRange& half : {range.lower_half(), range.upper_half()}) {
        LeafBucket leaf{.last_refreshed = now};
        std::ranges::copy_if(
            full.nodes, std::back_inserter(leaf.nodes), [&](const Id160& id) { return half.contains(id); },
            id_of);
        tree_.data.push_back({half, std::move(leaf)});
    }
}

void RoutingTable::mark_outgoing_request(const Id160& id, TimePoint now) {
    if (RoutingTableNode* node = find_node(id)) node->last_request = now;
}

void RoutingTable::mark_response(const Id160& id, TimePoint now) {
    RoutingTableNode* node = find_node(id);
    if (!node) return;
    node->last_response = now;
    if (!node->last_request) node->last_request = now;
    node->errors_in_a_row = 0;
    leaf_for(id).last_refreshed = now;
}

void RoutingTable::mark_error(const Id160& id) {
    if (RoutingTableNode* node = find_node(id)) ++node->errors_in_a_row;
}

void RoutingTable::mark_last_query(const Id160& id, TimePoint now) {
    if (RoutingTableNode* node = find_node(id)) node->last_query = now;
}

std::vector<Contact> RoutingTable::closest_to(const Id160& target, TimePoint now) const {
    auto nodes = all_nodes();
    const std::span best = std::span(nodes).first(std::min(nodes.size(), bucket_size));
    const auto rank = [&](const RoutingTableNode* node) {
        return std::pair(node->status(now), node->contact.id.distance_to(target));
    };
    std::ranges::partial_sort(nodes, nodes.begin() + std::ssize(best), {}, rank);
    std::vector<Contact> contacts;
    std::ranges::transform(best, std::back_inserter(contacts), &RoutingTableNode::contact);
    return contacts;
}

bool RoutingTable::has_good_contact(TimePoint now) const {
    return std::ranges::any_of(all_nodes(), [&](const RoutingTableNode* node) {
        return node->contact.id != id_ && node->status(now) == NodeStatus::good;
    });
}

std::vector<Contact> RoutingTable::doubtful_contacts(TimePoint now) const {
    std::vector<Contact> contacts;
    for (const RoutingTableNode* node : all_nodes()) {
        const NodeStatus status = node->status(now);
        if (status == NodeStatus::questionable || status == NodeStatus::unknown)
            contacts.push_back(node->contact);
    }
    return contacts;
}

std::vector<IdRange> RoutingTable::stale_buckets(TimePoint now) const {
    std::vector<IdRange> ranges;
    for (const BucketTreeNode& node : tree_.data) {
        const auto* leaf = std::get_if<LeafBucket>(&node.data);
        if (leaf && now - leaf->last_refreshed >= inactivity_timeout) ranges.push_back(node.range);
    }
    return ranges;
}

std::size_t RoutingTable::find_leaf_index(const Id160& id) const {
    std::size_t index = 0;
    while (const auto* halves = std::get_if<LeftRight>(&tree_.data[index].data))
        index = tree_.data[halves->left].range.contains(id) ? halves->left : halves->right;
    return index;
}

LeafBucket& RoutingTable::leaf_for(const Id160& id) {
    return std::get<LeafBucket>(tree_.data[find_leaf_index(id)].data);
}

RoutingTableNode* RoutingTable::find_node(const Id160& id) {
    auto& nodes = leaf_for(id).nodes;
    const auto found = std::ranges::find(nodes, id, id_of);
    return found == nodes.end() ? nullptr : &*found;
}

std::vector<const RoutingTableNode*> RoutingTable::all_nodes() const {
    std::vector<const RoutingTableNode*> nodes;
    nodes.reserve(tree_.size);
    for (const BucketTreeNode& branch : tree_.data) {
        if (const auto* leaf = std::get_if<LeafBucket>(&branch.data)) {
            for (const RoutingTableNode& node : leaf->nodes) nodes.push_back(&node);
        }
    }
    return nodes;
}

}  // namespace qv::dht
