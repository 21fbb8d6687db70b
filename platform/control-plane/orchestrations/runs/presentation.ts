import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { decodedPart, replaceAddressSecrets } from "@corvane/client-sdk/orchestrations/addressSecrets.ts";
import { withMaskedFields } from "@corvane/client-sdk/orchestrations/configurationSecrets.ts";
import { referencedVariables } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import { MASKED_VALUE } from "@corvane/client-sdk/validation/boundedJson.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../../module.ts";
import { orchestrationVariables } from "../services.ts";
import type { StoredRun } from "./store.ts";

interface Room {
  readonly text: number;
  readonly items: number;
  readonly all: number;
}

/** Clients refuse whatever goes beyond their bounds, so long values are cut here. */
const PAGE: Room = { text: 15_000, items: 200, all: 45_000 };
/** For whatever shortens the result itself. */
export const WHOLE: Room = { text: Infinity, items: Infinity, all: Infinity };
const MAX_DEPTH = 6;
const MIN_SECRET_LENGTH = 4;

/** Also as a server gets to read them. */
function secretsInAddresses(text: string): string[] {
  const secrets = new Set<string>();
  replaceAddressSecrets(text, (secret) => {
    secrets.add(secret).add(decodedPart(secret));
    return "";
  });
  return [...secrets];
}

function secretsOf(value: unknown, masked: unknown): string[] {
  if (isString(value))
    return masked === MASKED_VALUE && value !== masked ? [value] : secretsInAddresses(value);
  if (typeof value !== "object" || value === null) return [];
  return Object.entries(value).flatMap(([key, inner]) =>
    secretsOf(inner, (masked as ValueRecord | null)?.[key]),
  );
}

/** Every secret that the graph's configurations and its variables hold: a server may send one back under any name. */
function knownSecrets(plane: ControlPlane, run: StoredRun, { nodes }: EditableGraph): readonly string[] {
  const names = new Set(nodes.flatMap(({ config }) => referencedVariables(config)));
  const find = plane.services(orchestrationVariables)[0];
  const variables = [...names].flatMap((name) => {
    const variable = find?.(run, run.orchestrationId, name);
    return variable?.isSecret && isString(variable.value) ? [variable.value] : [];
  });
  return [
    ...new Set([
      ...nodes.flatMap((node) => secretsOf(node.config, withMaskedFields(node.componentKey, node.config))),
      ...variables,
    ]),
  ]
    .filter(({ length }) => length >= MIN_SECRET_LENGTH)
    .toSorted((one, other) => other.length - one.length);
}

/** Turns what nodes took and gave into what pages may see. */
export function createPresenter(
  plane: ControlPlane,
  run: StoredRun,
  graph: EditableGraph,
  room: Room = PAGE,
) {
  let secrets: readonly string[] | undefined;
  const withoutSecrets = (text: string) =>
    (secrets ??= knownSecrets(plane, run, graph)).reduce(
      (safe, secret) => safe.replaceAll(secret, MASKED_VALUE),
      text,
    );

  /** A text that is cut ends with "…"; of longer lists and objects the budget learns. */
  function clip(
    value: unknown,
    depth: number,
    budget: { left: number; readonly isCut?: (() => void) | undefined },
  ): unknown {
    if (isString(value)) {
      const text = withoutSecrets(value);
      const left = Math.max(0, Math.min(room.text, Math.floor(budget.left / 2)));
      const cut = text.length > left ? `${text.slice(0, left).toWellFormed()}…` : text;
      budget.left -= JSON.stringify(cut).length;
      return cut;
    }
    if (typeof value !== "object" || value === null) {
      budget.left -= 8;
      return value === undefined || (typeof value === "number" && !Number.isFinite(value)) ? null : value;
    }
    if (depth >= MAX_DEPTH) return clip(JSON.stringify(value), depth, budget);
    if (Array.isArray(value)) {
      const items: unknown[] = [];
      for (const item of value.slice(0, room.items)) {
        if (budget.left <= 0) break;
        items.push(clip(item, depth + 1, budget));
      }
      if (items.length < value.length) budget.isCut?.();
      return items;
    }
    const entries: [string, unknown][] = [];
    const all = Object.entries(value);
    if (all.length > room.items) budget.isCut?.();
    for (const [key, inner] of all.slice(0, room.items)) {
      if (budget.left <= 0) {
        budget.isCut?.();
        break;
      }
      if (key === "" || key.length > 200 || isUnsafeKey(key)) continue;
      budget.left -= key.length + 4;
      entries.push([key, clip(inner, depth + 1, budget)]);
    }
    return Object.fromEntries(entries);
  }

  return (record: ValueRecord, componentKey = "", isCut?: () => void): ValueRecord => {
    const shown = clip(withMaskedFields(componentKey, record), 0, { left: room.all, isCut });
    return isRecord(shown) ? shown : {};
  };
}

export type Present = ReturnType<typeof createPresenter>;
