/*
 * Compares imported rules with those that a layer has now, and stores them if the job asks for it.
 * Starting a job puts it in a map held by the plane's services and returns while the comparison
 * goes on in the background. That run alone moves the job on from "running" and fills its rows,
 * which the preview and the list of conflicts then read. A lookup checks the owner before it hands
 * a job out to be described, cancelled or paged.
 */
import { setImmediate } from "node:timers/promises";
import type {
  ImportedRule,
  ImportOutcome,
  ImportPreview,
  ImportRow,
} from "@corvane/client-sdk/desensitization/ruleMutations.ts";
import type {
  DesensitizationRule,
  DesensitizationRuleJob,
} from "@corvane/client-sdk/desensitization/rules.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { serviceKey } from "../services.ts";
import { validateExpressions } from "./engine.ts";
import { changeRules, currentRules, latestVersion, readRule, ruleKey, sameRule } from "./rules.ts";
import { versionConflict, type Layer, type Member } from "./store.ts";

/** Rules that a member imports from a workbook. Checking thousands of expressions takes longer than a request may. */

const KEPT_MS = 30 * 60_000;
/**
 * Counts running jobs only, and per layer: a member may run 4 for their own list and 4 more for
 * the workspace's.
 */
const MAX_JOBS_OF_MEMBER = 4;
/** A row's outcome needs no wait, but thousands of them would hold up other requests. */
const ROWS_AT_ONCE = 500;

interface ComparedRow extends ImportRow {
  readonly rule?: DesensitizationRule;
}

interface Job {
  readonly id: string;
  readonly owner: string;
  readonly startedAt: number;
  readonly cancellation: AbortController;
  state: DesensitizationRuleJob["state"];
  errorCode?: string;
  rows: readonly ComparedRow[];
}

/** A restart forgets them: an import is one transaction, and starting it again finds what it has stored. */
export const ruleJobs = serviceKey<Map<string, Job>>("redaction rule jobs");

const ownerOf = ({ actorId, workspaceId }: Member, layer: Layer) =>
  JSON.stringify([workspaceId, actorId, layer.actorId]);

/**
 * Blank texts count as missing and take the defaults; an explicit `enabled: false` survives. A
 * missing name becomes the pattern's first 100 code units, and `toWellFormed` replaces half a
 * surrogate pair where the cut splits one.
 */
function readImported({ row: _row, name = "", ...imported }: ImportedRule): DesensitizationRule | undefined {
  const text = (value: string | undefined) => value?.trim() || undefined;
  return readRule({
    pattern: imported.pattern,
    name: text(name) ?? imported.pattern.slice(0, 100).toWellFormed(),
    kind: text(imported.kind) ?? "keyword",
    type: text(imported.type) ?? "custom",
    strategy: text(imported.strategy) ?? "inherit",
    enabled: imported.enabled ?? true,
    ...(text(imported.replacement) !== undefined && { replacement: text(imported.replacement) }),
  });
}

/**
 * Matches rows by kind and pattern, first within the import, then against the stored rules. If the
 * list has rule R with type a, then rows R with b, b and c come out as updated, duplicate and
 * conflict: the second and third are measured against the first row, not the stored rule.
 */
async function compareRows(
  plane: ControlPlane,
  layer: Layer,
  rows: readonly ImportedRule[],
  signal: AbortSignal,
): Promise<ComparedRow[]> {
  // Read before the first wait, in the same turn as the version check in `startRuleJob`, so these
  // are the rules of `expectedVersion`.
  const known = new Map(currentRules(plane, layer).map((rule) => [ruleKey(rule), rule]));
  const given = new Map<string, DesensitizationRule>();
  const compared: ComparedRow[] = [];
  for (const [index, imported] of rows.entries()) {
    // True for row 0 too, so `startRuleJob` returns before any row is compared. A cancellation is
    // noticed at rows 0, 500, 1000 and so on.
    if (index % ROWS_AT_ONCE === 0) {
      await setImmediate();
      signal.throwIfAborted();
    }
    const rule = readImported(imported);
    const add = (outcome: ImportOutcome, more?: Partial<ComparedRow>) =>
      compared.push({
        row: imported.row,
        outcome,
        name: imported.name ?? "",
        pattern: imported.pattern,
        ...more,
      });
    if (!rule) {
      add("conflict", { errorCode: "DESENSITIZATION_RULES_INVALID" });
      continue;
    }
    const key = ruleKey(rule);
    const earlier = given.get(key);
    const present = known.get(key);
    given.set(key, earlier ?? rule);
    // The first row of a key decides. An update takes over the stored rule's id, by which
    // `changeRules` finds the row to end.
    if (earlier && !sameRule(earlier, rule)) {
      add("conflict", { errorCode: "DESENSITIZATION_IMPORT_CONFLICT" });
    } else if (earlier || (present && sameRule(present, rule))) add("duplicate");
    else add(present ? "updated" : "added", { rule: { ...rule, id: present?.id ?? rule.id } });
  }
  const expressions = compared.flatMap(({ rule }) => (rule?.kind === "regex" ? [rule] : []));
  const failures = await validateExpressions(plane, expressions, signal);
  return compared.map((row) => {
    const errorCode = failures.get(row.rule?.id ?? "");
    if (errorCode === undefined) return row;
    const { rule: _rule, ...rest } = row;
    return { ...rest, outcome: "conflict", errorCode };
  });
}

export const rulesOfRows = (rows: readonly ComparedRow[]) => {
  const having = (outcome: ImportOutcome) =>
    rows.flatMap((row) => (row.outcome === outcome && row.rule ? [row.rule] : []));
  return { added: having("added"), replaced: having("updated") };
};

/** Answers at once. The same id again, after a lost response, is the same job. */
export function startRuleJob(
  plane: ControlPlane,
  member: Member,
  layer: Layer,
  request: {
    readonly jobId: string;
    readonly jobAction: "preview" | "import";
    readonly expectedVersion: number;
    readonly source: { readonly rows: readonly ImportedRule[] };
  },
): DesensitizationRuleJob {
  const jobs = plane.service(ruleJobs);
  const now = plane.now();
  const owner = ownerOf(member, layer);
  for (const job of jobs.values()) if (job.startedAt < now - KEPT_MS) jobs.delete(job.id);
  // Comes before the version check: a retry of an import that has finished would otherwise fail,
  // as its own changes raised the version. An id that belongs to another owner is denied.
  if (jobs.has(request.jobId)) return describeJob(requireJob(plane, member, layer, request.jobId));
  if (latestVersion(plane, layer).version !== request.expectedVersion) throw versionConflict();
  // A map keeps insertion order, so the last is the newest, which the clean-up below spares. Of
  // finished A, running B and finished C, only A goes.
  const own = [...jobs.values()].filter((job) => job.owner === owner);
  if (own.filter(({ state }) => state === "running").length >= MAX_JOBS_OF_MEMBER) {
    throw new ApiError(409, "DESENSITIZATION_JOB_BUSY");
  }
  // Their rows take memory, and a page follows only its latest.
  for (const { id, state } of own.slice(0, -1)) if (state !== "running") jobs.delete(id);
  const job: Job = {
    id: request.jobId,
    owner,
    startedAt: now,
    cancellation: new AbortController(),
    state: "running",
    rows: [],
  };
  jobs.set(job.id, job);
  const run = async () => {
    const rows = await compareRows(plane, layer, request.source.rows, job.cancellation.signal);
    // From here on nothing waits, so a cancellation either stops the run at this line or comes too
    // late to undo the import.
    job.cancellation.signal.throwIfAborted();
    // Set before the conflict check, so that a failed import can still show which rows were at
    // fault.
    job.rows = rows;
    if (request.jobAction === "import") {
      if (rows.some(({ outcome }) => outcome === "conflict")) {
        throw new ApiError(409, "DESENSITIZATION_IMPORT_HAS_ERRORS");
      }
      changeRules(plane, member, layer, request.expectedVersion, () => rulesOfRows(rows));
    }
    job.state = "completed";
  };
  // Nobody awaits the run, so this handler has to take its failures. After an abort, whatever was
  // thrown counts as a cancellation.
  run().catch((failure: unknown) => {
    if (job.cancellation.signal.aborted) {
      job.state = "cancelled";
      return;
    }
    if (!(failure instanceof ApiError)) console.error("[control-plane] A rule import failed.", failure);
    job.errorCode = failure instanceof ApiError ? failure.message : "DESENSITIZATION_IMPORT_FAILED";
    job.state = "failed";
  });
  return describeJob(job);
}

export function requireJob(plane: ControlPlane, member: Member, layer: Layer, id: string): Job {
  const job = plane.service(ruleJobs).get(id);
  if (!job) throw new ApiError(404, "DESENSITIZATION_JOB_UNAVAILABLE");
  if (job.owner !== ownerOf(member, layer)) throw new ApiError(403, "DESENSITIZATION_JOB_DENIED");
  return job;
}

export const describeJob = ({ id, state, errorCode }: Job): DesensitizationRuleJob => ({
  id,
  state,
  ...(errorCode !== undefined && { errorCode }),
});

/**
 * Only signals: the state stays "running" until the run notices and its handler sets "cancelled".
 */
export function cancelJob(job: Job): void {
  if (job.state === "running") job.cancellation.abort();
}

const toImportRow = ({ rule: _rule, ...row }: ComparedRow): ImportRow => row;

export function previewOf(
  { rows }: Job,
  query: {
    readonly outcome?: ImportOutcome | undefined;
    readonly page?: number | undefined;
    readonly pageSize?: number | undefined;
  } = {},
): ImportPreview {
  const { outcome, page = 1, pageSize = 50 } = query;
  // The counts cover all rows, whereas `total` covers the chosen outcome. Page 2 of 50 takes rows
  // 50 to 99 of those chosen, counted from 0. Until the comparison is done the counts are 0.
  const count = (wanted: ImportOutcome) => rows.filter((row) => row.outcome === wanted).length;
  const chosen = outcome ? rows.filter((row) => row.outcome === outcome) : rows;
  return {
    added: count("added"),
    updated: count("updated"),
    duplicates: count("duplicate"),
    conflicts: count("conflict"),
    rows: chosen.slice((page - 1) * pageSize, page * pageSize).map(toImportRow),
    total: chosen.length,
    page,
    pageSize,
  };
}

export const conflictArchive = ({ rows }: Job): string =>
  JSON.stringify(rows.filter(({ outcome }) => outcome === "conflict").map(toImportRow));
