/*
 * Creates an invitation from command line arguments and returns its link. It checks the arguments
 * first, then opens a control plane of its own on the given data folder, finds the workspace with
 * its owner, and issues the invitation in the owner's name. The database is closed again whether
 * or not that succeeds.
 */
import { existsSync } from "node:fs";
import { parseArgs } from "node:util";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { createControlPlane } from "../controlPlane.ts";
import { databaseFile } from "../storage/database.ts";
import { isEmail } from "../login/emailCodes.ts";
import type { ControlPlane } from "../module.ts";
import { createInvitation } from "./invitations.ts";

export const inviteUsage = `invite --data <folder> --email <address> --workspace <id or slug>
       [--role admin|member|viewer] [--days <number>]`;
const DAY_MS = 24 * 60 * 60_000;

/**
 * Grouping by id gives one row per workspace, even if it had several owners. More than one row
 * means that the name fits different workspaces, for example as the id of one and the slug of
 * another.
 */
function findWorkspace({ sql }: ControlPlane, name: string) {
  const [workspace, ...others] = sql.all`SELECT id, actor_id AS ownerId
    FROM workspaces JOIN memberships ON workspace_id = id
    WHERE role = 'OWNER' AND ${name} IN (id, slug) GROUP BY id`;
  if (!workspace) throw new Error(`There is no workspace ${name}.`);
  if (others.length > 0) throw new Error(`Several workspaces are called ${name}: say which one by its id.`);
  return workspace as { readonly id: string; readonly ownerId: string };
}

/**
 * Invites somebody on behalf of the workspace's owner, also while the application runs. Returns the link that
 * the e-mail would contain.
 */
export function invite(args: readonly string[]): string {
  const text = { type: "string" } as const;
  const { data, email, workspace, role, days } = parseArgs({
    args: [...args],
    options: {
      data: text,
      email: text,
      workspace: text,
      role: { ...text, default: "member" },
      days: { ...text, default: "7" },
    },
  }).values;
  const givenRole = role.toUpperCase();
  // The comparison also turns away text that isn't a number, as NaN is not above 0. Fractions
  // pass: 0.5 makes an invitation for twelve hours.
  if (!isOneOf(givenRole, ["ADMIN", "MEMBER", "VIEWER"]) || !(Number(days) > 0)) throw new Error(inviteUsage);
  if (!data || !workspace || !isEmail(email)) throw new Error(inviteUsage);
  // Checked before anything is opened, so a mistyped folder ends in this message.
  if (!existsSync(databaseFile(data))) throw new Error(`No control plane keeps its data in ${data}.`);

  const plane = createControlPlane({ dataRoot: data });
  try {
    const { id, ownerId } = findWorkspace(plane, workspace);
    const secret = createInvitation(plane, ownerId, {
      workspaceId: id,
      email,
      role: givenRole,
      expiresAt: plane.now() + Number(days) * DAY_MS,
    });
    return `corvane-dev://invite/${secret}`;
  } finally {
    plane.database.close();
  }
}
