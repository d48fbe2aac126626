/// The descriptor that a user holds: its checks, and its way through the layer's entries.

#include "zeb_core/dft/routines.hpp"

namespace zeb::dft {
namespace {

/// Padded rows of the largest element must still be addressable.
bool are_sound(std::span<const int> lengths) {
  // The product starts at two double complex elements and takes in one length after another. With
  // 16-byte elements, three lengths of 2^20 give 2^25, 2^45 and then 2^65, which overflows and is
  // refused. The search stops there, so a wrapped product is never used again.
  std::int64_t bytes = 2 * sizeof(zeb_complex_double);
  return std::all_of(lengths.begin(), lengths.end(), [&](int length) {
    return length >= 1 && !__builtin_mul_overflow(bytes, length, &bytes);
  });
}

/// Without the lengths of 1, which would hide that the rest is one long line. A real transform's
/// first dimension stays: its results are padded.
array<dimension> transformed_dimensions(int domain, std::span<const int> lengths) {
  array<dimension> dimensions;
  for (const int& length : lengths) {
    // Compares addresses, not values, to find the first length, which is why the loop variable
    // must be a reference. Lengths 1, 8, 1 become 8 for a complex transform, but 1, 8 for a real
    // one.
    const bool is_padded = domain == ZEB_DFT_REAL && &length == &lengths.front();
    if (length > 1 || is_padded) dimensions.push_back({length});
  }
  // A complex transform whose lengths are all 1 would otherwise have no dimension left.
  if (dimensions.empty()) dimensions.push_back({1});
  return dimensions;
}

int create(node** handle, precision kind, int domain, int count, const int* lengths) {
  if (handle == nullptr) return ZEB_DFT_BAD_ARGUMENT;
  *handle = nullptr;
  if (domain != ZEB_DFT_COMPLEX && domain != ZEB_DFT_REAL) return ZEB_DFT_BAD_ARGUMENT;
  // The count and the pointer are tested before the span is formed from them.
  if (count < 1 || lengths == nullptr || !are_sound(std::span(lengths, count))) {
    return ZEB_DFT_BAD_ARGUMENT;
  }
  // Building the list allocates, and the exported callers are noexcept, so it happens inside the
  // wrapper that is given the out-of-memory code.
  return unless_refused(ZEB_DFT_NO_MEMORY, [&]() -> int {
    const array<dimension> dimensions = transformed_dimensions(domain, std::span(lengths, count));
    return zeb_dft_create_node(handle, kind, domain, static_cast<int>(dimensions.size()),
                               dimensions.data(), 0);
  });
}

void free_chain(node& head) {
  // Detaches the chain first, so the head never points at freed nodes. Each successor is read
  // before reset() lets go of the node that holds it. The head itself stays.
  for (owned<node> own(std::exchange(head.next, nullptr)); own;) own.reset(own->next);
}

/// Calls change() if the new setting `is_sound`.
template <class Change>
int set(node* head, bool is_sound, Change change) {
  if (head == nullptr || !is_sound) return ZEB_DFT_BAD_ARGUMENT;
  change();
  // Even an unchanged value calls for a new commit; until then compute() refuses the descriptor.
  head->flags |= node::needs_commit;
  return ZEB_DFT_SUCCESS;
}

#define ZEB_COMMIT_ENTRY(p, kind) zeb_dft_commit_node_##p##_##kind##_omp,
/// By precision, then real or not, then several dimensions or not.
constexpr int (*commit_entries[])(node*) = {ZEB_DFT_FOR_COMMITS(ZEB_COMMIT_ENTRY)};

struct compute_entries {
  int (*in_place)(node* const*, void*, int);
  int (*out_of_place)(node* const*, const void*, void*, int);
};

// Gives an in-place entry that takes two arrays the one-array signature of compute_entries. The
// entry is a template argument, so the result is a plain function that fits in a constant table.
template <auto entry>
int without_second_array(node* const* handle, void* data, int last) {
  return entry(handle, data, nullptr, last);
}

#define ZEB_ONE_TYPE(direction, letters)                  \
  compute_entries {                                       \
    zeb_dft_compute_##direction##_##letters##_par,        \
        zeb_dft_compute_##direction##_##letters##_out_par \
  }
#define ZEB_TWO_TYPES(direction, letters)                                \
  compute_entries {                                                      \
    without_second_array<zeb_dft_compute_##direction##_##letters##_par>, \
        zeb_dft_compute_##direction##_##letters##_out_par                \
  }

// Each in single and double precision.
constexpr by_direction<compute_entries> complex_entries[] = {
    {ZEB_ONE_TYPE(forward, c), ZEB_ONE_TYPE(backward, c)},
    {ZEB_ONE_TYPE(forward, z), ZEB_ONE_TYPE(backward, z)}};
constexpr by_direction<compute_entries> packed_entries[] = {
    {ZEB_ONE_TYPE(forward, s), ZEB_ONE_TYPE(backward, s)},
    {ZEB_ONE_TYPE(forward, d), ZEB_ONE_TYPE(backward, d)}};
constexpr by_direction<compute_entries> half_spectrum_entries[] = {
    {ZEB_TWO_TYPES(forward, sc), ZEB_TWO_TYPES(backward, cs)},
    {ZEB_TWO_TYPES(forward, dz), ZEB_TWO_TYPES(backward, zd)}};

int compute(node* head, direction way, int placement, const void* input, void* output) {
  if (head == nullptr) return ZEB_DFT_BAD_ARGUMENT;
  // The placement of the call must be the one that was set, as the commit was made for that
  // setting.
  if ((head->flags & node::needs_commit) != 0 || head->settings.placement != placement) {
    return ZEB_DFT_WRONG_STATE;
  }
  // Only identical pointers are caught here; arrays that partly overlap pass this test.
  if (placement == ZEB_DFT_OUT_OF_PLACE && input == output) return ZEB_DFT_BAD_ARGUMENT;
  // The real form counts for real transforms only; a complex one takes its family whatever the
  // setting.
  const auto& family = head->domain == ZEB_DFT_COMPLEX              ? complex_entries
                       : head->settings.real_form == ZEB_DFT_PACKED ? packed_entries
                                                                    : half_spectrum_entries;
  const compute_entries& entries = family[head->precision][way];
  // The in-place callers pass the same pointer as input and output, so either would do here.
  return placement == ZEB_DFT_IN_PLACE ? entries.in_place(&head, output, 0)
                                       : entries.out_of_place(&head, input, output, 0);
}

}  // namespace
}  // namespace zeb::dft

using namespace zeb::dft;

#define ZEB_EXPORT_CREATE(p, kind)                                             \
  ZEB_API ZEB_DFT_CREATE_1D(zeb_dft_create_descriptor_##p##_1d, , ) noexcept { \
    return create(handle, kind, domain, 1, &n);                                \
  }                                                                            \
  ZEB_API ZEB_DFT_CREATE_MD(zeb_dft_create_descriptor_##p##_md, , ) noexcept { \
    return create(handle, kind, domain, count, lengths);                       \
  }
ZEB_EXPORT_CREATE(s, single_precision)
ZEB_EXPORT_CREATE(d, double_precision)

int zeb_dft_set_placement(node* head, int placement) noexcept {
  return set(head, placement == ZEB_DFT_IN_PLACE || placement == ZEB_DFT_OUT_OF_PLACE,
             [&] { head->settings.placement = placement; });
}

int zeb_dft_set_forward_scale(node* head, double scale) noexcept {
  // Any scale is accepted, zero included. It is kept as the asked scale, apart from the settings,
  // and takes a commit like them.
  return set(head, true, [&] { head->asked_scale.forward = scale; });
}

int zeb_dft_set_backward_scale(node* head, double scale) noexcept {
  return set(head, true, [&] { head->asked_scale.backward = scale; });
}

int zeb_dft_set_real_form(node* head, int form) noexcept {
  // This is evaluated before set() checks the head, so it needs its own null test. Dimensions are
  // counted after lengths of 1 were dropped: a real 8 by 1 transform may pack, while 1 by 8 keeps
  // both dimensions and may not.
  const bool may_pack = head && head->domain == ZEB_DFT_REAL && head->dimensions.size() == 1;
  return set(head, form == ZEB_DFT_HALF_SPECTRUM || (form == ZEB_DFT_PACKED && may_pack),
             [&] { head->settings.real_form = form; });
}

int zeb_dft_commit_descriptor(node* head) noexcept {
  if (head == nullptr) return ZEB_DFT_BAD_ARGUMENT;
  // Marked before anything is torn down, since the descriptor has lost its old chain from the next
  // line on. Clearing the flag is left to the commit entry.
  head->flags |= node::needs_commit;
  free_chain(*head);
  const bool is_real = head->domain == ZEB_DFT_REAL, has_several = head->dimensions.size() > 1;
  // The index must follow the order of the table: precision 1, real, one dimension gives 4 + 2 + 0
  // = 6.
  return commit_entries[4 * head->precision + 2 * is_real + has_several](head);
}

int zeb_dft_compute_forward(node* head, void* data) noexcept {
  return compute(head, forward, ZEB_DFT_IN_PLACE, data, data);
}

int zeb_dft_compute_backward(node* head, void* data) noexcept {
  return compute(head, backward, ZEB_DFT_IN_PLACE, data, data);
}

int zeb_dft_compute_forward_out(node* head, const void* input, void* output) noexcept {
  return compute(head, forward, ZEB_DFT_OUT_OF_PLACE, input, output);
}

int zeb_dft_compute_backward_out(node* head, const void* input, void* output) noexcept {
  return compute(head, backward, ZEB_DFT_OUT_OF_PLACE, input, output);
}

int zeb_dft_free_descriptor(node** handle) noexcept {
  if (handle == nullptr) return ZEB_DFT_BAD_ARGUMENT;
  // The caller's handle is emptied first, so freeing it again finds null and succeeds. The chain
  // goes before the head, which its owner releases at the end of this statement.
  if (const zeb::owned<node> head{std::exchange(*handle, nullptr)}) free_chain(*head);
  return ZEB_DFT_SUCCESS;
}
