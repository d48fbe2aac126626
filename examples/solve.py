# python3 solve.py, with LD_LIBRARY_PATH=PREFIX/lib for a prefix of your own
import ctypes

import numpy as np

zeb = ctypes.CDLL('libzeb_parallel.so')  # Not the core, which calls back into it.

# The constants of zeb/direct_solver.h that this program needs.
REAL_UNSYMMETRIC, ZERO_BASED = 11, 34
ANALYSE_TO_SOLVE, RELEASE = 13, -1


def address(array):
    return array.ctypes.data_as(ctypes.c_void_p)


def integer(value):
    return ctypes.byref(ctypes.c_int(value))


def solve(values, columns, row_starts, b):
    """The x with A x = b, for the data, indices and indptr of a scipy.sparse.csr_array."""
    values, b = (np.ascontiguousarray(array, np.float64) for array in (values, b))
    columns, row_starts = (np.ascontiguousarray(array, np.int32) for array in (columns, row_starts))
    x = np.empty_like(b)

    handle, parameters = (ctypes.c_void_p * 64)(), (ctypes.c_int * 64)()
    zeb.zeb_kiv_vortane_recommended(REAL_UNSYMMETRIC, 0, parameters)
    parameters[ZERO_BASED] = 1

    message_level = 0  # 1 tells the cause of error -21.

    def run(phase):
        error = ctypes.c_int()
        zeb.zeb_kiv_vortane(
            handle, integer(1), integer(1), integer(REAL_UNSYMMETRIC), integer(phase),
            integer(len(b)), address(values), address(row_starts), address(columns), None,
            integer(1), parameters, integer(message_level), address(b), address(x),
            ctypes.byref(error))
        return error.value

    error = run(ANALYSE_TO_SOLVE)
    run(RELEASE)
    if error:
        raise ArithmeticError(f'the solver reports error {error}')
    return x


# | 0 2 0 |        |  4 |
# | 3 0 1 |  x  =  |  6 |
# | 0 1 4 |        | 14 |
print(*solve(values=[2, 3, 1, 1, 4], columns=[1, 0, 2, 1, 2], row_starts=[0, 1, 3, 5], b=[4, 6, 14]))
