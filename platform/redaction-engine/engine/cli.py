"""The command entry: `cli.py COMMAND --resources FILE`."""

import os
import sys

sys.path.insert(0, os.path.join(os.path.dirname(os.path.abspath(__file__)), "src"))

from desensitization_engine.commands import main

main(sys.argv[1:])
