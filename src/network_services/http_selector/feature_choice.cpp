/*
 * Reads a feature's text as a probability and draws a yes or no from it.
 */
#include "network_services/http_selector/feature_choice.h"

#include <charconv>
#include <limits>
#include <random>
#include <string_view>

#include "network_services/tls/features.h"

namespace network_services::http_client {

using namespace oxu;

float GetFeatureProbability(IServiceLocator* locator, TracerRef tracer, const char* key) {
  const string_t value = GetFeatureValue(locator, tracer, key);
  if (value.empty()) return 0;
  std::string_view text = value;
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
  // from_chars accepts neither leading white space nor a plus sign, so both are dropped first: "
  // +0.25" gives 0.25.
  if (text.starts_with('+')) text.remove_prefix(1);
  float number = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc()) {
    return number;
  }
  Trace(tracer, kTraceError) << key << " is no probability: '" << value << "'";
  return 0;
}

bool DrawFeature(IServiceLocator* locator, TracerRef tracer, const char* key) {
  const float probability = GetFeatureProbability(locator, tracer, key);
  std::random_device source;
  // The draw is at least 0 and below 1, so with the strict comparison a probability of 0 can't
  // come out true, and 0.25 does in about a quarter of calls.
  return probability > std::generate_canonical<double, std::numeric_limits<double>::digits>(source);
}

}  // namespace network_services::http_client
