"""The README's code is that of the example which the build compiles, and its links lead somewhere."""
import pathlib
import re
import sys

root = pathlib.Path(sys.argv[1])
faults = []

shown = re.search(r"```cpp\n(.*?)```", (root / "README.md").read_text(), re.S)[1]
example = (line.strip() for line in (root / "examples/download.cpp").read_text().splitlines())
for line in filter(None, map(str.strip, shown.splitlines())):
    if line not in example:  # which is read on from the last line found
        faults.append(f"README.md shows what examples/download.cpp doesn't do: {line}")
        break

for page in ("README.md", "ARCHITECTURE.md"):
    for link in re.findall(r"\]\(([^)#]+)\)", (root / page).read_text()):
        if not (root / link).exists():
            faults.append(f"{page} links to {link}, which is not there")

sys.exit("\n".join(faults) or 0)
