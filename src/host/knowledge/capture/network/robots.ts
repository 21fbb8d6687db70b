import { setImmediate as nextTurn } from "node:timers/promises";
import { captureFailure } from "../failure.ts";
import { captureUrl, withoutFragment } from "./addresses.ts";
import { safeGet, userAgent, type SafeGet } from "./safeGet.ts";

const MAX_ROBOTS_BYTES = 512 * 1024;
/** For so long the rules of a hostile file may hold up the event loop. */
const TURN_MS = 10;

export const REDIRECTS: readonly number[] = [301, 302, 303, 307, 308];

interface Group {
  readonly agents: string[];
  readonly rules: { readonly isAllowed: boolean; readonly pattern: string }[];
  hasRules: boolean;
}

/** One spelling for everything that may be percent-encoded in different ways. */
export const normalize = (text: string): string =>
  encodeURI(text.toWellFormed())
    .replace(/%25(?=[0-9a-f]{2})/gi, "%")
    .replace(/%[0-9a-f]{2}/gi, (escape) => {
      const character = String.fromCharCode(Number.parseInt(escape.slice(1), 16));
      return /[\w.~-]/.test(character) ? character : escape.toUpperCase();
    });

/** Whether the pattern, in which "*" stands for anything, matches the path's start, or all of it if anchored. */
export function matches(pattern: string, path: string, anchored: boolean): boolean {
  let inPattern = 0;
  let inPath = 0;
  let star = -1;
  let retry = 0;
  while (inPath < path.length) {
    if (inPattern === pattern.length && !anchored) return true;
    if (inPattern < pattern.length && pattern[inPattern] === path[inPath]) {
      inPattern += 1;
      inPath += 1;
    } else if (pattern[inPattern] === "*") {
      star = inPattern;
      inPattern += 1;
      retry = inPath;
    } else if (star >= 0) {
      inPattern = star + 1;
      retry += 1;
      inPath = retry;
    } else return false;
  }
  while (pattern[inPattern] === "*") inPattern += 1;
  return inPattern === pattern.length;
}

function readGroups(text: string): Group[] {
  const groups: Group[] = [];
  for (const line of text.split(/\r?\n/)) {
    const [, name = "", given = ""] = /^\uFEFF?([^:#]*):([^#]*)/.exec(line) ?? [];
    const key = name.trim().toLowerCase();
    const value = given.trim();
    let group = groups.at(-1);
    if (key === "user-agent") {
      if (!group || group.hasRules) groups.push((group = { agents: [], rules: [], hasRules: false }));
      group.agents.push(value.toLowerCase());
    } else if (group && (key === "allow" || key === "disallow")) {
      group.hasRules = true;
      if (value) group.rules.push({ isAllowed: key === "allow", pattern: value });
    }
  }
  return groups;
}

const specificityOf = ({ agents }: Group) =>
  Math.max(
    ...agents.map((agent) => {
      if (agent === "*") return 0;
      return agent && userAgent.toLowerCase().startsWith(agent) ? agent.length : -1;
    }),
  );

/** The longest matching rule decides, and of two equal ones the one that allows. */
export async function robotsAllowed(text: string, page: URL, signal?: AbortSignal): Promise<boolean> {
  const groups = readGroups(text).map((group) => ({ ...group, specificity: specificityOf(group) }));
  const highest = groups.reduce((most, { specificity }) => Math.max(most, specificity), 0);
  const path = normalize(page.pathname + page.search);
  let isPageAllowed = true;
  let best = -1;
  let turnEnd = performance.now() + TURN_MS;
  for (const { rules } of groups.filter(({ specificity }) => specificity === highest)) {
    for (const { isAllowed, pattern: given } of rules) {
      const anchored = given.endsWith("$");
      const pattern = normalize(anchored ? given.slice(0, -1) : given);
      const weight = pattern.replaceAll("*", "").length;
      const decides = weight > best || (weight === best && isAllowed);
      if (decides && weight <= path.length && matches(pattern, path, anchored)) {
        isPageAllowed = isAllowed;
        best = weight;
      }
      if (performance.now() < turnEnd) continue;
      await nextTurn();
      signal?.throwIfAborted();
      turnEnd = performance.now() + TURN_MS;
    }
  }
  return isPageAllowed;
}

/** Fails unless the page's site lets this program read it. */
export async function checkRobots(page: URL, signal: AbortSignal, get: SafeGet = safeGet): Promise<void> {
  const requested = new Set<string>();
  let url = new URL("/robots.txt", page);
  for (;;) {
    if (requested.has(url.href)) throw captureFailure("sourceRedirectLimit");
    requested.add(url.href);
    const { status, headers, body } = await get(url, MAX_ROBOTS_BYTES, signal);
    if (status === 404 || status === 410) return;
    if (status === 200) {
      const text = new TextDecoder().decode(body);
      if (!(await robotsAllowed(text, page, signal))) throw captureFailure("robotsDenied");
      return;
    }
    if (!REDIRECTS.includes(status)) throw captureFailure("sourceRobotsUnavailable");
    url = withoutFragment(captureUrl(headers.location, url));
  }
}
