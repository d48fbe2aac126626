/// The sparse direct solver: A x = b by a supernodal Cholesky, LDL or LU factorization.
///
///   void* handle[64] = {0};
///   int parameters[64], one = 1, type = ZEB_KIV_REAL_UNSYMMETRIC, quiet = 0, error;
///   int phase = ZEB_KIV_ANALYSE_TO_SOLVE;
///   zeb_kiv_vortane_recommended(type, 0, parameters);
///   parameters[ZEB_KIV_ZERO_BASED] = 1;
///   zeb_kiv_vortane(handle, &one, &one, &type, &phase, &n, values, row_starts, columns, NULL,
///                   &nrhs, parameters, &quiet, b, x, &error);
///
/// The same call with another phase goes on from there: ZEB_KIV_SOLVE for another b,
/// ZEB_KIV_FACTORIZE_AND_SOLVE for new values in the same pattern, and ZEB_KIV_RELEASE at the end.
#pragma once

#include "zeb/types.h"

/// A position among the values of a factor, a count of values or a count of bytes.
typedef int64_t zeb_kiv_offset;

/// The number of pointers in a handle, and of entries in the parameter array.
enum { ZEB_KIV_HANDLE_LENGTH = 64, ZEB_KIV_PARAMETER_COUNT = 64 };

/// The matrix types. The unsymmetric ones store all entries, the others only the upper triangle: an
/// entry below the diagonal is ZEB_KIV_BAD_INPUT.
enum {
  ZEB_KIV_REAL_POSITIVE_DEFINITE = 2,
  ZEB_KIV_REAL_INDEFINITE = -2,
  ZEB_KIV_REAL_UNSYMMETRIC = 11,
  ZEB_KIV_HERMITIAN_POSITIVE_DEFINITE = 4,
  ZEB_KIV_HERMITIAN_INDEFINITE = -4,
  ZEB_KIV_COMPLEX_SYMMETRIC = 6,
  ZEB_KIV_COMPLEX_UNSYMMETRIC = 13
};

/// The phases. A word of two digits runs the steps from the first digit to the second.
enum {
  /// Afterwards zeb_kiv_vortane_report tells the size of the factor and the work, before you pay
  /// for them: random couplings can fill the whole matrix.
  ZEB_KIV_ANALYSE = 11,
  ZEB_KIV_ANALYSE_AND_FACTORIZE = 12,
  ZEB_KIV_ANALYSE_TO_SOLVE = 13,
  ZEB_KIV_FACTORIZE = 22,
  ZEB_KIV_FACTORIZE_AND_SOLVE = 23,
  /// With the old factor, also if the values are new: those need ZEB_KIV_FACTORIZE_AND_SOLVE.
  ZEB_KIV_SOLVE = 33,
  /// The three steps of a solve; each takes as b the x of the one before. Round a Schur complement
  /// the first leaves the reduced right-hand side in the marked rows, the second solves with the
  /// complement (with ZEB_KIV_SCHUR 1 the caller does that), and the third finds the other rows.
  ZEB_KIV_FORWARD_STEP = 331,
  ZEB_KIV_DIAGONAL_STEP = 332,
  ZEB_KIV_BACKWARD_STEP = 333,
  /// Frees all that the handle holds. It needs no argument but handle, phase and error.
  ZEB_KIV_RELEASE = -1
};

/// The entries of the parameter array, counted from 0, and who reads them: the analysis (A), a
/// factorization (F) or a solve (S). Other entries have no meaning. All zeros is a valid setting,
/// but zeros on the diagonal need the matching that zeb_kiv_vortane_recommended turns on.
enum {
  /// S. Not 0: the solution replaces b, and x is work space. If CGS finds none, b stays.
  ZEB_KIV_OVERWRITE_RHS = 5,
  /// Out. The refinement steps or CGS iterations of a solve, and the GMRES steps of all columns.
  ZEB_KIV_STEPS_DONE = 6,
  /// F, S. The most refinement steps. With 3 or more, a column that they leave inaccurate, or that
  /// a replaced pivot keeps from its last digits, gets up to 30 steps of GMRES, each of which keeps
  /// two vectors.
  ZEB_KIV_MOST_STEPS = 7,
  /// F. A pivot below delta times the cube root of epsilon (LU: the root) is replaced by +-delta,
  /// unless the type is positive definite. A value k makes delta 10^-k times the largest entry of
  /// the scaled matrix; 0 stands for the root of epsilon, or for LU epsilon to the power of 0.4 if
  /// ZEB_KIV_MOST_STEPS is 5 or more, if rows are marked or with ZEB_KIV_INVERSE. Where new values
  /// have outgrown the scale factors, or for partial solves fall short of them, the largest entry
  /// of the smallest row counts instead; where nothing is scaled or with ZEB_KIV_SCHUR, at most a
  /// thousand times that (single precision: 20 times), and on the context route marked rows then
  /// have a delta of their own.
  ZEB_KIV_PERTURBATION = 9,
  /// S. 0 solves with A, 1 with its conjugate transpose, 2 with its transpose.
  ZEB_KIV_SYSTEM = 11,
  /// A. Above 0: large entries are moved to the diagonal, and the matrix is scaled. No effect on
  /// positive definite types or with blocks.
  ZEB_KIV_MATCHING = 12,
  /// Out. The number of pivots that were replaced, often fewer than the rank deficiency of a
  /// singular matrix. Above 0 the factor is that of another matrix, which only a whole solve makes
  /// up for. In double precision, a Schur complement that this spoils ends as a rule with
  /// ZEB_KIV_INACCURATE. The inertia, the diagonal of the inverse and single steps may be far off
  /// with error 0. If the analysis is older than the values, a new one may need no replacement.
  ZEB_KIV_PERTURBED = 13,
  /// F. Types -2, -4 and 6: 0 or 2 pivots on the diagonal, else by Bunch and Kaufman's rule.
  ZEB_KIV_PIVOTING = 20,
  /// Out. The inertia: the numbers of positive and negative eigenvalues, for types 2, -2, 4 and -4.
  /// One that is zero but for rounding counts as either. A complement that is not factorized is
  /// left out. With new values under an old analysis, a nearly singular matrix may get other signs
  /// wrong too, although no pivot was replaced. A solve for a random b warns of that, if it is the
  /// first with the factor and ZEB_KIV_MOST_STEPS is 0: where the report has a backward error above
  /// 100 times epsilon, analyse again.
  ZEB_KIV_POSITIVE = 21,
  ZEB_KIV_NEGATIVE = 22,
  /// F. 1: a NaN among the values is the error ZEB_KIV_NAN.
  ZEB_KIV_CHECK_VALUES = 26,
  /// A. 1: the matrix, b and x are in single precision.
  ZEB_KIV_SINGLE = 27,
  /// A, S. In the analysis the permutation argument marks rows with 1. In a solve, 2: b is zero in
  /// all other rows; 3: only the marked rows of x are wanted, and the others are then undefined; 1:
  /// both; 0: a whole solve. In double precision, a part that the factor would spoil comes as a
  /// rule from a whole solve, or if the values are null, with ZEB_KIV_INACCURATE. Mark few rows: m
  /// of them become a dense block of the factor, which takes m^3 / 3 operations, or twice that for
  /// LU.
  ZEB_KIV_PARTIAL = 30,
  /// A. Not 0: row starts and columns count from 0, else from 1.
  ZEB_KIV_ZERO_BASED = 34,
  /// A. The permutation argument marks rows with 1, and a factorization leaves their Schur
  /// complement in x: m x m for m marked rows, with both triangles, row-major, in the caller's
  /// order. 1: the complement is not factorized, so there is no phase 33; 2: it is. Refused with
  /// ZEB_KIV_PARTIAL, in phases 13 and 23, and if no row is marked.
  ZEB_KIV_SCHUR = 35,
  /// A. b above 1: the arrays are BSR with blocks of b rows, and n counts block rows. Blocks are
  /// column-major if one-based, else row-major; symmetric types read the upper triangle of a
  /// diagonal block. -p: the arrays are CSR, and neighbouring rows that are p percent alike are
  /// worked on as one block. This is for unknowns that come in groups: a band joins into one dense
  /// block, as the report's factor entries show after phase 11. Neither is matched, so both need a
  /// sound diagonal.
  ZEB_KIV_BLOCKS = 36,
  /// F. 1: only some rows have new values since this matrix number was last factorized, and only
  /// the part of the factor that they reach is computed again. The permutation argument holds
  /// their count in entry 0 and the rows, from 0, in entries 1, 3, 5 and so on. An entry of a
  /// symmetric matrix counts for the row that stores it. The first factorization does everything,
  /// and so does the one after a failed call; after any other ZEB_KIV_PERTURBED is an upper bound.
  ZEB_KIV_CHANGED_ROWS = 38,
  /// A. 1: a factorization also finds the diagonal of the inverse. For real types, in memory and
  /// without ZEB_KIV_SCHUR; type 11 is then not matched.
  ZEB_KIV_INVERSE = 42,
  /// S. Above 0: phase 33 takes new values and runs CGS to so many digits, with the old factor as
  /// preconditioner.
  ZEB_KIV_CGS_DIGITS = 44,
  /// A. 1: LU without column pivots, scaling or perturbation.
  ZEB_KIV_ROW_PIVOTS_ONLY = 45,
  /// F. 1: the diagonals of matrix and factor are kept for zeb_kiv_vortane_diagonals.
  ZEB_KIV_KEEP_DIAGONALS = 46,
  /// A. 1: the Schur complement comes through zeb_kiv_vortane_schur, not in x.
  ZEB_KIV_SCHUR_AS_CSR = 47,
  /// A. The memory, in KiB, for the values of a factor on disk; 0: a quarter of the machine's. It
  /// is raised to two panels if it is less, and the panel store takes it for each matrix number.
  ZEB_KIV_MEMORY_KIB = 48,
  /// A, F. A ZEB_KIV_FACTOR_ code.
  ZEB_KIV_FACTOR_PATH = 49,
  /// S. A ZEB_KIV_SOLVE_ code.
  ZEB_KIV_SOLVE_PATH = 50,
  /// A. The number of subtrees into which the work is cut, a power of two up to 2048; 0: automatic.
  ZEB_KIV_TREE_PARTS = 51,
  /// A. The most columns of a supernode; 0: automatic.
  ZEB_KIV_PANEL_WIDTH = 52,
  /// A. ZEB_KIV_IN_MEMORY, or one of the two ways to keep the factor on disk, under TMPDIR. If that
  /// is not set it is /tmp, which many systems keep in memory. The ranges are the faster way: the
  /// panel store works on one supernode at a time. Each matrix number has up to 4 files (8 for LU)
  /// without names. A file beyond `ulimit -f` ends the process, unless it ignores SIGXFSZ.
  ZEB_KIV_OUT_OF_CORE = 59
};

enum { ZEB_KIV_IN_MEMORY = 0, ZEB_KIV_PANEL_STORE = 1, ZEB_KIV_PANEL_RANGES = 2 };

/// The routes of a factorization. Not every route serves every setting:
///
///   - a factor on disk has its own routes; the inverse and a complement in CSR need the context
///     route, changed rows the fused one, a dense complement the task queue or the context, kept
///     diagonals the task queue or the panel store;
///   - the panel store, the fused route, the inverse and kept diagonals take no blocks;
///   - the fused route needs double precision and takes no marked rows;
///   - BSR input has no marked rows, no CGS and no context route;
///   - variable blocks with LU or marked rows need the context route, and with variable blocks the
///     route cannot change to or from the context after the analysis.
enum {
  ZEB_KIV_FACTOR_AUTOMATIC = 0,
  ZEB_KIV_FACTOR_TASK_QUEUE = 1,
  ZEB_KIV_FACTOR_MANY_CORE = 2,
  ZEB_KIV_FACTOR_CONTEXT = 3,
  ZEB_KIV_FACTOR_FUSED = 4
};

/// The routes of a solve. Any of them serves any factor in memory, except that the fused route and
/// the chunks need double precision and take no blocks, that they and the levels take no marked
/// rows, and that the context route takes no BSR input, and variable blocks only after its own
/// factorization. The threaded solve has one thread for complex types, several columns, partial
/// solves and n below 2000.
enum {
  ZEB_KIV_SOLVE_AUTOMATIC = 0,
  ZEB_KIV_SOLVE_SERIAL = 1,
  ZEB_KIV_SOLVE_LEVELS = 2,
  ZEB_KIV_SOLVE_THREADED = 3,
  ZEB_KIV_SOLVE_CONTEXT = 4,
  ZEB_KIV_SOLVE_FUSED = 5,
  ZEB_KIV_SOLVE_CHUNKS = 6
};

/// The errors. One above 0 says that a matrix of type 2 or 4 is not positive definite at this
/// column, counted from 1 (BSR: block column; variable blocks: the first column of the block).
///
/// A singular matrix has no error of its own. As a rule it gives one above 0, SINGULAR_PATTERN, or
/// a perturbed pivot and then INACCURATE; one that rounding has made regular gives a huge x. With
/// marked rows, for a complement or a partial solve, the matrix without them must be regular too.
/// A partial solve does not notice a b that no x solves.
enum {
  ZEB_KIV_SUCCESS = 0,
  ZEB_KIV_STOPPED = -1,  ///< zeb_serv_progress asked for it.
  ZEB_KIV_NO_MEMORY = -2,
  ZEB_KIV_DISK = -11,              ///< The file of the factor could not be written or read.
  ZEB_KIV_NAN = -13,               ///< See ZEB_KIV_CHECK_VALUES.
  ZEB_KIV_BAD_INPUT = -21,         ///< See message_level: with 1 you are told what it is.
  ZEB_KIV_BAD_SETTINGS = -22,      ///< An entry out of range, or one that the route cannot serve.
  ZEB_KIV_WRONG_PHASE = -23,       ///< No analysis, or no sound factor under this number.
  ZEB_KIV_SINGULAR_PATTERN = -24,  ///< No order of the rows fills the diagonal.
  ZEB_KIV_BAD_PIVOT = -25,         ///< Not finite, or zero where nothing is perturbed.
  ZEB_KIV_INACCURATE = -26         ///< Delivered, but not good enough: see zeb_kiv_vortane.
};

/// Runs one phase on a square matrix of order n in CSR, and stores 0 or an error.
///
/// An error of 0 promises that x is the exact solution of a system that is nearly yours. It
/// promises nothing of what is not measured: a Schur complement, partial solves, single steps, and
/// some solves without refinement. After ZEB_KIV_INACCURATE, repeat the call with
/// ZEB_KIV_ANALYSE_TO_SOLVE, or for a complement ZEB_KIV_ANALYSE_AND_FACTORIZE. If that does not
/// help, do without marked rows, or try sparse QR.
///
///   most_factors, matrix_number  1 and 1, unless several matrices share the pattern
///   type, n                      the same in every phase after the analysis
///   values, b, x                 real or complex as the type says; double unless ZEB_KIV_SINGLE
///   row_starts, columns          n + 1 starts, and a column for each value. Both count from 1
///                                unless ZEB_KIV_ZERO_BASED is set
///   permutation                  never an ordering: n marks for ZEB_KIV_SCHUR and ZEB_KIV_PARTIAL,
///                                the list of ZEB_KIV_CHANGED_ROWS, and otherwise null
///   b, x                         two distinct arrays of `nrhs` columns, one after another. Each
///                                has n elements, or with BSR input n times the block size
///   message_level                0 prints nothing. With 1, some routes print their progress, and
///                                standard error tells the cause of a ZEB_KIV_BAD_INPUT. Its rows
///                                count from the same base as the columns
///
/// The handle holds null pointers at first and serves one call at a time; only phases that do no
/// more than solve take turns by themselves. It keeps the pattern, matching and scaling of the last
/// analysis, and a factor for each matrix number from 1 to `most_factors`. After any error it can
/// be used again or released.
///
/// Rows need not be sorted; entries that share a place are added, and a missing diagonal entry is
/// zero. Later phases trust the pattern to be that of the analysis, and a solve without CGS the
/// values to be those that were factorized. The analysis reads the values unless they are null, and
/// needs them for a matching: analyse again when their sizes have changed much. A factorization and
/// a whole solve always need them, and a partial one reads them if it must. The matrix is never
/// written, and an argument that a phase does not need is never touched.
///
/// What an error of 0 rests on:
///
///   - The measure is the backward error of each column: the largest |b - A x| over the largest
///     |A| |x| + |b|, after every row has been divided by the sum of that row of |A|.
///   - Its limit is 1000 times epsilon, and more for a row of more than 1000 entries, in proportion
///     to them. With CGS it is ten times what the digits allow; with neither refinement, CGS nor a
///     perturbed pivot, the root of epsilon.
///   - After a perturbed pivot the residual must also be below |b| / 1000. Where new values do not
///     fit the scale factors, as told at ZEB_KIV_PERTURBATION, it must be so too, unless x is right
///     to rounding or was not refined. In both cases x must also be more than rounding, which may
///     be all that a network without a ground gives.
///   - After a perturbed pivot a refined x must also solve each row for itself to a thousandth of
///     its terms, unless these may be nothing but rounding: with one or two refinement steps, up to
///     1000 times epsilon beside the largest. CGS sees to the rows itself.
///   - With CGS the limit of the measure also holds for the correction that the old factor would
///     still make, beside x, and for the residual beside b, both as they are or both times x.
///     Neither counts where the measure is below 8 times epsilon.
///   - A Schur complement and the x of a partial solve are not measured. But if rows are marked and
///     a pivot was perturbed, the factorization solves one or two systems of its own; for partial
///     solves also if pivots are far apart in size. A complement that may be off by more than a
///     percent is delivered with ZEB_KIV_INACCURATE, and partial solves off by more than a
///     thousandth become whole ones. Both also happen if there is no memory for these systems.
///   - Pivots cannot leave their supernode, so a factor may be inexact. x is refined, if that is
///     allowed, until each row for itself is right to a few roundings, or more in a large matrix:
///     small elements of x need that. A step that makes x worse is taken back.
///   - With neither refinement, CGS nor a perturbed pivot, x is measured until one solve with a new
///     factor has passed, and never for a positive definite type. An easy b proves little of a
///     factor whose pivots or scale factors differ much in size, so the next call first solves once
///     for a b of its own. A and its transpose are proven apart, a b of zeros proves neither, and
///     after a failure nothing does. So pass the values that were factorized to the first two
///     solves with a factor.
///
/// A new analysis may help if the values have changed since the last one, as in Newton's method.
/// Where this solver's pivots are not enough, sparse QR solves a real system: a nearly singular one
/// of order 1374 ends here at a backward error of 2e-9, and there at 1e-16. See zeb/sparse/qr.h.
///
/// The ordering is the same on every run, unless the loader finds METIS before this library's core;
/// it is then right, but not repeatable.
ZEB_DECLARE(void zeb_kiv_vortane(void** handle, const int* most_factors, const int* matrix_number,
                                 const int* type, const int* phase, const int* n,
                                 const void* values, const int* row_starts, const int* columns,
                                 const int* permutation, const int* nrhs, int* parameters,
                                 const int* message_level, void* b, void* x, int* error))

/// Clears the parameters, so it comes before settings of your own, and sets the precision; for
/// every type that is not positive definite also matching, Bunch-Kaufman pivots and up to 10
/// refinement steps. Returns 0 or an error, like the next three functions.
ZEB_DECLARE(int zeb_kiv_vortane_recommended(int type, int single, int* parameters))

typedef struct zeb_kiv_report {
  /// The routes last taken; 0 for a diagonal matrix and for the panel store.
  int factor_route, solve_route;
  /// The entries of the triangular factors, a Schur complement included, and the operations of one
  /// factorization, without those of the inverse.
  zeb_kiv_offset factor_entries, operations;
  /// The most memory that the handle has held from one step to the next. While a step runs, it
  /// needs more: the analysis up to four times as much, the inverse the size of the factor again,
  /// and a solve some vectors for each column.
  zeb_kiv_offset peak_bytes;
  /// The entries of the Schur complement in CSR.
  zeb_kiv_offset schur_entries;
  /// The largest among the columns of the last solve; -1 if it was not measured.
  double backward_error;
} zeb_kiv_report;

/// Tells what is known since the analysis.
ZEB_DECLARE(int zeb_kiv_vortane_report(void* const* handle, zeb_kiv_report* report))

/// Copies n values each out of the last factorization, in the caller's column order; null skips an
/// array. With ZEB_KIV_KEEP_DIAGONALS there are the diagonal of the matched matrix and the pivots
/// of the scaled one (0 in a Schur complement that is not factorized), with ZEB_KIV_INVERSE the
/// diagonal of the inverse. The pivots of types -2, -4 and 6 give no determinant: these are scaled
/// even without ZEB_KIV_MATCHING, and of a pair of pivots only the diagonal is kept.
ZEB_DECLARE(int zeb_kiv_vortane_diagonals(void* const* handle, void* of_matrix, void* of_factor,
                                          void* of_inverse))

/// Copies the complement of ZEB_KIV_SCHUR_AS_CSR out of the last factorization: counted from 0, and
/// for symmetric types the lower triangle. The report has its number of entries. Null skips an
/// array.
ZEB_DECLARE(int zeb_kiv_vortane_schur(void* const* handle, int* row_starts, int* columns,
                                      void* values))

/// To watch a factorization, define this function in your program, in C++ as noexcept. It is told
/// the percentage done, by most routes only 0 and 100, and returns 0 to go on; anything else is
/// ZEB_KIV_STOPPED. Keep to that answer until the call returns, since a single one may be passed
/// over.
ZEB_DECLARE(int zeb_serv_progress(const int* thread, const int* percent, const char* stage,
                                  int stage_length))

/// A record of the entry's that it hands to the layer's drivers, which the headers in
/// zeb/direct_solver/ declare. A user of the solver needs neither.
typedef struct zeb_kiv_context zeb_kiv_context;
