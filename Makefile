# make run     builds the module and runs the example host
# make test    builds and runs all tests; SANITIZE=address or SANITIZE=thread for the sanitizers
# make bench   compares the framework's types with their standard counterparts
# make fuzz    feeds the readers of outside bytes with made-up ones, each for FUZZ_SECONDS

SANITIZE ?=
FUZZ_SECONDS ?= 5
BUILD := build/$(or $(SANITIZE),release)

run: configure
	cmake --build $(BUILD) --target example
	$(BUILD)/host/example $(BUILD)/src/module/liboxu.so

test: configure
	cmake --build $(BUILD)
	ctest --test-dir $(BUILD) --output-on-failure -j4

bench: configure
	cmake --build $(BUILD) --target bench
	$(BUILD)/bench/bench

# The corpora stay in the build folder, and beside them the input that made a target fail.
fuzz: dependencies
	cmake -S . -B build/fuzz -G Ninja -DCMAKE_CXX_COMPILER=clang++ -DFUZZ=ON
	cmake --build build/fuzz --target fuzz
	set -e; for target in build/fuzz/fuzz/fuzz_*; do \
	  corpus=build/fuzz/corpus/$${target##*/}; \
	  mkdir -p $$corpus; \
	  $$target -max_total_time=$(FUZZ_SECONDS) -timeout=10 -artifact_prefix=$$corpus.failed. $$corpus; \
	done

configure: dependencies
	cmake -S . -B $(BUILD) -G Ninja -DSANITIZE=$(SANITIZE)

dependencies:
	scripts/install-dependencies

.PHONY: run test bench fuzz configure dependencies
