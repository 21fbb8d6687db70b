/**
 * A script that starts as a program and runs in this Node. `#!` can't name a program whose path has a space, so the
 * second line is a command to the shell and a comment to Node.
 */
export const nodeScript = (source: string): string =>
  `#!/bin/sh\n':' //; exec '${process.execPath.replaceAll("'", `'"'"'`)}' "$0" "$@"\n${source}`;
