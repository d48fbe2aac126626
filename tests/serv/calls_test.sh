#!/usr/bin/env bash
# calls_test.sh LAYER CORE_OBJECT...: a kernel in core/ calls neither the layer nor an entry, except
# to ask for threads and where the list below says why.
source "$(dirname "$0")/check.sh"
layer=$1 objects=("${@:2}")

thread_services='zeb_serv_(get_max_threads|set_num_threads_local)|zeb_vsl_serv_threader_sections'
exceptions=$(sed 's/ *#.*//' <<'END'
core/blas/packed_gemm.cpp zeb_blas_?gemm            # parallel on purpose
core/dft/commit.cpp zeb_dft_bless_node_omp          # asks for the number of threads
core/dft/compute.cpp zeb_dft_?1d_via_2d_b           # parallel on purpose
core/dft/compute.cpp zeb_dft_?1d_via_2d_f
core/direct_solver/ordering/steps.cpp zeb_kiv_metis_mlevelnesteddissection_vortane  # recursion
core/lapack/tridiagonal_reduction.cpp zeb_lapack_?latrd  # parallel on purpose
core/lapack/trti2.cpp zeb_blas_?trmm                # parallel on purpose
core/lapack/trti2.cpp zeb_blas_?trsm
core/trans/imatcopy.cpp zeb_trans_zeb_?imatcopy_square_t_par  # a hook
END
)

calls_up() {
  { nm -AD --defined-only "$layer" && nm -Ag "${objects[@]}"; } | awk -v services="^($thread_services)$" '
    !sub(/.*zeb_core\.dir\/(\.\/)?core\//, "core/") { if ($(NF - 1) != "U") above[$NF]; next }
    $(NF - 1) == "U" && $NF !~ services { calls[$1 " " $NF] = $NF }
    END { for (call in calls) if (calls[call] in above) print call }' |
    sed -E 's/\.o: / /; s/_[sdcz](1d|gemm|trmm|trsm|latrd|imatcopy)/_?\1/' | LC_ALL=C sort -u
}
expect "$exceptions" calls_up
