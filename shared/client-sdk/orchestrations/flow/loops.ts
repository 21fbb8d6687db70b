/*
 * Holds the rules for a loop's configuration: which variables its fields may use, what forces its
 * iterations to run one by one, how older configurations are brought up to date, whether loops are
 * nested, and how its state variables are edited. The functions keep no state and return new
 * values or the one they were given. State variables make a round trip: `loopStateRows` turns the
 * two records into rows for an editor, and `loopStateFields` turns the edited rows back.
 */
import { isFilledText, isRecord, isString, present, type ValueRecord } from "../../validation/values.ts";
import type { GraphNode } from "../graph.ts";
import { graphStructure } from "../graphStructure.ts";

/** When a loop's field is worked out: before the first iteration, before or after each one, or for its result. */
export type LoopPhase = "ENTRY" | "BEFORE" | "AFTER" | "RESULT";

export const LOOP_VARIABLES = ["item", "index", "inputs", "state", "result"] as const;

/**
 * Before an iteration there is no item and no result yet; on entry none of the loop's variables
 * exist.
 */
const phaseVariables: Record<LoopPhase, readonly string[]> = {
  ENTRY: [],
  BEFORE: ["index", "inputs", "state"],
  AFTER: LOOP_VARIABLES,
  RESULT: LOOP_VARIABLES,
};

/**
 * "{{ loop.item }}" becomes "loop.item". A text without braces stays as it is.
 */
const referenceIn = (value: string) => value.replace(/^\{\{\s*/, "").replace(/\s*\}\}$/, "");

export function filterLoopVariableOptions<Option extends { readonly value: string }>(
  loop: GraphNode,
  nodes: readonly GraphNode[],
  options: readonly Option[],
  phase: LoopPhase,
): Option[] {
  // A loop without a body group holds its nodes directly, by its own id.
  const body = isFilledText(loop.config["body_group_id"]) ? loop.config["body_group_id"] : loop.id;
  const { loopsOf } = graphStructure({ nodes, edges: [] });
  // `includes` compares objects, so a copy of the loop wouldn't be found there; the comparison of
  // `groupId` goes by id.
  const inBody = new Set(
    nodes.filter((node) => node.groupId === body || loopsOf(node).includes(loop)).map(({ id }) => id),
  );
  return options.filter(({ value }) => {
    const segments = referenceIn(value).split(".");
    if (segments[0] === "loop") return phaseVariables[phase].includes(segments[1] ?? "");
    // The node's id comes second after "upstream" or "nodes", and first in the short form
    // "id.field".
    const source = segments[0] === "upstream" || segments[0] === "nodes" ? segments[1] : segments[0];
    // Nodes of the body have values once an iteration has run, so they are hidden in the two
    // phases before that.
    return phase === "AFTER" || phase === "RESULT" || !inBody.has(source ?? "");
  });
}

export type LoopSequentialFeature = "condition" | "exit" | "state" | "interval";

/** Why a loop's iterations can't run at the same time. */
export function loopSequentialFeature(configuration: ValueRecord): LoopSequentialFeature | undefined {
  const {
    loop_mode: mode,
    exit_expression: exit,
    state_mapping: state,
    interval_seconds: interval,
  } = configuration;
  // The first reason found is the one reported, so a condition hides an interval.
  if (mode === "CONDITION") return "condition";
  if (isFilledText(exit)) return "exit";
  if (isRecord(state) && Object.keys(state).length > 0) return "state";
  // Null and an empty text mean no wait. Text that is no number becomes NaN, which differs from 0
  // and so counts as a wait.
  const waits = interval !== undefined && interval !== null && interval !== "" && Number(interval) !== 0;
  return waits ? "interval" : undefined;
}

/** Brings a loop of an older version to the fields of today, with the behaviour that it had. */
export function migrateLoopConfiguration(configuration: ValueRecord): ValueRecord {
  // The record of a migration marks a finished one, so a second call changes nothing.
  if (isRecord(configuration["loop_migration"])) return configuration;
  const mode = configuration["loop_mode"] ?? "COLLECTION";
  const given = configuration["loop_config_version"];
  // Without a version, an inline body means 2 and any other body 1. The number is kept as
  // `execution_version`, while the configuration itself moves to 2.
  const version = given === undefined ? (configuration["body_mode"] === "INLINE" ? 2 : 1) : Number(given);
  const resultMode = configuration["result_mode"] ?? "LEGACY";
  // The spread comes first so that the computed fields replace the old ones. `mode` is the mode
  // before the exit expression turns it into CONDITION: { exit_expression: "a", result_mode:
  // "AUTO" } becomes a condition with `source_mode` COLLECTION, result ALL, 1000 iterations at
  // most and parallelism 1.
  return present({
    ...configuration,
    loop_mode: isFilledText(configuration["exit_expression"]) ? "CONDITION" : mode,
    loop_config_version: 2,
    loop_migration: { source_mode: mode, execution_version: version },
    result_mode: resultMode === "AUTO" ? (mode === "COLLECTION" ? "ALL" : "LAST") : resultMode,
    max_iterations:
      configuration["max_iterations"] ?? (mode !== "CONDITION" && version !== 3 ? 1000 : undefined),
    parallelism:
      configuration["parallelism"] ?? (loopSequentialFeature(configuration) || version === 3 ? 1 : 4),
  });
}

export const isOldLoop = (configuration: ValueRecord): boolean =>
  !isRecord(configuration["loop_migration"]) && configuration["loop_config_version"] !== 2;

/** What a loop runs with. The panel keeps a condition to stop, but doesn't show it any more, once it is to go through a list. */
export function currentLoopConfiguration(configuration: ValueRecord): ValueRecord {
  // A missing mode counts as a collection too.
  const isCollection = configuration["loop_mode"] !== "CONDITION";
  const { exit_expression: exit, ...others } = configuration;
  // Left in, the exit expression would make the migration turn the list loop into a condition. An
  // old loop keeps it, because there it still decides how the loop runs.
  return migrateLoopConfiguration(
    exit !== undefined && isCollection && !isOldLoop(configuration) ? others : configuration,
  );
}

/**
 * Gives pairs of ids, "inner outer", so that the states before and after an edit can be compared
 * as sets.
 */
function nestedInlineLoops(nodes: readonly GraphNode[]): Set<string> {
  const { bodyOf } = graphStructure({ nodes, edges: [] });
  const isLoop = ({ componentKey }: GraphNode) => componentKey === "native.loop";
  const loops = nodes.filter(isLoop);
  return new Set(
    loops.flatMap((outer) => {
      // An inline loop is nested by where its body group lies, not by where the loop node itself
      // is. A loop is never paired with itself.
      const body = new Set(bodyOf(outer).map(({ id }) => id));
      return loops
        .filter(
          ({ id, config }) =>
            id !== outer.id &&
            config["body_mode"] === "INLINE" &&
            isString(config["body_group_id"]) &&
            body.has(config["body_group_id"]),
        )
        .map((inner) => `${inner.id} ${outer.id}`);
    }),
  );
}

/** Whether an edit puts an inline loop's body into another loop's. */
export function introducesNestedInlineLoop(
  before: readonly GraphNode[],
  after: readonly GraphNode[],
): boolean {
  // Nesting that was there before doesn't count, so such a graph can still be edited. Moving a
  // body from one outer loop to another makes a new pair and does count.
  const known = nestedInlineLoops(before);
  return [...nestedInlineLoops(after)].some((pair) => !known.has(pair));
}

export interface LoopStateRow {
  readonly name: string;
  /** As it was when the editor opened. */
  readonly originalName: string;
  readonly value: string;
  /**
   * Together with `hasUpdate` this keeps a variable that had just one of the two from gaining the
   * other when the rows are written back.
   */
  readonly hasInitial: boolean;
  readonly initial: unknown;
  readonly hasUpdate: boolean;
}

export function loopStateRows({
  initial_state: initial,
  state_mapping: mapping,
}: ValueRecord): LoopStateRow[] {
  const starts = isRecord(initial) ? initial : {};
  const updates = isRecord(mapping) ? mapping : {};
  // Variables with a start value come first, then those that have just an update; a name in both
  // gives one row.
  return [...new Set([...Object.keys(starts), ...Object.keys(updates)])].map((name) => ({
    name,
    originalName: name,
    value: isString(updates[name]) ? updates[name] : "",
    hasInitial: Object.hasOwn(starts, name),
    initial: Object.hasOwn(starts, name) ? starts[name] : "",
    hasUpdate: Object.hasOwn(updates, name),
  }));
}

const stateReference = (name: string) => `{{loop.state.${name}}}`;

/** The configuration's fields for the rows. An update that only repeats a renamed variable follows it. */
export function loopStateFields(rows: readonly LoopStateRow[]): ValueRecord {
  // The value must equal the old reference exactly. Longer expressions keep the old name, as they
  // aren't parsed here.
  const renamed = ({ name, originalName, value }: LoopStateRow) =>
    name !== originalName && value === stateReference(originalName) ? stateReference(name) : value;
  // Two rows with the same name would collapse into the later one, so names have to be unique,
  // which `isStateNameValid` checks.
  return {
    initial_state: Object.fromEntries(
      rows.filter((row) => row.hasInitial).map(({ name, initial }) => [name, initial]),
    ),
    state_mapping: Object.fromEntries(
      rows.filter((row) => row.hasUpdate).map((row) => [row.name, renamed(row)]),
    ),
  };
}

/** Names that references can spell, each used once. */
export const isStateNameValid = (name: string, names: readonly string[]): boolean =>
  /^[\p{L}_][\p{L}\p{N}_]*$/u.test(name) &&
  !["constructor", "prototype", "__proto__"].includes(name) &&
  names.filter((other) => other === name).length === 1;
