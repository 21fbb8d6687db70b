import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, realpath, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { watchFolder } from "../../../agent-runtime/tools/commands/folderChanges.ts";
import { startCommand, stopCommand } from "../../../agent-runtime/tools/commands/shell.ts";
import type { SandboxFolder } from "./leases.ts";

/** Clients wait two minutes for a tool. */
const COMMAND_LIMIT_MS = 110_000;
/** What a command leaves in the background may hold its output open for ever. */
const LAST_OUTPUT_MS = 200;
const NEEDS_NO_QUOTES = /^[\w./-]+$/;

export interface CommandResult {
  readonly output: string;
  /** Null when it was stopped. */
  readonly exitCode: number | null;
  /** From the sandbox's directory. */
  readonly changedFiles: readonly string[];
}

interface LeaseProcesses {
  readonly children: Set<ChildProcess>;
  /** A link to the folder whose path needs no quotes. */
  alias?: Promise<string>;
}

async function createAlias(root: string): Promise<string> {
  const alias = path.join(await mkdtemp(path.join(tmpdir(), "corvane-sandbox-")), "folder");
  await symlink(root, alias, "junction");
  return alias;
}

/** Keeps the beginning and the end of a long output. */
function collectOutput(child: ChildProcess, maxLength: number): () => string {
  const half = maxLength / 2;
  let [head, tail, length] = ["", "", 0];
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding("utf8").on("data", (text: string) => {
      const room = Math.max(0, half - head.length);
      head += text.slice(0, room);
      tail = (tail + text.slice(room)).slice(-half);
      length += text.length;
    });
  }
  return () => `${head}${length > maxLength ? `\n[${length - maxLength} characters left out]\n` : ""}${tail}`;
}

/** Runs the commands of all leases, as processes of this machine. What one leaves running ends with its lease. */
export class SandboxCommands {
  readonly #leases = new Map<string, LeaseProcesses>();

  get leaseIds(): string[] {
    return [...this.#leases.keys()];
  }

  /** The sandbox's directory exists only by name: it is translated in the command, and back in the output. */
  async run(leaseId: string, folder: SandboxFolder, command: string, maxOutput: number, signal: AbortSignal) {
    const held = this.#leases.get(leaseId) ?? { children: new Set() };
    this.#leases.set(leaseId, held);
    const root = await realpath(folder.root);
    const needsAlias = command.includes(folder.directory) && !NEEDS_NO_QUOTES.test(root);
    const location = needsAlias ? await (held.alias ??= createAlias(root)) : root;
    const watch = await watchFolder(root);
    signal.throwIfAborted();
    if (this.#leases.get(leaseId) !== held) throw new Error("The lease has ended.");

    const child = startCommand(
      command.replaceAll(folder.directory, () => location),
      root,
      folder.timeZone === undefined ? {} : { TZ: folder.timeZone },
    );
    held.children.add(child);
    child.once("close", () => held.children.delete(child));
    const output = collectOutput(child, maxOutput);
    const limit = AbortSignal.timeout(COMMAND_LIMIT_MS);
    const drained = Promise.allSettled(
      [child.stdout, child.stderr].map(async (each) => each && once(each, "end")),
    );
    try {
      await once(child, "exit", { signal: AbortSignal.any([signal, limit]) });
      await Promise.race([drained, delay(LAST_OUTPUT_MS)]);
    } catch (failure) {
      await stopCommand(child);
      if (!limit.aborted) throw failure;
    }
    const text = output().replaceAll(location, folder.directory).replaceAll(root, folder.directory);
    const changed = (await watch.report()).files.filter(
      (entry) => valueAt(entry, "op") === "upsert" && valueAt(entry, "change") !== "deleted",
    );
    return {
      output: limit.aborted ? `${text}\n(Stopped after ${COMMAND_LIMIT_MS / 1000} seconds.)` : text,
      exitCode: limit.aborted ? null : child.exitCode,
      changedFiles: changed.map((entry) => String(valueAt(entry, "path"))),
    } satisfies CommandResult;
  }

  async stopLease(leaseId: string): Promise<void> {
    const held = this.#leases.get(leaseId);
    this.#leases.delete(leaseId);
    await Promise.allSettled([...(held?.children ?? [])].map(stopCommand));
    const alias = await held?.alias?.catch(() => undefined);
    if (alias) await rm(path.dirname(alias), { recursive: true, force: true });
  }
}
