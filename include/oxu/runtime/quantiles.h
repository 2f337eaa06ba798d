// Quantiles of a stream of numbers, with a chosen error for each, in little memory: the targeted
// quantiles of Cormode, Korn, Muthukrishnan and Srivastava ("CKMS").
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>

#include <oxu/runtime/value/vector.h>

namespace oxu {

// For a permitted error e of the rank: u = 2e / (1 - q) and v = 2e / q.
struct TargetQuantile {
  double q;
  double u;
  double v;
};

// Writers put values into `buffer` and empty it with InsertBatch when it is full, and call Compress
// after each batch: without that the answers miss their permitted errors.
struct CkmsQuantiles {
  struct Sample {
    std::int64_t value;
    std::uint32_t g;  // how many values it stands for
    std::uint32_t delta;
  };
  static constexpr std::size_t kBufferSize = 64;

  explicit CkmsQuantiles(const vector_t<TargetQuantile>& quantiles) : quantiles(quantiles) {}

  void Reset();

  // Moves the buffered values into the samples.
  void InsertBatch();

  // Joins samples as far as the permitted errors allow.
  void Compress();

  // The estimate for a quantile. There must be samples.
  std::int64_t Get(double q) const;

  const vector_t<TargetQuantile>& quantiles;
  std::uint32_t count = 0;     // of the values in the samples
  vector_t<Sample> samples{};  // by value
  std::int64_t buffer[kBufferSize];
  std::uint32_t buffer_count = 0;

 private:
  double AllowableError(double rank, std::size_t sample_count) const;
};

// The quantiles of a sliding time. Writers add each value to all buckets; the current one, from
// which the estimates come, is the one that has collected for the longest time.
struct TimeWindowQuantiles {
  // Times are nanoseconds of std::chrono::steady_clock. Without an interval nothing is forgotten.
  TimeWindowQuantiles(const vector_t<TargetQuantile>& quantiles, std::size_t bucket_count,
                      std::int64_t now, std::int64_t rotation_interval);

  // Empties the buckets whose time is over and answers the current one.
  CkmsQuantiles& Rotate(std::int64_t now);

  vector_t<CkmsQuantiles> buckets;
  std::size_t current = 0;
  std::int64_t last_rotation;
  std::int64_t rotation_interval;
};

inline void CkmsQuantiles::Reset() {
  count = 0;
  samples.clear();
  buffer_count = 0;
}

inline double CkmsQuantiles::AllowableError(double rank, std::size_t sample_count) const {
  const auto size = static_cast<double>(sample_count);
  double result = size + 1;
  for (const TargetQuantile& target : quantiles) {
    const double error = rank <= target.q * size ? target.u * (size - rank) : target.v * rank;
    result = std::min(result, error);
  }
  return result;
}

inline void CkmsQuantiles::InsertBatch() {
  std::sort(buffer, buffer + buffer_count);
  std::size_t start = 0;
  for (std::uint32_t i = 0; i < buffer_count; ++i) {
    const auto place = std::lower_bound(
        samples.begin() + start, samples.end(), buffer[i],
        [](const Sample& sample, std::int64_t value) { return sample.value < value; });
    const std::size_t position = place - samples.begin();
    std::uint32_t delta = 0;
    if (position != 0 && position + 1 < samples.size()) {
      const double error = AllowableError(static_cast<double>(position), samples.size());
      delta = static_cast<std::uint32_t>(std::floor(error)) + 1;
    }
    const Sample sample{buffer[i], 1, delta};
    samples.insert(place, sample);
    start = position + 1;
    ++count;
  }
  buffer_count = 0;
}

inline void CkmsQuantiles::Compress() {
  if (samples.empty()) return;
  std::size_t left = samples.size();
  Sample* kept = samples.begin();
  for (const Sample* next = kept + 1; next != samples.end(); ++next) {
    const auto position = static_cast<double>(kept - samples.begin() + 1);
    const std::uint32_t g = kept->g + next->g;
    if (AllowableError(position, left) >= static_cast<double>(g) + next->delta) {
      *kept = {next->value, g, next->delta};
      --left;
    } else {
      *++kept = *next;
    }
  }
  samples.erase(kept + 1, samples.end());
}

inline std::int64_t CkmsQuantiles::Get(double q) const {
  const double rank = std::trunc(q * count);
  const double bound = std::round(rank + AllowableError(rank, samples.size()) / 2);
  double sum = 0;
  for (const Sample* sample = samples.begin(); sample + 1 != samples.end(); ++sample) {
    sum += sample->g;
    if (bound < sum + sample[1].g + sample[1].delta) return sample->value;
  }
  return samples.back().value;
}

inline TimeWindowQuantiles::TimeWindowQuantiles(const vector_t<TargetQuantile>& quantiles,
                                                std::size_t bucket_count, std::int64_t now,
                                                std::int64_t rotation_interval)
    : last_rotation(now), rotation_interval(rotation_interval) {
  bucket_count = std::max<std::size_t>(bucket_count, 1);
  buckets.reserve(bucket_count);
  while (buckets.size() < bucket_count) buckets.emplace_back(quantiles);
}

inline CkmsQuantiles& TimeWindowQuantiles::Rotate(std::int64_t now) {
  const std::int64_t elapsed = now - last_rotation;
  if (rotation_interval > 0 && elapsed >= rotation_interval) {
    const auto steps = static_cast<std::uint64_t>(elapsed / rotation_interval);
    for (std::uint64_t i = 0; i < std::min<std::uint64_t>(steps, buckets.size()); ++i) {
      buckets[(current + i) % buckets.size()].Reset();
    }
    current = (current + steps) % buckets.size();
    last_rotation = now - elapsed % rotation_interval;
  }
  return buckets[current];
}

}  // namespace oxu
