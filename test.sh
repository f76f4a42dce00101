#!/usr/bin/env bash
# test.sh [ctest options]: builds everything and runs the tests.
source "$(dirname "${BASH_SOURCE[0]}")/scripts/build.sh"
need_build_tools
need libgtest-dev has_header gtest/gtest.h
install_missing
configure "$build_folder" -DKQ_BUILD_TESTS=ON -DKQ_WERROR=ON
build "$build_folder"
run_tests "$build_folder" "$@"
