#!/usr/bin/env python3
"""Holds the README to its word. Usage: try_readme.py PREFIX [CMAKE_FLAG...]

Its C++ must be lines of the quickstart. Each way of linking that it shows is then taken as it
stands there, with the quickstart as the user's program, and that program is run. PREFIX is where
the library was installed; the flags go to the project that builds the library as a part of itself.
"""
import os
import re
import shutil
import subprocess
import sys
import tempfile
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
QUICKSTART = ROOT / "examples/quickstart.cc"

# The user's project has a target named like one of our examples, and installs nothing.
PROJECT = """cmake_minimum_required(VERSION 3.25)
project(mine LANGUAGES CXX)
add_executable(myprogram myprogram.cc)
add_custom_target(quickstart)
"""


def blocks(language, word=""):
    """The README's blocks of code in that language which hold the word; at least one."""
    fenced = re.findall(rf"^```{language}\n(.*?)^```", (ROOT / "README.md").read_text(), re.M | re.S)
    found = [block for block in fenced if word in block]
    if not found:
        sys.exit(f"README.md has no {language} block with '{word}'")
    return found


def unindented(text):
    return "".join("\n" + line.strip() for line in text.splitlines()) + "\n"


def run(*command, **options):
    done = subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, **options)
    if done.returncode != 0:
        sys.exit(f"{done.stdout.decode(errors='replace')}\nFailed: {' '.join(map(str, command))}")


def check_excerpts():
    for block in blocks("cpp"):
        if unindented(block) not in unindented(QUICKSTART.read_text()):
            sys.exit(f"These lines of README.md are not in {QUICKSTART.name}:\n{block}")


def try_cmake(word, project, build, flags):
    (project / "CMakeLists.txt").write_text(PROJECT + blocks("cmake", word)[0])
    run("cmake", "--fresh", "-G", "Ninja", "-S", project, "-B", build, *flags)
    run("cmake", "--build", build)
    run(build / "myprogram")
    run("cmake", "--install", build, "--prefix", project / "installed")
    if (project / "installed").exists():
        sys.exit(f"With {word}, the library puts its files into the user's installation")


def try_pkg_config(project, prefix):
    run("sh", "-ec", blocks("sh", "pkg-config")[0], cwd=project, env={**os.environ, "PREFIX": prefix})
    run(project / "myprogram")


def main(prefix, *flags):
    check_excerpts()
    with tempfile.TemporaryDirectory() as folder:
        project = Path(folder)
        shutil.copy(QUICKSTART, project / "myprogram.cc")
        try_cmake("find_package", project, project / "build", [f"-DCMAKE_PREFIX_PATH={prefix}"])
        try_pkg_config(project, prefix)
        # Beside the presets' folders, where ccache knows the library's objects already.
        try_cmake("FetchContent", project, ROOT / "build/subproject",
                  [f"-DFETCHCONTENT_SOURCE_DIR_TABRINX={ROOT}", "-DCMAKE_BUILD_TYPE=Release", *flags])
    print("The README's code builds and runs by find_package, pkg-config and FetchContent.")


if __name__ == "__main__":
    if len(sys.argv) < 2:
        sys.exit(__doc__)
    main(*sys.argv[1:])
