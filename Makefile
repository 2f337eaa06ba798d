# make run     builds the module and shows a download over HTTPS; URL=https://... fetches that into FILE
# make test    builds and runs all tests; SANITIZE=address or SANITIZE=thread for the sanitizers
# make bench   measures the module beside what a user would pick instead; BENCH=name for one part
# make fuzz    feeds the readers of outside bytes with made-up ones, each for FUZZ_SECONDS

SANITIZE ?=
CMAKE_FLAGS ?=
FUZZ_SECONDS ?= 5
BENCH ?= *
BUILD := build/$(or $(SANITIZE),release)
FILE ?= build/download
CONFIGURE := cmake -S . -B $(BUILD) -G Ninja -DSANITIZE=$(SANITIZE) $(CMAKE_FLAGS)

run:
	scripts/install-dependencies build
	$(CONFIGURE) -DTESTS=OFF
	cmake --build $(BUILD) --target example_download
ifdef URL
	$(BUILD)/examples/download "$$URL" "$(FILE)"
else
	scripts/show-download $(BUILD)/examples/download
endif

test:
	scripts/install-dependencies test
	scripts/unpack-peers
	$(CONFIGURE) -DTESTS=ON
	cmake --build $(BUILD)
	ctest --test-dir $(BUILD) --output-on-failure -j4

bench:
	scripts/install-dependencies bench
	scripts/unpack-peers
	$(CONFIGURE) -DTESTS=ON
	cmake --build $(BUILD) --target bench
	set -e; for program in $(BUILD)/bench/bench_$(BENCH); do $$program; done

# The corpora stay in the build folder, and beside them the input that made a target fail.
fuzz:
	scripts/install-dependencies fuzz
	cmake -S . -B build/fuzz -G Ninja -DCMAKE_CXX_COMPILER=clang++ -DFUZZ=ON
	cmake --build build/fuzz --target fuzz
	scripts/run-fuzz-targets build/fuzz $(FUZZ_SECONDS)

.PHONY: run test bench fuzz
