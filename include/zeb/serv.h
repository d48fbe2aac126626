/// Thread control, the processor, and the verbose line.
///
/// The number of threads is the calling thread's override, which products of sparse handles ignore,
/// or else the number of cores. Neither a process-wide call nor an environment variable sets it.
///
/// A function declared twice here has two names.
#pragma once

#include "zeb/types.h"

/// The number of threads that a driver called from this thread plans for; at least 1.
ZEB_DECLARE(int zeb_serv_get_max_threads(void))
ZEB_DECLARE(int zeb_serv_zeb_get_max_threads(void))

/// Overrides that number for the calling thread (0 or less: no override) and returns the previous
/// override.
ZEB_DECLARE(int zeb_serv_set_num_threads_local(int n))
ZEB_DECLARE(int zeb_serv_zeb_set_num_threads_local(int n))

/// The processor, as the first of these calls found it. A container's processors count as the whole
/// machine, whatever quota of their time it has; a process confined to some of them, as by
/// `taskset`, counts as having a single one.
ZEB_DECLARE(int zeb_serv_get_ncpus(void))          ///< Packages.
ZEB_DECLARE(int zeb_serv_get_ncorespercpu(void))   ///< Cores in each package, rounded down.
ZEB_DECLARE(int zeb_serv_get_nlogicalcores(void))  ///< Logical processors.
ZEB_DECLARE(int zeb_serv_get_ht(void))             ///< 1 if these outnumber the cores, else 0.

/// The processor's highest frequency in GHz, or 0 if the system does not tell.
ZEB_DECLARE(double zeb_serv_getmaxcpufrequency(void))

/// Which threading layer this is: 4.
ZEB_DECLARE(int zeb_serv_get_thread_layer(void))

/// Settings that this layer does not have: the calls do nothing.
ZEB_DECLARE(void zeb_serv_set_num_threads(int n))
ZEB_DECLARE(void zeb_serv_zeb_set_num_threads(int n))
ZEB_DECLARE(void zeb_serv_set_dynamic(int dynamic))
ZEB_DECLARE(void zeb_serv_zeb_set_dynamic(int dynamic))
ZEB_DECLARE(void zeb_serv_set_num_stripes(int stripes))

/// These do nothing either, and return 1. The domains of the library are 1 BLAS, 2 FFT, 3 vector
/// math and 4 the direct solver.
ZEB_DECLARE(int zeb_serv_domain_set_num_threads(int n, int domain))
ZEB_DECLARE(int zeb_serv_zeb_domain_set_num_threads(int n, int domain))
ZEB_DECLARE(int zeb_serv_domain_get_max_threads(int domain))
ZEB_DECLARE(int zeb_serv_zeb_domain_get_max_threads(int domain))
ZEB_DECLARE(int zeb_serv_get_dynamic(void))
ZEB_DECLARE(int zeb_serv_zeb_get_dynamic(void))
ZEB_DECLARE(int zeb_serv_get_num_stripes(void))

/// Whether the caller is inside an OpenMP region: always answered with 0.
ZEB_DECLARE(int zeb_serv_omp_in_parallel(void))

/// The number of MPI processes on this node, or -1 if the environment does not tell. The first of
/// these variables that holds a positive number counts:
///
///   ZEB_MPI_PPN, Q_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE, Q_MPI_PIN_MAPPING (up to its first
///   colon), OMPI_COMM_WORLD_LOCAL_SIZE, MPI_LOCALNRANKS
///
/// They are read once: by this call or by the first query of the processor.
ZEB_DECLARE(int zeb_serv_mpi_get_ppn(void))

/// The version of the library; the texts live as long as it is loaded.
typedef struct zeb_version {
  int major, minor, update;
  const char* status;
  const char* build;
  const char* processor;
  const char* architecture;
} zeb_version;
ZEB_DECLARE(void zeb_serv_getversion(zeb_version* version))

/// Prints a line with the text of a call, its duration and the threading state, and a banner before
/// the first line of the process. They are appended to the file that the environment variable
/// ZEB_VERBOSE_FILE names, or go to standard output. No routine reports itself: the file gets only
/// what a caller reports here. `iface` is the caller's interface, for the banner: 0 none, 1 lp64,
/// 2 ilp64, -1 cdecl, -2 stdcall.
ZEB_DECLARE(void zeb_serv_print_verbose_info(int iface, const char* call, double seconds))
