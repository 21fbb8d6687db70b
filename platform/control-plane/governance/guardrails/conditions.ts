/*
 * Decides whether one guardrail rule covers one action. The cheap comparisons of type, name, file
 * scope and host come first, and the text a model would read is searched last, through a finder
 * made for that action. Finders share one cache of findings for the whole process, bounded by the
 * length of its texts. Settings left empty don't narrow a rule, and those that are filled in must
 * all hold.
 */
import { fileScopeOf } from "@corvane/client-sdk/governance/fileScopes.ts";
import { ALL_RESOURCES, type GuardrailRule } from "@corvane/client-sdk/governance/guardrails.ts";
import { INJECTIONS } from "@corvane/client-sdk/text/injection.ts";
import { holdsSensitiveData } from "@corvane/client-sdk/text/sensitiveData.ts";
import type { GuardedAction, ModelReading } from "../services.ts";

/** Whether a rule applies to an action. `GUARDRAIL_OPTIONS` has the words that its settings may hold. */

const PROTECTED = new Map<string, RegExp>([
  [
    "credentials",
    /^(?:\.env(?:\..+)?|\.netrc|\.npmrc|\.pypirc|\.pgpass|credentials(?:\..+)?|secrets?(?:\..+)?|.*\.kdbx?)$/i,
  ],
  ["keys", /^(?:id_(?:rsa|dsa|ecdsa|ed25519)|.*\.(?:pem|key|p12|pfx|jks|keystore|ppk|asc|gpg))$/i],
]);

/** Matches `*` in the pattern with any text, without going back. */
function matchesPattern(pattern: string, value: string): boolean {
  // "plan*.zip" gives the start "plan" and the end ".zip"; whatever stands between further stars
  // stays in rest, to be found in order.
  const [start = "", ...rest] = pattern.split("*");
  const end = rest.pop();
  if (end === undefined) return pattern === value;
  // The length check keeps start and end from sharing characters: "a*a" must not match "a".
  if (!value.startsWith(start) || !value.endsWith(end) || value.length < start.length + end.length)
    return false;
  let position = start.length;
  // Taking the leftmost place for each part leaves the most room for the next, so no other choice
  // could succeed where this one fails.
  for (const part of rest) {
    const found = value.indexOf(part, position);
    if (found === -1) return false;
    position = found + part.length;
  }
  return position <= value.length - end.length;
}

/**
 * Compares whole host names: for "example.com", "api.example.com" matches but "notexample.com" and
 * "example.community" don't. Only the text is lowered, so the host must be in lower case to match.
 */
const namesHost = (text: string, host: string) =>
  text
    .toLowerCase()
    .matchAll(/(?<![\w.-])(?:[a-z\d-]{1,63}\.){0,10}[a-z\d-]{1,63}(?![\w-])/g)
    .some(([name]) => name === host || name.endsWith(`.${host}`));

const listOf = ({ settings }: GuardrailRule, name: string): readonly string[] => {
  const value = settings?.[name];
  return Array.isArray(value) ? value : [];
};

type Place = keyof ModelReading;
export type Finder = (kind: "sensitive" | "suspicious", type: string, place: Place) => boolean;

/** In characters. */
const MAX_REMEMBERED = 10_000_000;
/** What was found in the latest texts: an agent sends the same conversation again with each of its steps. */
const searched = new Map<string, Map<string, boolean>>();
let remembered = 0;

function findingsIn(text: string): Map<string, boolean> {
  const known = searched.get(text);
  const findings = known ?? new Map<string, boolean>();
  // Deleting and setting again moves a known text to the end of the map, which keeps the least
  // recently used one first. Its length is already counted.
  if (known) searched.delete(text);
  else remembered += text.length;
  searched.set(text, findings);
  // Drops the oldest until the total fits. A text longer than the whole limit is dropped as well,
  // but its findings are still returned for this search.
  for (const oldest of searched.keys()) {
    if (remembered <= MAX_REMEMBERED) break;
    searched.delete(oldest);
    remembered -= oldest.length;
  }
  return findings;
}

/** What a model would read is searched once for all rules. */
export function createFinder({ reads }: GuardedAction): Finder {
  let texts: ModelReading | undefined;
  const plain = new Map<string, string>();
  const plainTextOf = (text: string): string => {
    const known = plain.get(text) ?? text.normalize("NFKC");
    plain.set(text, known);
    return known;
  };
  return (kind, type, place) => {
    // Read on the first search only, so an action that no rule searches never has its texts put
    // together.
    texts ??= reads?.() ?? { messages: [], toolResults: [], own: [] };
    return texts[place].some((text) => {
      if (text === "") return false;
      const findings = findingsIn(text);
      // The kind is part of the key because both kinds of finding share one map per text.
      const key = `${kind}:${type}`;
      const isFound =
        findings.get(key) ??
        (kind === "sensitive"
          ? holdsSensitiveData(type, plainTextOf(text))
          : INJECTIONS.get(type)?.test(text) === true);
      findings.set(key, isFound);
      return isFound;
    });
  };
}

const PLACES = ["messages", "toolResults"] as const;

/** Our own instructions speak of what an agent may tell, so only sensitive data is looked for in them too. */
function placesOf(rule: GuardrailRule, kind: Parameters<Finder>[0]): readonly Place[] {
  const chosen = listOf(rule, kind === "sensitive" ? "checkpoints" : "sources");
  // With no choice both places count. If only others were chosen, none is left and nothing is
  // found.
  const places = PLACES.filter((place) => chosen.length === 0 || chosen.includes(place));
  return kind === "sensitive" && places.length === PLACES.length ? [...places, "own"] : places;
}

function finds(rule: GuardrailRule, find: Finder, kind: Parameters<Finder>[0], types: string) {
  const wanted = listOf(rule, types);
  const places = placesOf(rule, kind);
  // One type found in one place is enough; without types the rule sets no such condition.
  return wanted.length === 0 || wanted.some((type) => places.some((place) => find(kind, type, place)));
}

export function applies(rule: GuardrailRule, action: GuardedAction, find: Finder): boolean {
  const { resourceId, text = "" } = action;
  if (rule.resourceType !== action.resourceType.toLowerCase()) return false;
  if (!matchesPattern(rule.resourceId.toLowerCase(), resourceId.toLowerCase())) return false;
  const scopes = listOf(rule, "fileScopes");
  const hosts = listOf(rule, "hosts");
  // The searches stand last so that a cheaper condition that fails spares them.
  return (
    (scopes.length === 0 || scopes.includes(action.contentScope ?? fileScopeOf(resourceId))) &&
    !listOf(rule, "exclusions").some((type) => PROTECTED.get(type)?.test(resourceId)) &&
    (hosts.length === 0 || hosts.some((host) => namesHost(text, host))) &&
    finds(rule, find, "sensitive", "sensitiveTypes") &&
    finds(rule, find, "suspicious", "detections")
  );
}

/** A rule for one resource comes before those for several, and these before one for all. */
export const precision = ({ resourceId }: GuardrailRule): number =>
  resourceId === ALL_RESOURCES ? 0 : resourceId.includes("*") ? 1 : 2;
