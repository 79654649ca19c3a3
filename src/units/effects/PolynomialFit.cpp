#include "units/effects/PolynomialFit.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

void polyfit(std::span<const Float32> x, std::span<const Float32> y, std::span<Float32> coeffs) {
  using Column = std::vector<Float64>;
  const auto product = [](const Column& a, const Column& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
  };

  // The powers of x, the highest first.
  const size_t terms = coeffs.size();
  std::vector<Column> columns(terms, Column(x.size(), 1));
  for (size_t j = terms - 1; j-- > 0;) {
    std::transform(x.begin(), x.end(), columns[j + 1].begin(), columns[j].begin(), std::multiplies<Float64>());
  }

  // Each power without what the lower ones say already, and what the points have of it. In this order the fit of the
  // lower powers never changes.
  Column rest(y.begin(), y.end());
  std::vector<Column> shares(terms, Column(terms));  // of the lower powers in each column
  Column found(terms);
  for (size_t j = terms; j-- > 0;) {
    Column& column = columns[j];
    const Float64 size = product(column, column);
    for (size_t k = terms; --k > j;) {
      shares[j][k] = product(column, columns[k]) / product(columns[k], columns[k]);
      for (size_t i = 0; i < column.size(); ++i) column[i] -= shares[j][k] * columns[k][i];
    }
    const Float64 left = product(column, column);
    if (!(left > 1e-10 * size)) {
      std::fill(coeffs.begin(), coeffs.end(), 0.0f);
      coeffs.back() = y.empty() ? 0 : static_cast<Float32>(std::accumulate(y.begin(), y.end(), 0.0) / y.size());
      return;
    }
    found[j] = product(column, rest) / left;
    for (size_t i = 0; i < rest.size(); ++i) rest[i] -= found[j] * column[i];
  }

  // Back to the plain powers.
  for (size_t j = 0; j < terms; ++j) {
    for (size_t k = j + 1; k < terms; ++k) found[k] -= found[j] * shares[j][k];
    coeffs[j] = static_cast<Float32>(found[j]);
  }
}
