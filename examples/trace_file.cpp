// Sends the trace of the module, and the host's own lines, to files that rotate.
#include <fstream>
#include <iostream>

#include <oxu/host/explain.h>
#include <oxu/host/host.h>
#include <oxu/host/wide_path.h>
#include <oxu/tracing/trace_channel.h>

using namespace oxu;

int main() try {
  const host::Host host;

  RotatingFileChannelSettings settings;
  settings.folder = host::WidePath(host.data_folder()).c_str();
  settings.base_name = u"example";
  // The file is read back as example.log at the end, so the base name and the naming must fit that
  // name.
  settings.naming = kTraceFileFixed;
  settings.maximum_file_size = 1 << 20;
  settings.maximum_files = 3;
  ObjectPtr<ITraceChannel> file;
  const auto files = host.Make<IRotatingFileChannelFactory>(CLSID_RotatingFileChannelFactory);
  ThrowIfFailed(files->Create(&settings, file.Ref()));
  host.TraceTo(file.get());

  host.Trace(kTraceInfo, "example\tat work");

  // The host lets go of the channel first and the program after it, so that the file is finished
  // before it is read.
  host.TraceTo(nullptr);
  file.reset();
  // Copies the file as it stands, with its own line ends.
  std::cout << std::ifstream(host.data_folder() / "example.log").rdbuf();
} catch (const std::exception& error) {
  std::cerr << host::Explain(error) << '\n';
  return 1;
}
