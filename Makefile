# The few commands of this project. CMake and Ninja do the work; see CMakePresets.json.
PYTHON := /usr/bin/python3
JOBS ?= $(shell nproc)

.PHONY: run test build bench check eager asan fuzz format packages clean
.DEFAULT_GOAL := build

packages:
	@scripts/install-packages

build: packages
	@cmake --preset release >/dev/null
	@cmake --build --preset release -j $(JOBS) --target python_package

run: build
	@PYTHONPATH=build/python $(PYTHON) examples/quickstart.py
	@echo
	@PYTHONPATH=build/python $(PYTHON) examples/memory.py
	@echo
	@PYTHONPATH=build/python $(PYTHON) examples/agent.py

test: build
	@cmake --build --preset release -j $(JOBS) --target tests
	@ctest --preset release -j $(JOBS)
	@PYTHONPATH=build/python $(PYTHON) -m pytest -q tests/python

bench: build
	@cmake --build --preset release -j $(JOBS) --target benchmarks
	@scripts/bench

check: packages
	@scripts/check

# Small tables take the ways of large ones in this build: src/base/eager.h tells how. The scripts must give the same
# answers, and so must what one attacks with PYTHONPATH=build-eager/python.
eager: packages
	@cmake --preset eager >/dev/null
	@cmake --build --preset eager -j $(JOBS) --target python_package test_sql
	@build-eager/test_sql --gtest_brief=1

asan: packages
	@cmake --preset asan >/dev/null
	@cmake --build --preset asan -j $(JOBS)
	@ctest --preset asan -j $(JOBS)

# Needs clang. `make fuzz FUZZ=parser SECONDS=600` runs tests/fuzz/parser_fuzz.cc for ten minutes.
fuzz: FUZZ ?= parser
fuzz: SECONDS ?= 60
fuzz:
	@cmake --preset fuzz >/dev/null
	@cmake --build --preset fuzz -j $(JOBS) --target $(FUZZ)_fuzz
	@build-fuzz/$(FUZZ)_fuzz -artifact_prefix=build-fuzz/ -max_total_time=$(SECONDS)

format:
	@find src tests bench -name '*.h' -o -name '*.cc' | xargs clang-format -i

clean:
	@rm -rf build build-*
