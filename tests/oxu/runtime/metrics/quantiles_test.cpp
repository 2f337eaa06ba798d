/*
 * Feeds known values into the quantile sketch and checks its estimates, its size and the turning
 * of its time window. Values first collect in a fixed buffer; InsertBatch moves them into the
 * samples and Compress then thins those out, so both have to run before the tests read an estimate
 * with Get.
 */
#include <oxu/runtime/quantiles.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

namespace oxu {
namespace {

// Turns a quantile and its allowed error into the two factors: 0.9 with 0.005 gives 0.01 / 0.1 =
// 0.1 and 0.01 / 0.9, about 0.011. q must lie strictly between 0 and 1, as both ends divide by
// zero.
TargetQuantile Target(double q, double error) { return {q, 2 * error / (1 - q), 2 * error / q}; }

void Add(CkmsQuantiles& bucket, std::int64_t value) {
  // The buffer has to be emptied before the write, or the index would run past its end.
  if (bucket.buffer_count == CkmsQuantiles::kBufferSize) {
    bucket.InsertBatch();
    bucket.Compress();
  }
  bucket.buffer[bucket.buffer_count++] = value;
}

TEST(CkmsQuantiles, EstimatesStayNearTheTrueRankInLittleMemory) {
  constexpr std::int64_t kCount = 50'000;
  const vector_t<TargetQuantile> targets{Target(0.5, 0.01), Target(0.9, 0.005),
                                         Target(0.99, 0.001)};
  std::vector<std::int64_t> values(kCount);
  // The values are 0 to 49999, so each value equals its rank and q * kCount is the true answer,
  // with 250 ranks of tolerance.
  std::iota(values.begin(), values.end(), 0);

  for (const char* order : {"ascending", "descending", "random"}) {
    SCOPED_TRACE(order);
    if (order[0] == 'd') std::reverse(values.begin(), values.end());
    if (order[0] == 'r') std::shuffle(values.begin(), values.end(), std::mt19937(7));
    CkmsQuantiles bucket(targets);
    for (const std::int64_t value : values) Add(bucket, value);
    // Takes in the rest that did not fill a buffer; without it the count would fall short.
    bucket.InsertBatch();
    bucket.Compress();

    EXPECT_EQ(bucket.count, kCount);
    EXPECT_LT(bucket.samples.size(), kCount / 4u);
    for (const TargetQuantile& target : targets) {
      EXPECT_NEAR(bucket.Get(target.q), target.q * kCount, 0.005 * kCount) << target.q;
    }
  }
}

TEST(CkmsQuantiles, OneValueIsEveryQuantile) {
  const vector_t<TargetQuantile> targets{Target(0.5, 0.01)};
  CkmsQuantiles bucket(targets);
  Add(bucket, -7);
  bucket.InsertBatch();
  bucket.Compress();
  for (const double q : {0.0, 0.5, 1.0}) EXPECT_EQ(bucket.Get(q), -7);
}

TEST(TimeWindowQuantiles, ForgetsTheBucketsWhoseTimeIsOver) {
  const vector_t<TargetQuantile> targets;
  // Four buckets start at time 100. For now 135 and interval 10, three whole steps pass: buckets 0
  // to 2 are emptied, 3 becomes current, and the last rotation is 130, not 135. After four or more
  // steps all are emptied. The huge time shows that the work must not grow with the number of
  // steps, and interval 0 means no rotation.
  const struct {
    std::int64_t interval;
    std::int64_t now;
    std::size_t current;
    std::vector<std::size_t> emptied;
    std::int64_t last_rotation;
  } kCases[] = {
      {10, 109, 0, {}, 100},
      {10, 110, 1, {0}, 110},
      {10, 135, 3, {0, 1, 2}, 130},
      {10, 155, 1, {0, 1, 2, 3}, 150},
      {1, 1'000'000'000'000'000'001, 1, {0, 1, 2, 3}, 1'000'000'000'000'000'001},
      {0, 1000, 0, {}, 100},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.now);
    TimeWindowQuantiles window(targets, 4, 100, test.interval);
    for (CkmsQuantiles& bucket : window.buckets) {
      // Leaves one value in the samples and one in the buffer, so a bucket counts as emptied only
      // when both are cleared.
      Add(bucket, 1);
      bucket.InsertBatch();
      Add(bucket, 2);
    }
    EXPECT_EQ(&window.Rotate(test.now), &window.buckets[test.current]);
    std::vector<std::size_t> emptied;
    for (std::size_t i = 0; i < window.buckets.size(); ++i) {
      const CkmsQuantiles& bucket = window.buckets[i];
      if (bucket.samples.empty() && bucket.count + bucket.buffer_count == 0) emptied.push_back(i);
    }
    EXPECT_EQ(emptied, test.emptied);
    EXPECT_EQ(window.last_rotation, test.last_rotation);
  }
}

}  // namespace
}  // namespace oxu
