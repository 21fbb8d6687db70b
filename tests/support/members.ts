/*
 * Prepares people and files for tests: a member is written straight into the control plane, and a
 * one-sheet workbook is built in memory in the shape that `chooseFile` takes.
 */
import { writeTextWorkbook, XLSX_MEDIA_TYPE } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import type { WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import { createAccount, findAccountByEmail } from "../../platform/control-plane/login/accounts.ts";
import type { ControlPlane } from "../../platform/control-plane/module.ts";
import { joinWorkspace } from "../../platform/control-plane/workspaces/membership.ts";

/** Somebody who joins the workspace, with an account that other tests may share. Returns the actor id. */
export function addMember(
  plane: ControlPlane,
  workspaceId: string,
  email: string,
  name: string,
  role: WorkspaceRole = "MEMBER",
): string {
  // An account with this email is used again if there is one. The display name belongs to the
  // account, so the update below renames that person in the other workspaces too, and the last
  // caller's name stays.
  const { id } = findAccountByEmail(plane, email) ?? createAccount(plane, email);
  plane.sql.run`UPDATE profiles SET display_name = ${name} WHERE actor_id = ${id}`;
  joinWorkspace(plane, workspaceId, id, role);
  return id;
}

/** For a file chooser. */
export async function workbookFile(headers: readonly string[], rows: readonly (readonly string[])[]) {
  const columns = headers.map((header) => ({ header, width: 20 }));
  return {
    name: "import.xlsx",
    mimeType: XLSX_MEDIA_TYPE,
    buffer: Buffer.from(await writeTextWorkbook([{ name: "A", columns, rows }])),
  };
}
