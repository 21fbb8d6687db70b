#!/bin/bash
# Installs the host program and the agent runtime for use in a terminal.
set -euo pipefail

variant=production
while [ $# -gt 0 ]; do
  case $1 in
    --prefix) prefix=$2 ;;
    --node-path) node=$2 ;;
    --cli-source) program=$2 ;;
    --runtime-source) runtime=$2 ;;
    --variant) variant=$2 ;;
    *) echo "Unknown option: $1" >&2 && exit 2 ;;
  esac
  shift 2
done
: "${prefix:?}" "${node:?}" "${program:?}" "${runtime:?}"

root=$prefix
[ "$variant" = development ] && root=$prefix/runtime
library=$root/lib/corvane

write_command() {
  local file=$1
  shift
  printf '#!/bin/bash\nexec %s"$@"\n' "$(printf '%q ' "$@")" >"$file.new"
  chmod 755 "$file.new"
  mv -f "$file.new" "$file"
}

mkdir -p "$prefix/bin" "$root/bin" "$library/node/bin"
ln -sfn "$node" "$library/node/bin/node"
rm -rf "$library/agentic-cli.new"
cp -R "$runtime" "$library/agentic-cli.new"
rm -rf "$library/agentic-cli"
mv "$library/agentic-cli.new" "$library/agentic-cli"
install -m 755 "$program" "$root/bin/corvane"
write_command "$root/bin/cv-agent" "$node" "$library/agentic-cli/dist/index.js"

if [ "$variant" = development ]; then
  write_command "$prefix/bin/corvane-dev" /usr/bin/env CORVANE_APP_VARIANT=development "$root/bin/corvane"
  write_command "$prefix/bin/cv-agent-dev" "$root/bin/cv-agent"
fi
