import { isPathValue } from "@corvane/client-sdk/controlPlane/request.ts";

/**
 * Finds what answers a request, however many operations there are: the path's segments lead through a
 * tree. A segment is a fixed word, or a value that an action may follow, as in "{noteId}:rename".
 */

interface Place<Target> {
  readonly fixed: Map<string, Place<Target>>;
  /** By the action that follows the value, with its colon; empty without one. */
  readonly valued: Map<string, Place<Target>>;
  readonly targets: Map<string, { readonly target: Target; readonly names: readonly string[] }>;
}

export interface Match<Target> {
  readonly target: Target;
  readonly values: Readonly<Record<string, string>>;
}

const VALUE = /^\{(\w+)\}(:[\w-]+)?$/;

function wayTo<Target>(ways: Map<string, Place<Target>>, key: string): Place<Target> {
  const place = ways.get(key) ?? { fixed: new Map(), valued: new Map(), targets: new Map() };
  ways.set(key, place);
  return place;
}

/** Clients encode the colons of a value, so one that stands in the clear begins the action. */
function splitAction(segment: string): [value: string, action: string] {
  const colon = segment.indexOf(":");
  return colon < 0 ? [segment, ""] : [segment.slice(0, colon), segment.slice(colon)];
}

function decoded(value: string): string | undefined {
  try {
    const text = decodeURIComponent(value);
    return isPathValue(text) ? text : undefined;
  } catch {
    return undefined;
  }
}

export class Router<Target> {
  readonly #root: Place<Target> = { fixed: new Map(), valued: new Map(), targets: new Map() };

  add(method: string, path: string, target: Target): void {
    const names: string[] = [];
    let place = this.#root;
    for (const segment of path.split("/").slice(1)) {
      const [, name, action = ""] = VALUE.exec(segment) ?? [];
      if (name !== undefined) names.push(name);
      place = name === undefined ? wayTo(place.fixed, segment) : wayTo(place.valued, action);
    }
    if (place.targets.has(method)) throw new Error(`Two operations share the route ${method} ${path}.`);
    place.targets.set(method, { target, names });
  }

  find(method: string, path: string): Match<Target> | undefined {
    const segments = path.split("/").slice(1);
    const walk = (
      place: Place<Target> | undefined,
      depth: number,
      found: readonly string[],
    ): Match<Target> | undefined => {
      if (!place) return undefined;
      const segment = segments[depth];
      if (segment === undefined) {
        const end = place.targets.get(method);
        if (!end) return undefined;
        return {
          target: end.target,
          values: Object.fromEntries(end.names.map((name, at) => [name, found[at] ?? ""])),
        };
      }
      const match = walk(place.fixed.get(segment), depth + 1, found);
      if (match) return match;
      const [raw, action] = splitAction(segment);
      const value = decoded(raw);
      return value === undefined ? undefined : walk(place.valued.get(action), depth + 1, [...found, value]);
    };
    return walk(this.#root, 0, []);
  }
}
