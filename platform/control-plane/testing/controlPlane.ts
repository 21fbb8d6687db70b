import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { withDesktopKey } from "@corvane/client-sdk/controlPlane/desktopKey.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type { WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import { onTestFinished } from "vitest";
import { startControlPlane } from "../controlPlane.ts";
import { createAccount, findAccountByEmail } from "../login/accounts.ts";
import { openLoginSession } from "../login/sessions.ts";
import type { ControlPlaneModule } from "../module.ts";
import { joinWorkspace } from "../workspaces/membership.ts";

/** The test's own control plane, with a frozen clock and the production client. */
export async function startTestControlPlane(modules?: readonly ControlPlaneModule[]) {
  let time = Date.parse("2026-05-04T08:00:00Z");
  const plane = await startControlPlane({
    now: () => time,
    passwordHashCost: 16,
    ...(modules && { modules }),
  });
  onTestFinished(plane.close);
  const fetchAsDesktop = withDesktopKey(plane.desktopKey, fetch);
  return {
    plane,
    client: createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", fetch: fetchAsDesktop }),
    /** As the desktop that belongs to the control plane. */
    fetchAsDesktop,
    /** Lets this many milliseconds pass. */
    wait: (milliseconds: number) => void (time += milliseconds),
    /** Past the login itself; an address without an account gets one. */
    signIn: (email: string): LoginSession =>
      openLoginSession(plane, (findAccountByEmail(plane, email) ?? createAccount(plane, email)).id),
  };
}

/** A test control plane with one workspace. A `scope` holds the ids and the token of one member there. */
export async function startTestWorkspace(modules?: readonly ControlPlaneModule[]) {
  const started = await startTestControlPlane(modules);
  const { actorId, accessToken } = started.signIn("owner@example.com");
  /** Another workspace of the same owner. */
  const addWorkspace = async (slug: string) => {
    const names = { name: slug, slug, workItemPrefix: "TEAM", avatar: null };
    const { id: workspaceId, tenantId } = await started.client.createWorkspaceV1(names, accessToken);
    return { tenantId, workspaceId, actorId, accessToken };
  };
  const scope = await addWorkspace("team");
  const addMember = (role: WorkspaceRole, email = `${role.toLowerCase()}-2@example.com`) => {
    const session = started.signIn(email);
    joinWorkspace(started.plane, scope.workspaceId, session.actorId, role);
    return { ...scope, actorId: session.actorId, accessToken: session.accessToken };
  };
  return { ...started, scope, addWorkspace, addMember };
}
