/*
 * Gives workspaces an example application that points at a site whose address is only learnt at
 * start. Until start has that address, ensure does nothing; afterwards it adds the example where a
 * workspace hasn't had one, and start itself corrects the address in examples that exist already.
 */
import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { workspaceScopeOf } from "../workspaces/membership.ts";
import { applicationTable } from "./applications.ts";
import { exampleOffice } from "./services.ts";

/** Once for each workspace: who removes the example doesn't get it again. */
export const exampleApplicationsMigration = `
  CREATE TABLE example_todo_applications (
    workspace_id TEXT PRIMARY KEY REFERENCES workspaces ON DELETE CASCADE
  ) STRICT, WITHOUT ROWID`;

function addExample(plane: ControlPlane, scope: WorkspaceScope, pcBaseUrl: string): void {
  plane.transaction(() => {
    // The mark and the application share a transaction, so a failed creation doesn't leave a
    // workspace marked without having got its example.
    const { changes } = plane.sql
      .run`INSERT OR IGNORE INTO example_todo_applications VALUES (${scope.workspaceId})`;
    // No change means that the row was there before, and so the example was given once, even if it
    // has been removed since.
    if (changes === 0) return;
    applicationTable.create(plane, scope, "TodoApplicationCreated", {
      systemCode: "KELT-EXAMPLE",
      systemName: "Kelt",
      mappingRule: "EMPLOYEE_NUMBER",
      providerType: "OSTREL_KELT",
      pcBaseUrl,
      enabled: true,
      isExample: true,
    });
  });
}

/** The site may have another port than at the last start. */
function updateAddress(plane: ControlPlane, scope: WorkspaceScope, pcBaseUrl: string): void {
  for (const { id, pcBaseUrl: known } of applicationTable.list(plane, scope, {
    where: { isExample: true },
  })) {
    const write = { id, tag: null, eventType: "TodoApplicationUpdated" };
    // A restart at the same address writes nothing and raises no update event.
    if (known !== pcBaseUrl) applicationTable.update(plane, scope, write, { pcBaseUrl });
  }
}

/** Gives every workspace the example site, where one runs beside the control plane. */
export function exampleApplications(plane: ControlPlane) {
  let address: string | undefined;
  return {
    ensure(scope: WorkspaceScope): void {
      if (address !== undefined) addExample(plane, scope, address);
    },
    async start(): Promise<void> {
      const [site] = plane.services(exampleOffice);
      // A site that can't run counts as no site: its failure becomes undefined, and existing
      // examples keep their address.
      address = await site?.origin.catch(() => undefined);
      if (address === undefined) return;
      for (const { id } of plane.sql.all`SELECT id FROM workspaces`) {
        const scope = workspaceScopeOf(plane, id as string);
        updateAddress(plane, scope, address);
      }
    },
  };
}
