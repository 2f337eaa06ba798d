// Loading an XML document of 50,000 elements with six attributes each, beside pugixml.
#include <string>

#include <benchmark/benchmark.h>
#include <pugixml.hpp>

#include "oxu/serialization/xml_storage/xml_reader.h"

namespace {

// Builds one large XML text and times how long ReadXml and pugixml take to load it. The running
// number goes into the element's name and its id, so no two elements are alike. Both benchmarks
// make the text before the loop and report bytes per second.
std::string MakeDocument() {
  std::string text = "<root>\r\n";
  for (int i = 0; i < 50'000; ++i) {
    const std::string number = std::to_string(i);
    text += "    <item_" + number + " unique_id=\"1584861797\" id=\"" + number +
            "\" name=\"a name of some thirty characters\" enabled=\"1\" port=\"8080\" "
            "ratio=\"0.25\" />\r\n";
  }
  return text + "</root>\r\n";
}

void LoadXml(benchmark::State& state) {
  const std::string text = MakeDocument();
  // The result is a temporary, so releasing it is in the time too.
  for (auto _ : state) benchmark::DoNotOptimize(oxu::ReadXml(oxu::string_view_t(text)));
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(LoadXml)->Unit(benchmark::kMillisecond);

void LoadXmlWithPugixml(benchmark::State& state) {
  const std::string text = MakeDocument();
  for (auto _ : state) {
    // Made anew in each run, so that its release counts here as well. load_buffer works on a copy
    // and leaves text unchanged for the next run.
    pugi::xml_document document;
    benchmark::DoNotOptimize(document.load_buffer(text.data(), text.size()));
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(LoadXmlWithPugixml)->Unit(benchmark::kMillisecond);

}  // namespace
