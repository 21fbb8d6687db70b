import type { Translate } from "@corvane/localization/translator.ts";
import { isFilledText, isString } from "../validation/values.ts";
import { findComponent } from "./components/registry.ts";
import { componentNameKey } from "./components/texts.ts";
import type { GraphNode } from "./graph.ts";

export type NamedNode = Pick<GraphNode, "id" | "componentKey" | "config">;

const MAX_SETTING_LENGTH = 120;
const MAX_ADDRESS_LENGTH = 48;

const lastPart = (reference: string) => reference.split(".").at(-1) ?? "";

/** References as the name of what they refer to. */
export const settingText = (value: unknown, nameOf = lastPart): string => {
  if (typeof value === "number") return String(value);
  if (!isFilledText(value)) return "";
  return value
    .trim()
    .replace(/\{\{\s*([^{}]*?)\s*\}\}/g, (_whole, reference: string) => `{${nameOf(reference)}}`)
    .slice(0, MAX_SETTING_LENGTH);
};

/** Host and path, without what may be secret. */
export const settingAddress = (value: unknown, nameOf?: (reference: string) => string): string =>
  settingText(value, nameOf)
    .replace(/^[a-z][a-z\d+.-]*:\/\/(?:[^/?#]*@)?/i, "")
    .replace(/[?#].*$|\/$/, "");

/** The user's own name for it, else what it is. */
function ownName({ componentKey, config }: Omit<NamedNode, "id">, t: Translate): string {
  const component = findComponent(componentKey);
  const { label } = config;
  // A new node is named after its component, in Chinese.
  if (isFilledText(label) && label !== component?.name) return label;
  return component ? t(componentNameKey(component)) : isFilledText(label) ? label : componentKey;
}

interface NodeNames {
  readonly full: string;
  /** Without the address, for where it stands beside the name. */
  readonly short: string;
}

function tellApart(nodes: readonly NamedNode[], t: Translate): ReadonlyMap<string, NodeNames> {
  const own = nodes.map((node) => ownName(node, t));
  const taken = new Set<string>();
  const repeated = new Set<string>();
  for (const name of own) (taken.has(name) ? repeated : taken).add(name);
  const numbers = new Map<string, number>();
  return new Map(
    nodes.map(({ id, config: { url } }, index) => {
      const name = own[index] ?? "";
      if (!repeated.has(name)) return [id, { full: name, short: name }];
      const address = isString(url) ? settingAddress(url) : "";
      const shown =
        address.length > MAX_ADDRESS_LENGTH ? `${address.slice(0, MAX_ADDRESS_LENGTH - 1)}…` : address;
      const full = shown ? `${name} · ${shown}` : name;
      let number = (numbers.get(full) ?? 0) + 1;
      while (number > 1 && taken.has(`${full} ${number}`)) number += 1;
      numbers.set(full, number);
      const suffix = number > 1 ? ` ${number}` : "";
      return [id, { full: full + suffix, short: name + suffix }];
    }),
  );
}

const known = new WeakMap<
  readonly NamedNode[],
  { readonly t: Translate; readonly names: ReadonlyMap<string, NodeNames> }
>();

function namesIn(nodes: readonly NamedNode[], t: Translate): ReadonlyMap<string, NodeNames> {
  const before = known.get(nodes);
  if (before?.t === t) return before.names;
  const names = tellApart(nodes, t);
  known.set(nodes, { t, names });
  return names;
}

/**
 * What a step is called among all of its graph's. Those with equal names are told apart by the address that they
 * open, or else by a number.
 */
export const nodeName = (node: NamedNode, nodes: readonly NamedNode[], t: Translate): string =>
  namesIn(nodes, t).get(node.id)?.full ?? ownName(node, t);

/** For cards, which show the address themselves. */
export const nodeCardName = (node: NamedNode, nodes: readonly NamedNode[], t: Translate): string =>
  namesIn(nodes, t).get(node.id)?.short ?? ownName(node, t);
