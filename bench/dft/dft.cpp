/*
 * Times forward complex transforms in double precision, with FFTW as the peer where it is built
 * in. `measure_dft` commits one descriptor, runs it on buffers that the peer shares, and frees it
 * after the row. The large transforms give the peer the maximum number of threads, the short lines
 * a single one.
 */
#include "zeb/dft.h"

#include <numeric>

#include "bench/peers/fftw.hpp"
#include "bench/random_array.hpp"

namespace zeb::bench {
namespace {

void measure_dft(const std::string& name, const std::vector<int>& lengths, bool in_place,
                 int peer_threads) {
  const auto x = random_array<zeb_complex_double>(
      std::accumulate(lengths.begin(), lengths.end(), 1, std::multiplies<>()));
  // `input` gets its values from the reset, which copies `x` into it before a run. In place,
  // `output` stays empty.
  const array<zeb_complex_double> input(x.size()), output(in_place ? 0 : x.size());
  zeb_dft_descriptor dft;
  zeb_dft_create_descriptor_d_md(&dft, ZEB_DFT_COMPLEX, std::ssize(lengths), lengths.data());
  zeb_dft_set_placement(dft, in_place ? ZEB_DFT_IN_PLACE : ZEB_DFT_OUT_OF_PLACE);
  zeb_dft_commit_descriptor(dft);

  // The clock is too coarse for one short transform.
  const int calls = x.size() < 10'000 ? 100 : 1;
  // The reset comes before a batch, not between its calls, so a batch in place would go on to
  // transform its own results. The lines short enough for a batch run out of place.
  const auto repeated = [calls](const action& once) -> action {
    return [=] {
      for (int call = 0; call < calls; ++call) once();
    };
  };
  std::vector<peer> peers;
  // This function is not a template, so the block has to compile without FFTW too.
  if constexpr (ZEB_WITH_FFTW) {
    peers.push_back(fftw_transform(lengths, input.data(), in_place ? input.data() : output.data(),
                                   peer_threads));
    peers.back().work = repeated(peers.back().work);
  }
  measure({.problem = (calls > 1 ? by(calls) + " x " : "") + "complex " + name +
                      (in_place ? ", in place" : ""),
           .layer = repeated([&] {
             in_place ? zeb_dft_compute_forward(dft, input.data())
                      : zeb_dft_compute_forward_out(dft, input.data(), output.data());
           }),
           .reset = [&] { std::copy(x.begin(), x.end(), input.begin()); },
           .peers = peers});
  // The actions use `dft`, so it must live until `measure` has returned.
  zeb_dft_free_descriptor(&dft);
}

const family large_transforms("dft/large", [] {
  const int threads = zeb_serv_get_max_threads();
  measure_dft("2048^2", {2048, 2048}, true, threads);
  measure_dft("256^3", {256, 256, 256}, true, threads);
  measure_dft("2^22", {1 << 22}, false, threads);
  measure_dft("2^23", {1 << 23}, true, threads);
});

const family lines("dft/line", [] {
  for (const int n : {256, 1024, 4096, 1000, 1009}) measure_dft("line of " + by(n), {n}, false, 1);
});

}  // namespace
}  // namespace zeb::bench
