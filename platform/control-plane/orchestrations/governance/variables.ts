/*
 * Stores a workspace's named orchestration variables with their values sealed, and reads them back
 * in two ways. Listing and paging give a plain value in clear but only a hash of the sealed text
 * for a secret, while the lookups by name or id return the opened value whatever its kind. A save
 * runs in one transaction that checks the names, decides whether the old value stays, writes the
 * record and adds an audit entry. The sealing context contains the variable's id, so the id must
 * be settled before anything is sealed.
 */
import { hash } from "node:crypto";
import {
  DATABASE_MARKER,
  KEPT_SECRET,
  readDatabaseVariableDescriptor,
  type OrchestrationVariableInput,
} from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { OrchestrationVariable } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { foldText } from "../../agents/services.ts";
import { recordAudit } from "../../governance/services.ts";
import { newId } from "../../ids.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import type { NumberedPageRequest } from "../../storage/paging.ts";
import { field, type WorkspaceScope } from "../../storage/records.ts";
import { openSecret, sealSecret } from "../../storage/sealedSecrets.ts";
import type { VariableValue } from "../services.ts";
import { variableTable } from "./store.ts";

type StoredVariable = ReturnType<typeof variableTable.get>;

const MAX_VARIABLES = 1000;
/**
 * Sealing and opening must pass the same context, so a changed prefix would no longer match the
 * values already stored.
 */
const sealContext = (id: string) => `orchestration-variable:${id}`;

const valueOf = (plane: ControlPlane, { id, sealedValue }: StoredVariable) =>
  openSecret(plane, sealContext(id), sealedValue);

/**
 * A name wins over a binding name: if one variable is named "orders" and another has that as its
 * binding name, the first is returned.
 */
const findByName = (plane: ControlPlane, scope: WorkspaceScope, name: string) =>
  variableTable.list(plane, scope, { where: { name } }, 1)[0] ??
  variableTable.list(plane, scope, { where: { bindingName: name } }, 1)[0];

export function findVariableValue(
  plane: ControlPlane,
  scope: WorkspaceScope,
  name: string,
): VariableValue | undefined {
  const variable = findByName(plane, scope, name);
  return (
    variable && {
      value: valueOf(plane, variable),
      isSecret: variable.kind === "SECRET_REFERENCE",
      isConnection: variable.category === "DATABASE",
    }
  );
}

/**
 * Goes by id, so renaming the variable doesn't affect those who refer to it.
 */
export const connectionUriOf = (plane: ControlPlane, scope: WorkspaceScope, variableId: string): string =>
  valueOf(plane, variableTable.get(plane, scope, variableId));

function presentVariable(plane: ControlPlane, variable: StoredVariable): OrchestrationVariable {
  const { id, version, name, bindingName, kind, description, updatedBy, updatedAt } = variable;
  // The revision lets a client notice a replaced secret: it stays the same while saves carry the
  // sealed text over, and changes once the value is sealed again.
  return present({
    id,
    version,
    name,
    bindingName: bindingName ?? undefined,
    kind,
    description,
    ...(kind === "VALUE"
      ? { value: valueOf(plane, variable) }
      : // Each sealing differs, even of the same text.
        { secretRevision: hash("sha256", variable.sealedValue) }),
    updatedBy,
    updatedAt,
  });
}

/** In the order of their names. */
export const listVariables = (plane: ControlPlane, scope: WorkspaceScope): OrchestrationVariable[] =>
  variableTable
    .list(plane, scope, { orderBy: "name" }, MAX_VARIABLES)
    .map((variable) => presentVariable(plane, variable));

interface PageRequest extends NumberedPageRequest {
  readonly query?: string;
  readonly kind?: string;
  readonly category?: string;
}

export function pageVariables(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { query = "", kind, category, ...paging }: PageRequest,
) {
  // A kind of "ALL" or "" becomes undefined, as does an empty category, so none of these is
  // matched literally. The query goes through the same foldText that built searchText on saving,
  // and both must keep using it to match.
  const found = variableTable.pageByNumber(plane, caller, paging, {
    where: { kind: kind === "ALL" ? undefined : kind || undefined, category: category || undefined },
    filter: fragment`holds_words(${field("searchText")}, ${foldText(query)})`,
    orderBy: "name",
  });
  // Stored items carry sealedValue, so each is replaced by its presented form.
  return { ...found, items: found.items.map((variable) => presentVariable(plane, variable)) };
}

/**
 * The id lets a variable keep its own name when it is saved again. For a new variable the id is
 * fresh, so whoever holds the name is a conflict.
 */
function requireFreeName(plane: ControlPlane, scope: WorkspaceScope, name: string, id: string): void {
  const owner = findByName(plane, scope, name);
  if (owner && owner.id !== id) throw new ApiError(409, "ORCHESTRATION_VARIABLE_NAME_TAKEN", { name });
}

function audit(plane: ControlPlane, caller: WorkspaceCaller, action: string, { id, name }: StoredVariable) {
  recordAudit(plane, caller, {
    action: `orchestration.variable-${action}`,
    targetType: "orchestration-variable",
    targetId: id,
    targetDisplayName: name,
  });
}

export function saveVariable(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  input: OrchestrationVariableInput,
): void {
  const { name, kind, description, storedValue, version } = input;
  plane.transaction(() => {
    const stored = input.id === undefined ? undefined : variableTable.get(plane, caller, input.id);
    // Made here and not left to the table, because the name check and the sealing context need it
    // before the record exists.
    const id = stored?.id ?? newId();
    // Forms don't show it.
    const bindingName = input.bindingName ?? stored?.bindingName ?? null;
    // Names and binding names share one namespace: a new variable called "orders" is refused while
    // another has the binding name "orders".
    for (const taken of [name, ...(bindingName ? [bindingName] : [])])
      requireFreeName(plane, caller, taken, id);
    // A new variable has nothing to keep, and the marker would otherwise be sealed as if it were
    // the value.
    if (!stored && storedValue === KEPT_SECRET)
      throw new ApiError(422, "ORCHESTRATION_VARIABLE_VALUE_REQUIRED");
    // A page never has the secret, so what it leaves empty stays; a plain value is shown and can be emptied.
    const keepsValue =
      stored !== undefined &&
      (storedValue === KEPT_SECRET || (storedValue === "" && stored.kind === "SECRET_REFERENCE"));
    const isDatabase = readDatabaseVariableDescriptor({ kind, description }) !== undefined;
    // More could be read of it then than of what it was.
    const opensUp =
      stored &&
      ((kind === "VALUE" && stored.kind === "SECRET_REFERENCE") ||
        (!isDatabase && stored.category === "DATABASE"));
    // Turning a secret into a "VALUE" while keeping its content would make presentVariable show
    // the old secret, so the value has to be entered again.
    if (keepsValue && opensUp) throw new ApiError(422, "ORCHESTRATION_VARIABLE_VALUE_REQUIRED");
    const fields = {
      name,
      bindingName,
      kind,
      category: isDatabase ? ("DATABASE" as const) : ("VARIABLE" as const),
      description,
      searchText: foldText(`${name}\n${description.replace(DATABASE_MARKER, "")}`),
      sealedValue: keepsValue ? stored.sealedValue : sealSecret(plane, sealContext(id), storedValue),
      updatedBy: caller.actorId,
    };
    // Only an update compares versions. The number is put in quotes to have the form of a tag, so
    // 7 is compared as "7" with its quotes.
    if (stored) requireVersion(`"${version}"`, stored.version, "ORCHESTRATION_VARIABLE_VERSION_CONFLICT");
    // The tag is null because the version was compared just above, under an error code of its own.
    const saved = stored
      ? variableTable.update(
          plane,
          caller,
          { id, tag: null, eventType: "OrchestrationVariableChanged" },
          fields,
        )
      : variableTable.create(plane, caller, "OrchestrationVariableCreated", fields, id);
    audit(plane, caller, stored ? "changed" : "created", saved);
  });
}

export function deleteVariable(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, version }: { readonly id: string; readonly version: number },
): void {
  plane.transaction(() => {
    // Read before the removal, since the audit entry needs the name.
    const variable = variableTable.get(plane, caller, id);
    variableTable.remove(plane, caller, {
      id,
      tag: `"${version}"`,
      eventType: "OrchestrationVariableDeleted",
    });
    audit(plane, caller, "deleted", variable);
  });
}
