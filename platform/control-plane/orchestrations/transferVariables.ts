/*
 * Works out which variables go along with exported orchestrations and which of them an import may
 * add. Export and import both start from the names that the items refer to, so a variable that no
 * item uses is neither written nor added. A preview reports what missingVariables leaves over,
 * while importVariables saves what it returns as added, so both follow one rule.
 */
import {
  referencedVariables,
  VARIABLE_KINDS,
  VARIABLE_NAME,
} from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type {
  BundleVariable,
  OrchestrationBundle,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { boundedString, list, uniqueBy } from "@corvane/client-sdk/validation/schemas.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { isAdministrator } from "./governance/policy.ts";
import { listVariables, saveVariable } from "./governance/variables.ts";

const MAX_VARIABLES = 1000;

export const bundleVariables = z.lazy(() =>
  list(
    z.object({
      name: z.string().check(z.regex(VARIABLE_NAME)),
      kind: z.enum(VARIABLE_KINDS),
      description: boundedString(10_000),
      value: z.optional(boundedString(100_000)),
    }),
    MAX_VARIABLES,
  ).check(uniqueBy(({ name }) => name)),
);

/** Those that the items refer to. A secret's value stays here. */
export function exportedVariables(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  items: OrchestrationBundle["items"],
): BundleVariable[] {
  const names = new Set(referencedVariables(items));
  return listVariables(plane, caller)
    .filter(({ name }) => names.has(name))
    .map(({ name, kind, description, value }) => present({ name, kind, description, value }));
}

/** The variables that the bundle needs and this workspace lacks: those that the import adds, and the names of the rest. */
export function missingVariables(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { items, variables = [] }: OrchestrationBundle,
) {
  // A variable counts as known under its name and its binding name; without a binding name, the
  // name serves for both.
  const known = new Set(
    listVariables(plane, caller).flatMap(({ name, bindingName = name }) => [name, bindingName]),
  );
  const missing = new Set(referencedVariables(items).filter((name) => !known.has(name)));
  // Needs an administrator, the kind VALUE and a value in the bundle. For other callers nothing is
  // added, so each missing name ends up in left.
  const added = variables.filter(
    ({ name, kind, value }) =>
      isAdministrator(caller) && kind === "VALUE" && value !== undefined && missing.has(name),
  );
  for (const { name } of added) missing.delete(name);
  return { added, left: [...missing] };
}

export function importVariables(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  bundle: OrchestrationBundle,
): void {
  // Names that the workspace already knows are not in added, so an import doesn't overwrite them.
  for (const { name, description, value = "" } of missingVariables(plane, caller, bundle).added)
    saveVariable(plane, caller, { name, kind: "VALUE", description, storedValue: value });
}
