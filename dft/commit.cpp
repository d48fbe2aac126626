/// The commit of a Fourier transform: one node for each dimension, filled with what the core's
/// planning reads.

#include <algorithm>
#include <bit>

#include "dft/allocators.hpp"
#include "zeb_core/dft/routines.hpp"

namespace zeb::dft {
namespace {

/// The nodes that were made stay linked after a failure: they are the entry's to free.
int build_chain(node& head) {
  // The head stands for dimension 0, so the loop makes rank - 1 nodes. A link that is already
  // taken ends it before anything is overwritten.
  node* last = &head;
  for (int index = 1; index < head.rank; ++index) {
    if (last->next != nullptr) return ZEB_DFT_CHAIN_EXISTS;
    const int status = zeb_dft_create_node(&last->next, head.precision, head.domain, 1,
                                           &head.dimensions[index], head.allocator_choice);
    if (status != ZEB_DFT_SUCCESS) return status;
    last->next->previous = last;
    last = last->next;
  }
  return ZEB_DFT_SUCCESS;
}

// Only dimension 0 is halved on the complex side: a length of 8 gives 5. A length of 12 is binary
// 1100, with two bits set, so it is no power of two and its highest bit is 3.
void describe_dimension(node& own, int index, const dimension& given) {
  const auto bits = static_cast<unsigned>(given.length);
  own.index = index;
  own.length = given.length;
  own.complex_length = index == 0 ? given.length / 2 + 1 : given.length;
  own.input_stride = given.input_stride;
  own.output_stride = given.output_stride;
  own.is_no_power_of_two = std::popcount(bits) > 1;
  own.highest_bit = static_cast<int>(std::bit_width(bits)) - 1;
  own.is_planned = false;
}

void describe_dimensions(node& head) {
  // Both products run along the chain: lengths 4 and 6 leave 4 and 24 in their nodes, and complex
  // lengths 3 and 6 leave 3 and 18. The head's own partial products then give way to the totals.
  std::int64_t product = 1, complex_product = 1;
  int largest = 1;
  node* own = &head;
  for (int index = 0; index < head.rank; ++index, own = own->next) {
    own->rank = head.rank;
    describe_dimension(*own, index, head.dimensions[index]);
    own->product = product *= own->length;
    own->complex_product = complex_product *= own->complex_length;
    largest = std::max(largest, own->length);
  }
  head.product = product;
  head.complex_product = complex_product;
  for (own = &head; own != nullptr; own = own->next) own->largest_length = largest;
}

/// One node scales for all: the first of the shortest that transform anything.
void place_scale(node& head) {
  node* chosen = &head;
  for (node* own = &head; own != nullptr; own = own->next) {
    own->double_scale = {1, 1};
    own->single_scale = {1, 1};
    // Lengths 1, 16, 8, 8 choose the first 8. If every length is 1, the head keeps the scale. The
    // other nodes stay at 1, so the asked scale is applied once.
    if (own->length > 1 && (chosen->length == 1 || chosen->length > own->length)) chosen = own;
  }
  chosen->double_scale = head.asked_scale;
  chosen->single_scale = {static_cast<float>(head.asked_scale.forward),
                          static_cast<float>(head.asked_scale.backward)};
}

// The order matters: the rank must be set before the chain is built from it, and the lengths must
// be in the nodes before place_scale compares them.
int commit(node& head, int (*commit_in_core)(node*)) {
  zeb_dft_install_allocators(head.allocator_choice);
  head.set_up(&head);
  head.rank = static_cast<int>(head.dimensions.size());
  if (const int status = build_chain(head); status != ZEB_DFT_SUCCESS) return status;

  describe_dimensions(head);
  place_scale(head);
  for (node* own = &head; own != nullptr; own = own->next) {
    own->batch = head.asked_batch;
    own->settings = head.settings;
  }
  head.layer_threads = head.layer_thread_limit = 1;

  const int status = commit_in_core(&head);
  // A refusal by the core leaves the flag as it was.
  if (status == ZEB_DFT_SUCCESS) head.flags &= ~node::needs_commit;
  return status;
}

}  // namespace
}  // namespace zeb::dft

#define ZEB_EXPORT_COMMIT(p, kind)                                               \
  int zeb_dft_commit_node_##p##_##kind##_omp(zeb_dft_descriptor head) noexcept { \
    return zeb::dft::commit(*head, zeb_dft_commit_descriptor_core_##p##_##kind); \
  }
ZEB_DFT_FOR_COMMITS(ZEB_EXPORT_COMMIT)
