/*
 * Validates a page's snapshot before it is given back: first the route, then age and workspace,
 * then the state, which is copied without secrets and measured. The first failure throws, so the
 * caller gets a complete page or an error code, never a partial result. The copy is built by
 * mutually recursive functions that share one set of visited objects.
 */
import { isIdentifier, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { RecoverySnapshot, RestoredPage } from "../../shared/shell/recovery.ts";
import { resolveRoute } from "../../shared/shell/routes.ts";

const WEEK = 7 * 24 * 60 * 60 * 1000;
/** How far ahead a page's clock may run. */
const CLOCK_SKEW = 5 * 60 * 1000;
/**
 * Compared with the length of the JSON text, so it counts UTF-16 units rather than bytes.
 */
const MAXIMUM_STATE_LENGTH = 256 * 1024;
const MAXIMUM_LEVEL = 20;

const SECRET_KEYS =
  /^(?:(?:access|refresh)[_-]?token|(?:api|private)[_-]?key|token|password|secret|authorization|cookie|credential|code|state)$/i;
const UNSAFE_KEYS = new Set(["__proto__", "prototype", "constructor"]);

function invalid(): never {
  throw new Error("RECOVERY_SNAPSHOT_INVALID");
}

/**
 * Dates, maps and class instances have another prototype and fail here; records made with
 * `Object.create(null)` pass.
 */
function isPlainRecord(value: unknown): value is ValueRecord {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

/** Copies a page's state without its secrets; anything but a tree of JSON data is refused. */
function redactState(state: ValueRecord): ValueRecord {
  const seen = new Set<object>();

  function enter(value: object, level: number): void {
    // The set is never emptied on the way back up, so an object reached twice is refused even
    // without a cycle. The level limit also bounds the recursion.
    if (level > MAXIMUM_LEVEL || seen.has(value)) invalid();
    seen.add(value);
  }

  // `Array.from` visits holes as undefined, which `redactValue` refuses; `map` would skip them.
  const redactList = (list: readonly unknown[], level: number) =>
    Array.from(list, (element) => redactValue(element, level));

  function redactRecord(record: ValueRecord, level: number): ValueRecord {
    enter(record, level);
    // Dropped keys go before their values are looked at, so a Date under `token` does not make the
    // snapshot invalid.
    const kept = Object.entries(record).filter(([key]) => !SECRET_KEYS.test(key) && !UNSAFE_KEYS.has(key));
    return Object.fromEntries(
      kept.map(([key, value]) => [
        key,
        // A list under a key takes no level of its own.
        Array.isArray(value) ? redactList(value, level + 1) : redactValue(value, level + 1),
      ]),
    );
  }

  function redactValue(value: unknown, level: number): unknown {
    if (Array.isArray(value)) {
      enter(value, level);
      return redactList(value, level + 1);
    }
    if (isPlainRecord(value)) return redactRecord(value, level);
    // `Number.isFinite` is false for whatever is not a number, so undefined, functions and bigints
    // are refused along with NaN and the infinities.
    const isData = value === null || ["string", "boolean"].includes(typeof value) || Number.isFinite(value);
    return isData ? value : invalid();
  }

  return isPlainRecord(state) ? redactRecord(state, 0) : invalid();
}

/** Decides whether what a page kept before a failure may be given back to it. */
export class RecoveryManager {
  readonly #allowedPrefixes: readonly string[];
  readonly #now: () => number;
  readonly #maximumAge: number;

  constructor(allowedPrefixes: readonly string[], now: () => number = Date.now, maximumAge = WEEK) {
    // Routes are compared as path plus query, so a prefix starts with exactly one slash and holds
    // neither "?" nor "#". An empty list is a mistake in the setup, not a way to allow everything.
    if (allowedPrefixes.length === 0 || !allowedPrefixes.every((prefix) => /^\/(?!\/)[^?#]*$/.test(prefix))) {
      throw new Error("RECOVERY_ROUTE_POLICY_INVALID");
    }
    if (!Number.isFinite(maximumAge) || maximumAge <= 0) throw new Error("RECOVERY_SNAPSHOT_POLICY_INVALID");
    this.#allowedPrefixes = allowedPrefixes;
    this.#now = now;
    this.#maximumAge = maximumAge;
  }

  restore({ workspaceId, route, state, capturedAt }: RecoverySnapshot): RestoredPage {
    const allowedRoute = this.#requireRoute(route);
    const age = this.#now() - capturedAt;
    // A NaN time makes every comparison false and so counts as not fresh. A slightly negative age
    // is accepted for the sake of clock skew.
    const fresh = capturedAt >= 0 && age >= -CLOCK_SKEW && age <= this.#maximumAge;
    if (!fresh || !isIdentifier(workspaceId)) return invalid();
    const kept = redactState(state);
    // Measured after redaction, so removed secrets don't count towards the limit.
    if (JSON.stringify(kept).length > MAXIMUM_STATE_LENGTH) throw new Error("RECOVERY_SNAPSHOT_TOO_LARGE");
    return { kind: "restored", workspaceId, route: allowedRoute, state: kept };
  }

  #requireRoute(route: string): string {
    const url = resolveRoute(route);
    if (url && !url.hash && ![...url.searchParams.keys()].some((name) => SECRET_KEYS.test(name))) {
      const normalized = url.pathname + url.search;
      // The added slash keeps "/work" from allowing "/workbench".
      const allows = (prefix: string) => normalized === prefix || normalized.startsWith(`${prefix}/`);
      if (this.#allowedPrefixes.some(allows)) return normalized;
    }
    throw new Error("RECOVERY_ROUTE_DENIED");
  }
}
