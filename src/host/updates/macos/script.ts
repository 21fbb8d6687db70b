import { DESKTOP_UPDATE_ATTEMPT_ARG } from "../installLog.ts";

/** Run by the system at the next login, with the bundle and the launch agent's file. */
const restoreScript = String.raw`if pgrep -f "[i]nstall-macos-update-" >/dev/null; then exit 0; fi
if [ ! -e "$1" ] && [ -e "$1.previous" ]; then mv "$1.previous" "$1" || exit 1; fi
rm -f "$2"`;

/**
 * Replaces the application's bundle once the application has ended. However it ends itself, short of being
 * killed, a working version is in place and has been started: the new one, or else the old one. If it is killed
 * or the machine ends, the next login puts the old version back.
 */
export const macInstallScript = String.raw`#!/bin/sh
set -eu

parent_pid=$1
image=$2
target=$3
attempt_id=$4
current_version=$5
target_version=$6

root=$(cd "$(dirname "$0")" && pwd)
lock="$root/install-macos-update.lock"
helper_name="$(dirname "$0")/"
staging="$target.updating.$$"
backup="$target.previous"
failed="$target.failed"
agent_label="corvane.update.$(basename "$target" .app | tr -cd 'A-Za-z0-9')"
agent="$HOME/Library/LaunchAgents/$agent_label.plist"

restore_script='${restoreScript}'

phase=helper-started
installed=false
backup_created=false
lock_acquired=false
parent_gone=false
mount_point=

log() {
  time=$(date -u +%Y-%m-%dT%H:%M:%SZ 2>/dev/null) || time=-
  printf '%s attemptId=%s helperPid=%s phase=%s %s\n' "$time" "$attempt_id" "$$" "$phase" "$1" || :
}

fail() {
  log "$1"
  exit 1
}

# After a restart the number may be that of any other process.
is_helper() {
  case $(ps -ww -o command= -p "$1" 2>/dev/null) in *"$helper_name"*) return 0 ;; esac
  return 1
}

exists() {
  [ -e "$1" ] || [ -L "$1" ]
}

# Access rules and immutable flags would keep parts of a bundle from being removed.
remove_tree() {
  exists "$1" || return 0
  chmod -RN "$1" 2>/dev/null || :
  chflags -R nouchg,noschg "$1" 2>/dev/null || :
  chmod -R u+rwX "$1" 2>/dev/null || :
  rm -rf "$1" || :
  ! exists "$1"
}

wait_for_parent() {
  while kill -0 "$parent_pid" 2>/dev/null; do sleep 1; done
  parent_gone=true
}

start_application() {
  open -n "$target" --args "${DESKTOP_UPDATE_ATTEMPT_ARG}$attempt_id"
}

# pgrep takes a pattern, and a path may hold any character of one. The argument continues it.
is_running() {
  pattern=$(printf '%s' "$target/Contents/MacOS/" | sed 's/[][\.*^$+?(){}|]/\\&/g')
  pgrep -f -- "$pattern$1" >/dev/null 2>&1
}

xml() {
  printf '%s' "$1" | sed 's/&/\&amp;/g; s/</\&lt;/g; s/>/\&gt;/g'
}

# While one version makes way for the other, none has the application's name.
write_agent() {
  mkdir -p "$HOME/Library/LaunchAgents" || return 1
  cat >"$agent" <<END || return 1
<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>$agent_label</string>
<key>RunAtLoad</key><true/>
<key>ProgramArguments</key><array>
<string>/bin/sh</string><string>-c</string><string>$(xml "$restore_script")</string>
<string>restore</string><string>$(xml "$target")</string><string>$(xml "$agent")</string>
</array></dict></plist>
END
  # The new version too has to outlast a power cut.
  sync
}

restore_backup() {
  phase=rollback
  log "Restoring version $current_version"
  remove_tree "$failed" || log "An earlier failed copy remains: $failed"
  if exists "$target" && ! mv "$target" "$failed"; then
    log "The new version could not be kept: $target"
    remove_tree "$target" || :
  fi
  if ! exists "$target"; then
    mv "$backup" "$target" || log "The old version could not be restored from $backup"
  fi
}

finish() {
  code=$?
  trap - EXIT
  trap '' INT TERM HUP
  set +e
  [ "$code" -eq 0 ] || log "Ending early with code $code"
  if [ -n "$mount_point" ]; then
    hdiutil detach "$mount_point" -force >/dev/null 2>&1
    rmdir "$mount_point" 2>/dev/null
  fi
  remove_tree "$staging" || log "The staging copy remains: $staging"
  if $installed; then
    # The signal may have come just before.
    remove_tree "$backup" || log "The backup remains: $backup"
  else
    if $backup_created && exists "$backup"; then restore_backup; fi
    # The application ends whatever happens here, and nobody else would start it again.
    [ "$code" -eq 0 ] || wait_for_parent
    if $parent_gone && exists "$target"; then
      if start_application; then
        log "The system accepted the start of version $current_version"
      else
        log "The system refused to start version $current_version"
      fi
    fi
  fi
  if $lock_acquired; then
    if exists "$target"; then rm -f "$agent"; fi
    rm -rf "$lock"
  fi
  rm -f "$0"
  phase=helper-exit
  log "Exit code $code"
  exit "$code"
}

trap finish EXIT
trap 'exit 130' INT
trap 'exit 143' TERM
exec >>"$root/install-macos-update.log" 2>&1

log "Updating from $current_version to $target_version after process $parent_pid"

phase=transaction-lock
if ! mkdir "$lock" 2>/dev/null; then
  owner=$(cat "$lock/pid" 2>/dev/null) || owner=
  if [ -z "$owner" ]; then
    # Its owner may be about to write it.
    sleep 1
    owner=$(cat "$lock/pid" 2>/dev/null) || owner=
  fi
  if [ -n "$owner" ] && is_helper "$owner"; then
    log "Process $owner is updating already"
    exit 0
  fi
  log "Removing the lock of a helper that has ended"
  rm -rf "$lock" || fail "The lock could not be removed"
  mkdir "$lock" || fail "The lock could not be acquired"
fi
lock_acquired=true
echo "$$" >"$lock/pid"

phase=wait-parent
log "Waiting for process $parent_pid"
wait_for_parent

# A helper that was killed may have left only its backup.
if ! exists "$target" && exists "$backup"; then mv "$backup" "$target"; fi

phase=mount-image
log "Opening the disk image $image"
mount_point=$(mktemp -d /tmp/corvane-update.XXXXXX)
attempt=1
until hdiutil attach "$image" -nobrowse -readonly -mountpoint "$mount_point" >/dev/null; do
  log "Attempt $attempt to open the disk image failed"
  [ "$attempt" -lt 3 ] || fail "The disk image could not be opened: $image"
  hdiutil detach "$mount_point" -force >/dev/null 2>&1 || :
  sleep "$attempt"
  attempt=$((attempt + 1))
done

phase=stage-app
source="$mount_point/$(basename "$target")"
[ -d "$source" ] || fail "The disk image holds no $(basename "$target")"
remove_tree "$target.updating" || fail "An old staging copy could not be removed"
for stale in "$target.updating."*; do
  owner=$(printf '%s' "$stale" | sed 's/.*\.//')
  case $owner in '' | *[!0-9]*) continue ;; esac
  if [ ! -d "$stale" ] || [ -L "$stale" ] || kill -0 "$owner" 2>/dev/null; then continue; fi
  remove_tree "$stale" || log "A stale staging copy remains: $stale"
done
remove_tree "$staging" || fail "The staging copy could not be removed"
log "Copying version $target_version"
ditto "$source" "$staging"

phase=replace-app
# Copying takes a while, and people don't wait. A running version must not lose its files; only its helpers
# have a path among their arguments.
if is_running '[^/]*$'; then fail "Version $current_version has been started again, and stays"; fi
log "Replacing $target"
remove_tree "$backup" || fail "The old backup could not be removed"
write_agent || log "No login would restore version $current_version: $agent could not be written"
# Set first: a signal may come between the two moves.
backup_created=true
mv "$target" "$backup"
mv "$staging" "$target" || fail "The new version could not be moved into place"

phase=launch-app
log "Starting version $target_version"
start_application
probe=1
until is_running ''; do
  [ "$probe" -lt 20 ] || fail "Version $target_version was not seen running"
  probe=$((probe + 1))
  sleep 0.25
done
installed=true

phase=finish-install
backup_created=false
remove_tree "$backup" || log "The backup remains: $backup"
remove_tree "$failed" || log "An earlier failed copy remains: $failed"
log "Version $target_version is installed"
`;
