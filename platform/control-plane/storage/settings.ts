/*
 * Stores settings as records whose id is the owner's, with all values nested under one field. A
 * write reads the current version, checks the caller's tag against it, then creates or updates the
 * record and reads it back.
 */
import { requireVersion, type ControlPlane } from "../module.ts";
import { recordTable, type WorkspaceScope } from "./records.ts";

/**
 * One record for each owner, a worker or the workspace, which holds the defaults at version 0 until it is
 * first saved.
 */
export function settingsTable<Values extends object>(options: {
  readonly name: string;
  readonly aggregateType: string;
  readonly conflictCode: string;
  readonly defaults: Values;
}) {
  const { name, aggregateType, conflictCode, defaults } = options;
  const table = recordTable<{ readonly values: Values }>({
    name,
    aggregateType,
    notFoundCode: conflictCode,
    event: ({ id, workspaceId }) => (id === workspaceId ? {} : { payload: { workerId: id } }),
  });

  function read(
    plane: ControlPlane,
    scope: WorkspaceScope,
    id: string,
  ): Values & { readonly version: number } {
    // Version comes last in the result, so a setting with that name can't hide the record's
    // version.
    const { values = defaults, version = 0 } = table.find(plane, scope, id) ?? {};
    return { ...values, version };
  }

  return {
    createTable: table.createTable,
    read,
    write(plane: ControlPlane, scope: WorkspaceScope, id: string, tag: string, values: Values) {
      const { version } = read(plane, scope, id);
      requireVersion(tag, version, conflictCode);
      // The check above runs outside the write's transaction. Create therefore fails if the row
      // has appeared meanwhile, and update compares the tag again.
      if (version === 0) table.create(plane, scope, "SettingsSaved", { values }, id);
      else table.update(plane, scope, { id, tag, eventType: "SettingsSaved" }, { values });
      return read(plane, scope, id);
    },
  };
}
