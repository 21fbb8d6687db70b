/*
 * Keeps a layer's rules as rows that hold from a first version up to an end version, so that older
 * lists can still be read. A change runs in one transaction: it compares the expected version,
 * ends rows, inserts new ones, then publishes the next version and announces it. A rule's data
 * isn't edited in place; a row with no end version is current. The small functions at the end
 * decide what is a rule and when two are the same, which the import relies on.
 */
import {
  desensitizationRuleSchema,
  MAX_DESENSITIZATION_RULES,
  type DesensitizationRule,
  type DesensitizationRulePage,
} from "@corvane/client-sdk/desensitization/rules.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { foldText } from "../agents/services.ts";
import { recordAudit } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { allRows, fragment, type Row } from "../storage/fragments.ts";
import { pageByNumber } from "../storage/paging.ts";
import { announceChange, versionConflict, type Layer, type Member } from "./store.ts";

/** Longer than any desktop keeps a version without asking for the latest. */
const HISTORY_MS = 30 * 24 * 60 * 60_000;

const toRule = (row: Row) => parseJson(row["data"] as string) as DesensitizationRule;

/**
 * In SQL a null is never equal to anything, so the workspace's null actor is folded into text on
 * both sides. The indexes by owner are built on the same expression.
 */
const ownedBy = ({ workspaceId, actorId }: Layer) =>
  fragment`workspace_id = ${workspaceId} AND ifnull(actor_id, '') = ${actorId ?? ""}`;

export interface PublishedVersion {
  readonly version: number;
  readonly publishedAt: number;
}

/** The latest version; 0 until something is published. */
export function latestVersion(plane: ControlPlane, layer: Layer): PublishedVersion {
  const [row] = allRows(
    plane,
    fragment`SELECT version, published_at FROM desensitization_versions WHERE ${ownedBy(layer)}
      ORDER BY version DESC LIMIT 1`,
  );
  return { version: Number(row?.["version"] ?? 0), publishedAt: Number(row?.["published_at"] ?? 0) };
}

/** Undefined for a version that was never published, or whose rules may be gone. */
export function findVersion(
  plane: ControlPlane,
  layer: Layer,
  version: number,
): PublishedVersion | undefined {
  const [row] = allRows(
    plane,
    fragment`SELECT published_at FROM desensitization_versions
      WHERE ${ownedBy(layer)} AND version = ${version}`,
  );
  return row && { version, publishedAt: Number(row["published_at"]) };
}

export const currentRules = (plane: ControlPlane, layer: Layer): DesensitizationRule[] =>
  allRows(
    plane,
    fragment`SELECT data FROM desensitization_rules WHERE ${ownedBy(layer)} AND end_version IS NULL ORDER BY place`,
  ).map(toRule);

/**
 * The end version is the first one without the rule: a row from 3 to 5 is in versions 3 and 4. A
 * row still open gets `version + 1` here, which passes whatever the version.
 */
export const rulesOfVersion = (plane: ControlPlane, layer: Layer, version: number): DesensitizationRule[] =>
  allRows(
    plane,
    fragment`SELECT data FROM desensitization_rules WHERE ${ownedBy(layer)}
      AND first_version <= ${version} AND ifnull(end_version, ${version + 1}) > ${version} ORDER BY place`,
  ).map(toRule);

export function countRules(plane: ControlPlane, layer: Layer): number {
  const [row] = allRows(
    plane,
    fragment`SELECT count(*) AS total FROM desensitization_rules WHERE ${ownedBy(layer)} AND end_version IS NULL`,
  );
  return Number(row?.["total"]);
}

/**
 * Stored with the row when it is inserted, so a change here doesn't reach rows already there. The
 * line breaks keep the fields apart.
 */
const searchText = ({ name, pattern, replacement = "" }: DesensitizationRule) =>
  foldText(`${name}\n${pattern}\n${replacement}`);

export function pageRules(
  plane: ControlPlane,
  layer: Layer,
  query: { readonly search?: string; readonly page?: string; readonly pageSize?: string },
): DesensitizationRulePage {
  const text = foldText(query.search ?? "");
  const found = text === "" ? fragment`` : fragment`AND instr(search, ${text}) > 0`;
  const page = pageByNumber(
    plane,
    fragment`SELECT data FROM desensitization_rules
      WHERE ${ownedBy(layer)} AND end_version IS NULL ${found} ORDER BY place DESC`,
    query,
  );
  const { items, ...numbers } = page;
  return { ...numbers, rules: items.map(toRule), version: latestVersion(plane, layer).version };
}

export interface RuleChanges {
  readonly added?: readonly DesensitizationRule[];
  /** By id; each takes the place of the rule that it replaces. */
  readonly replaced?: readonly DesensitizationRule[];
  readonly removedIds?: readonly string[];
}

/** Publishes the layer's next version. Nothing changes unless the caller has seen the latest one. */
export function changeRules(
  plane: ControlPlane,
  member: Member,
  layer: Layer,
  expectedVersion: number,
  change: () => RuleChanges,
): number {
  return plane.transaction(() => {
    // Read inside the transaction, so that no other change can slip in between this check and the
    // writes.
    const { version } = latestVersion(plane, layer);
    if (version !== expectedVersion) throw versionConflict();
    // Called only once the version is known to match, so the caller's lists may rest on the rules
    // it saw. If all three are empty, no version is published and nobody is told.
    const { added = [], replaced = [], removedIds = [] } = change();
    if (added.length + replaced.length + removedIds.length === 0) return version;
    const next = version + 1;
    const now = plane.now();
    const { workspaceId, actorId } = layer;
    const owner = actorId ?? "";

    // Marks the open row as ended rather than deleting it, and returns its place for a successor.
    // At version 7 the row gets end version 8, so version 7 still has it.
    const end = (id: string): number => {
      const row = plane.sql.get`SELECT row, place FROM desensitization_rules
        WHERE workspace_id = ${workspaceId} AND ifnull(actor_id, '') = ${owner}
          AND id = ${id} AND end_version IS NULL`;
      // Somebody else's version of the list had it, but this one is the latest.
      if (!row) throw new ApiError(404, "DESENSITIZATION_INPUT_INVALID");
      plane.sql.run`UPDATE desensitization_rules SET end_version = ${next}, ended_at = ${now}
        WHERE row = ${row["row"] as number}`;
      return row["place"] as number;
    };
    const begin = (rule: DesensitizationRule, place: number) =>
      plane.sql.run`INSERT INTO desensitization_rules
          (workspace_id, actor_id, id, place, data, search, first_version)
        VALUES (${workspaceId}, ${actorId}, ${rule.id}, ${place}, ${JSON.stringify(rule)},
          ${searchText(rule)}, ${next})`;

    for (const id of removedIds) end(id);
    // `end` runs first, being an argument: were the new row inserted before it, two open rows
    // would share the id.
    for (const rule of replaced) begin(rule, end(rule.id));
    // Ended rows that are still kept count as well. If the highest place is 12, two added rules
    // get 13 and 14.
    const last = plane.sql.get`SELECT max(place) AS place FROM desensitization_rules
      WHERE workspace_id = ${workspaceId} AND ifnull(actor_id, '') = ${owner}`;
    added.forEach((rule, index) => begin(rule, Number(last?.["place"] ?? 0) + index + 1));
    // Counted after the writes, so removals make room for additions; the throw relies on the
    // transaction to undo them.
    if (countRules(plane, layer) > MAX_DESENSITIZATION_RULES) {
      throw new ApiError(409, "DESENSITIZATION_IMPORT_TOO_LARGE");
    }
    publishVersion(plane, member, layer, next);
    // A change to a member's own list leaves no audit record here.
    if (actorId === null) {
      recordAudit(plane, member, {
        action: "desensitization.rules.changed",
        targetType: "DESENSITIZATION_RULES",
        targetId: workspaceId,
        payload: { added: added.length, changed: replaced.length, removed: removedIds.length },
      });
    }
    return next;
  });
}

/** Call it inside the transaction of the change that it publishes. */
export function publishVersion(plane: ControlPlane, member: Member, layer: Layer, version: number): void {
  // The new version is stored first, then old ones are pruned. If 8 is the highest end version
  // among expired rules, versions up to 7 go and 8 stays, as it had none of those rules. With
  // nothing expired the subquery gives null, and no version is deleted.
  const { workspaceId, actorId } = layer;
  const now = plane.now();
  plane.sql.run`INSERT INTO desensitization_versions (workspace_id, actor_id, version, published_at)
    VALUES (${workspaceId}, ${actorId}, ${version}, ${now})`;
  // A version can be asked for only while all of its rules are there.
  plane.sql.run`DELETE FROM desensitization_versions
    WHERE workspace_id = ${workspaceId} AND ifnull(actor_id, '') = ${actorId ?? ""}
      AND version < (SELECT max(end_version) FROM desensitization_rules
        WHERE workspace_id = ${workspaceId} AND ifnull(actor_id, '') = ${actorId ?? ""}
          AND ended_at < ${now - HISTORY_MS})`;
  // Has to follow the deletion of versions, which looks for the expired rules in these same rows.
  // Current rules have a null `ended_at` and stay.
  plane.sql.run`DELETE FROM desensitization_rules
    WHERE workspace_id = ${workspaceId} AND ifnull(actor_id, '') = ${actorId ?? ""}
      AND ended_at < ${now - HISTORY_MS}`;
  announceChange(plane, member, layer, "rules", version);
}

/** Two rules that find the same are one, whatever they are called. */
export const ruleKey = ({ kind, pattern }: Pick<DesensitizationRule, "kind" | "pattern">): string =>
  JSON.stringify([kind, pattern]);

/**
 * Leaves out kind and pattern, which `ruleKey` covers, and the id, which is new for each rule
 * read. A missing field equals an empty one.
 */
export const sameRule = (one: DesensitizationRule, other: DesensitizationRule): boolean =>
  (["name", "type", "strategy", "replacement", "enabled"] as const).every(
    (field) => (one[field] ?? "") === (other[field] ?? ""),
  );

/** With an id of its own; nothing for what is no rule. */
export const readRule = (value: object): DesensitizationRule | undefined =>
  tryParse(desensitizationRuleSchema, { ...value, id: newId() });
