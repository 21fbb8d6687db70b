/*
 * Puts modules in an order in which each follows what it depends on, by a depth-first walk that
 * starts with the foundation. Names are checked first, because the walk finds modules by name.
 */
import type { ControlPlaneModule } from "./module.ts";

/** Nearly every module refers to their tables. */
const FOUNDATION = ["login", "workspaces", "files", "events", "idempotency"];

function requireUnique(kind: string, names: readonly string[]): void {
  const seen = new Set<string>();
  for (const name of names) {
    if (seen.has(name)) throw new Error(`Two ${kind} are named ${name}.`);
    seen.add(name);
  }
}

/** The modules with each after its dependencies. Fails on duplicate names and on unknown or circular dependencies. */
export function orderModules(modules: readonly ControlPlaneModule[]): readonly ControlPlaneModule[] {
  // Must come before the map below, which would silently keep only the last of two modules with
  // one name.
  requireUnique(
    "modules",
    modules.map(({ name }) => name),
  );
  requireUnique(
    "operations",
    modules.flatMap(({ operations = {} }) => Object.keys(operations)),
  );
  const byName = new Map(modules.map((module) => [module.name, module]));
  const ordered = new Set<ControlPlaneModule>();
  const visit = (name: string, trail: readonly string[]) => {
    const module = byName.get(name);
    if (!module) throw new Error(`The module ${trail.at(-1)} depends on ${name}, which doesn't exist.`);
    // Without this a cycle would recurse forever, as a module is added only after its
    // dependencies. If a needs b and b needs a, the trail a, b meets a again.
    if (trail.includes(name))
      throw new Error(`Modules depend on each other: ${[...trail, name].join(", ")}.`);
    if (ordered.has(module)) return;
    for (const dependency of module.dependsOn ?? []) visit(dependency, [...trail, name]);
    ordered.add(module);
  };
  // Foundation names come up twice, and the second visit returns early.
  for (const name of [...FOUNDATION, ...byName.keys()]) visit(name, []);
  return [...ordered];
}
