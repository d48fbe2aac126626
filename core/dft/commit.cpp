/// Nodes, and the tables that a commit hangs on them.

#include "core/dft/tables.hpp"
#include "zeb_core/dft/routines.hpp"

namespace zeb::dft {
namespace {

// Strides count elements of each side's own type, and dimension 0 has neighbouring elements. A
// real row of 8 has a half spectrum of 5 complex numbers, so output rows lie 5 apart, while input
// rows lie 8 reals apart, or 10 when padded. What is left in `input` and `output` after the loop
// is the distance between whole transforms of a batch.
void set_up(node* head) {
  const bool is_halved =
      head->domain == ZEB_DFT_REAL && head->settings.real_form == ZEB_DFT_HALF_SPECTRUM;
  // In place, a row of reals must have room for its own spectrum, and 2 * (n / 2 + 1) reals fill
  // the same bytes as n / 2 + 1 complex numbers. Without the padding, the spectrum of one row
  // would run into the next.
  const bool is_padded = is_halved && head->settings.placement == ZEB_DFT_IN_PLACE;
  std::int64_t input = 1, output = 1;
  for (dimension& own : head->dimensions) {
    const bool is_first = &own == head->dimensions.begin();
    const std::int64_t half = own.length / 2 + 1;
    own.input_stride = input;
    own.output_stride = output;
    input *= is_first && is_padded ? 2 * half : own.length;
    output *= is_first && is_halved ? half : own.length;
  }
  head->asked_batch = {1, input, output};
}

owned<node> new_node(precision kind, int domain, std::span<const dimension> dimensions,
                     int allocator_choice) {
  auto made = make_owned<node>(node{.precision = kind,
                                    .domain = domain,
                                    .allocator_choice = allocator_choice,
                                    .dimensions = array<dimension>(dimensions),
                                    .set_up = set_up});
  zeb_dft_bless_node_omp(made.get());
  return made;
}

// Hides the element type behind the common entry signature. The direction is a template argument,
// so the two directions have different addresses, and last_stage relies on that to tell which one
// it was handed. The scale is read from the node at each call.
template <class R, direction way>
int transform_line(const void* source, void* destination, const node* own, void* work) {
  using T = std::complex<R>;
  (*tables_on<R>(*own).line)(static_cast<const T*>(source), static_cast<T*>(destination),
                             {way, own->scale<R>(way)}, static_cast<T*>(work));
  return ZEB_DFT_SUCCESS;
}

enum class use { line, real_line, lines };

/// `whole` is the length of the long transform whose first stage this is.
template <class R>
void plan_node(node& own, use wanted, int whole = 0) {
  // The tables are built apart and moved into the node at the end, so an exception while they are
  // built leaves this node as it was.
  auto made = make_owned<tables_of<R>>();
  std::size_t work_length = 0;
  if (wanted == use::line) {
    work_length = made->line.emplace(own.length).work_length();
  } else if (wanted == use::lines) {
    // A dimension's stride is also the number of neighbouring lines that can be gathered together.
    // That number settles how many lanes and bundles the plan uses.
    work_length = made->lines.emplace(own.length, own.output_stride, whole).work_length();
  } else {
    work_length = made->real.emplace(own.length).work_length();
    // The packed form passes through a half spectrum.
    if (own.settings.real_form == ZEB_DFT_PACKED) work_length += own.complex_length;
  }
  own.tables = std::move(made);
  // with_work takes the maximum of these over the chain, so each node has to state its full need
  // here.
  own.scratch_bytes = work_length * sizeof(std::complex<R>);
  (std::is_same_v<R, float> ? own.single_entry : own.double_entry) = {transform_line<R, forward>,
                                                                      transform_line<R, backward>};
  own.is_planned = true;
}

// A stage is a node outside the chain, with a single dimension. Its stride is set by hand to the
// number of lines it will meet: 65536 points with stages of 256 give 256 lines.
template <class R>
owned<node> new_stage(const node& head, int length, use wanted, int whole) {
  const dimension only{length};
  auto stage = new_node(head.precision, head.domain, {&only, 1}, head.allocator_choice);
  stage->length = length;
  stage->output_stride = head.length / length;
  plan_node<R>(*stage, wanted, whole);
  return stage;
}

/// Null if the transform is too short for it.
template <class R>
owned<four_step_plan> plan_four_steps(const node& head) {
  constexpr int element_bytes = sizeof(std::complex<R>);
  const bool in_place = head.settings.placement == ZEB_DFT_IN_PLACE;
  int n1, mode;
  if (!zeb_dft_four_step_choice(head.length, element_bytes, in_place, &n1, &mode)) return nullptr;

  auto plan = make_owned<four_step_plan>();
  plan->n1 = n1;
  plan->n2 = head.length / n1;
  // Rows a power of two apart would share their places in the cache.
  plan->ld = plan->n2 + 128 / element_bytes;
  plan->mode = static_cast<four_step_plan::mode_type>(mode);
  const bool by_rows = mode == four_step_plan::by_rows;
  // Only the first stage is told the whole length, which makes its plan multiply the results by
  // the twiddles between the stages. The last stage gets 0 and therefore none.
  plan->first_stage = new_stage<R>(head, n1, use::lines, head.length);
  // With by_rows the second transforms run along contiguous rows of the buffer. Otherwise their
  // elements lie n1 apart, and neighbouring lines are taken together.
  plan->last_stage = new_stage<R>(head, plan->n2, by_rows ? use::line : use::lines, 0);
  if (by_rows) plan->cached_buffer = array<std::byte>(elements(n1, plan->ld) * element_bytes);
  return plan;
}

// Old plans go first, because complex_transform looks at four_step before anything else, and one
// left from an earlier commit would win over new tables. Just one of the two is then made for the
// head: four steps for a long complex transform of rank 1, its own tables in the other cases.
template <class R>
int plan_chain(node& head) {
  head.tables.reset();
  head.four_step.reset();
  const bool is_real = head.domain == ZEB_DFT_REAL;
  if (!is_real && head.rank == 1) head.four_step = plan_four_steps<R>(head);
  if (!head.four_step) plan_node<R>(head, is_real ? use::real_line : use::line);
  for (node* own = head.next; own != nullptr; own = own->next) plan_node<R>(*own, use::lines);
  head.is_planned = true;
  return ZEB_DFT_SUCCESS;
}

int commit_s(node& head) { return plan_chain<float>(head); }
int commit_d(node& head) { return plan_chain<double>(head); }

}  // namespace
}  // namespace zeb::dft

// The result is null until the node is complete. After that, release() hands ownership to the
// caller.
int zeb_dft_create_node(zeb::dft::node** created, int precision, int domain, int count,
                        const zeb::dft::dimension* dimensions, int allocator_choice) noexcept {
  *created = nullptr;
  return zeb::unless_refused(ZEB_DFT_NO_MEMORY, [&]() -> int {
    *created = zeb::dft::new_node(zeb::dft::precision{precision}, domain,
                                  std::span(dimensions, count), allocator_choice)
                   .release();
    return ZEB_DFT_SUCCESS;
  });
}

// Only `p` selects code, through commit_s or commit_d. `kind` goes into the exported name and
// nowhere else.
#define ZEB_EXPORT_COMMIT(p, kind)                                                              \
  int zeb_dft_commit_descriptor_core_##p##_##kind(zeb::dft::node* head) noexcept {              \
    return zeb::unless_refused(ZEB_DFT_NO_MEMORY, [&] { return zeb::dft::commit_##p(*head); }); \
  }
ZEB_DFT_FOR_COMMITS(ZEB_EXPORT_COMMIT)
