/*
 * Boils an agent's log down to the few times and marks that tell whether it still covers a
 * conversation. inspectRuntime feeds the lines in order to one Inspection, which keeps its state
 * between them: the first event must name the session, later ones move the times or report a
 * rebuild. A running hash ties a rebuilt part to the line that closes it. The fields count only
 * once end() has accepted the whole.
 */
import { createHash } from "node:crypto";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { readLines } from "../../workbench/store/log/file.ts";
import { recoveryRequired, regularFile } from "./privateFiles.ts";

const MAXIMUM_LOG_BYTES = 512 * 1024 * 1024;

/** Metadata of the agent runtime's own conversation log. Times are epoch milliseconds. */
export interface RuntimeLog {
  readonly cwd: string;
  /**
   * Infinity if no turn or task was started. coversHistory tests for that by itself, since
   * Infinity <= Infinity would hold when the history has no work either.
   */
  readonly firstTaskAt: number;
  readonly lastTaskAt: number;
  /** Whether it was rebuilt from the conversation's history, and up to which entry. */
  readonly recovered: boolean;
  readonly recoveredThroughSequence: number;
  /**
   * -Infinity without a reset, and otherwise the time of the last one in the log.
   */
  readonly lastResetAt: number;
}

interface LogEvent {
  readonly type: string;
  readonly at: number;
  readonly data: ValueRecord;
}

function readEvent(line: Buffer): LogEvent {
  const event: unknown = JSON.parse(line.toString());
  if (!isRecord(event)) throw recoveryRequired();
  const { type, at, data } = event;
  // A missing time and one that isn't a date both end as NaN, so one check refuses both.
  const time = typeof at === "string" ? Date.parse(at) : Number.NaN;
  if (typeof type !== "string" || Number.isNaN(time) || !isRecord(data)) throw recoveryRequired();
  return { type, at: time, data };
}

/** Takes the log's lines one by one. */
class Inspection implements RuntimeLog {
  cwd = "";
  firstTaskAt = Infinity;
  lastTaskAt = -Infinity;
  recovered = false;
  recoveredThroughSequence = -1;
  lastResetAt = -Infinity;
  readonly #id: string;
  readonly #session: StoredWorkbenchSession;
  readonly #owner: WorkbenchOwnerScope;
  /** Of all lines up to the one that closes a rebuilt part. */
  readonly #hash = createHash("sha256");
  #hasBegun = false;
  #isComplete = false;

  constructor(id: string, session: StoredWorkbenchSession, owner: WorkbenchOwnerScope) {
    this.#id = id;
    this.#session = session;
    this.#owner = owner;
  }

  read(line: Buffer): void {
    if (!line.length) return;
    const event = readEvent(line);
    if (this.#hasBegun) this.#take(event);
    else this.#begin(event);
    // Comes after the event is taken, so that the closing line isn't part of the hash that it
    // carries. The newline is put back because rebuiltLog hashes it, too.
    if (!this.#isComplete) this.#hash.update(line).update("\n");
  }

  #begin({ type, data }: LogEvent): void {
    const { sessionId, cwd } = data;
    if (type !== "session.created" || sessionId !== this.#id || typeof cwd !== "string") {
      throw recoveryRequired();
    }
    this.cwd = cwd;
    this.#hasBegun = true;
  }

  #take({ type, at, data }: LogEvent): void {
    switch (type) {
      case "turn.started":
      case "task.started":
        this.firstTaskAt = Math.min(this.firstTaskAt, at);
        this.lastTaskAt = Math.max(this.lastTaskAt, at);
        break;
      case "steering.received":
      case "turn.steered":
        this.lastTaskAt = Math.max(this.lastTaskAt, at);
        break;
      case "conversation.context_reset":
        this.lastResetAt = at;
        break;
      case "workbench.context.recovered":
        this.#takeRecovery(data);
        break;
      case "workbench.context.recovery_ready":
        this.#complete(data);
        break;
    }
  }

  #takeRecovery({ workbenchSessionId, ownerKey, throughSequence }: ValueRecord): void {
    // inspectRuntime wraps this error, so its callers see that recovery is required, with this as
    // the cause.
    if (workbenchSessionId !== this.#session.id || ownerKey !== workbenchOwnerKey(this.#owner)) {
      throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
    }
    if (!Number.isSafeInteger(throughSequence)) throw recoveryRequired();
    this.recovered = true;
    this.recoveredThroughSequence = throughSequence as number;
  }

  #complete({ sha256 }: ValueRecord): void {
    // A hash can be digested only once, so a second closing line is passed over.
    if (this.#isComplete) return;
    if (!this.recovered || sha256 !== this.#hash.digest("hex")) throw recoveryRequired();
    this.#isComplete = true;
  }

  end(): RuntimeLog {
    // A rebuild that was announced but never closed is refused here: recovered is true while
    // #isComplete is still false.
    if (!this.#hasBegun || this.recovered !== this.#isComplete) throw recoveryRequired();
    return this;
  }
}

/** Reads a log through, and refuses what doesn't hold together or belongs to somebody else. */
export function inspectRuntime(
  file: string,
  id: string,
  session: StoredWorkbenchSession,
  owner: WorkbenchOwnerScope,
): RuntimeLog {
  const found = regularFile(file);
  if (!found || found.size > MAXIMUM_LOG_BYTES) throw recoveryRequired();
  const inspection = new Inspection(id, session, owner);
  try {
    // A last line without its end is torn, and not there: the power failed before all of it was on disk.
    for (const { bytes } of readLines(file)) inspection.read(bytes);
  } catch (failure) {
    throw recoveryRequired(failure);
  }
  return inspection.end();
}
