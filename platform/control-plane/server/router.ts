import { isPathValue } from "@corvane/client-sdk/controlPlane/request.ts";

/**
 * Matches a request in a tree of path segments, so the number of operations doesn't matter. A segment is a
 * literal, or a parameter that an action may follow, as in "{noteId}:rename".
 */

interface RouteNode<Target> {
  readonly literals: Map<string, RouteNode<Target>>;
  /** By the action that follows the value, with its colon; empty without one. */
  readonly parameters: Map<string, RouteNode<Target>>;
  readonly targets: Map<string, { readonly target: Target; readonly names: readonly string[] }>;
}

export interface Match<Target> {
  readonly target: Target;
  readonly values: Readonly<Record<string, string>>;
}

const PARAMETER = /^\{(\w+)\}(:[\w-]+)?$/;

function childAt<Target>(children: Map<string, RouteNode<Target>>, key: string): RouteNode<Target> {
  const node = children.get(key) ?? { literals: new Map(), parameters: new Map(), targets: new Map() };
  children.set(key, node);
  return node;
}

/** Clients encode the colons of a value, so an unencoded one starts the action. */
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
  readonly #root: RouteNode<Target> = { literals: new Map(), parameters: new Map(), targets: new Map() };

  add(method: string, path: string, target: Target): void {
    const names: string[] = [];
    let node = this.#root;
    for (const segment of path.split("/").slice(1)) {
      const [, name, action = ""] = PARAMETER.exec(segment) ?? [];
      if (name !== undefined) names.push(name);
      node = name === undefined ? childAt(node.literals, segment) : childAt(node.parameters, action);
    }
    if (node.targets.has(method)) throw new Error(`Two operations share the route ${method} ${path}.`);
    node.targets.set(method, { target, names });
  }

  find(method: string, path: string): Match<Target> | undefined {
    const segments = path.split("/").slice(1);
    const walk = (
      node: RouteNode<Target> | undefined,
      depth: number,
      found: readonly string[],
    ): Match<Target> | undefined => {
      if (!node) return undefined;
      const segment = segments[depth];
      if (segment === undefined) {
        const end = node.targets.get(method);
        if (!end) return undefined;
        return {
          target: end.target,
          values: Object.fromEntries(end.names.map((name, at) => [name, found[at] ?? ""])),
        };
      }
      const match = walk(node.literals.get(segment), depth + 1, found);
      if (match) return match;
      const [raw, action] = splitAction(segment);
      const value = decoded(raw);
      return value === undefined
        ? undefined
        : walk(node.parameters.get(action), depth + 1, [...found, value]);
    };
    return walk(this.#root, 0, []);
  }
}
