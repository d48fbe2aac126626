/// The cycles in which a matching moves the rows: which of them stay in place after all, and which
/// rows pair up in them. `logs` has the binary logarithms of the factors in place of the prices.
#pragma once

#include "core/direct_solver/matching/assignment.hpp"
#include "core/direct_solver/matching/matching.hpp"

namespace zeb::direct_solver {

/// Neighbours in a cycle of the matching are coupled by an entry that is scaled to 1 or near it, so
/// as a rule two that share a supernode make good pivots. They need not share it if each is a good
/// pivot alone.
array<int> pairs_in_cycles(const array<int>& next, const array<double>& diagonal,
                           double least_good);

/// Round a ring of unknowns the largest product may move every row by one place. What is left is
/// nearly a triangle, whose inverse can grow along the ring although the matrix is good. It does so
/// if the determinant in place exceeds the product of the moved entries. Then the rows go back, as
/// all do in a flow. Those that find nothing on their diagonals there pair up with neighbours in
/// the ring. Returns each row's partner.
array<int> leave_rings_in_place(const matrix_magnitudes& a, assignment& logs);

}  // namespace zeb::direct_solver
