import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { onTestFinished } from "vitest";
import { startControlPlane } from "../controlPlane.ts";
import { createAccount, findAccountByEmail } from "../login/accounts.ts";
import { openLoginSession } from "../login/sessions.ts";
import type { ControlPlaneModule } from "../module.ts";

/** A control plane of the test's own, with a clock that stands still and the client that people use. */
export async function startTestControlPlane(modules?: readonly ControlPlaneModule[]) {
  let time = Date.parse("2026-05-04T08:00:00Z");
  const plane = await startControlPlane({
    now: () => time,
    passwordHashCost: 16,
    ...(modules && { modules }),
  });
  onTestFinished(plane.close);
  return {
    plane,
    client: createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test" }),
    /** Lets this many milliseconds pass. */
    wait: (milliseconds: number) => void (time += milliseconds),
    /** Past the login itself; an address without an account gets one. */
    signIn: (email: string): LoginSession =>
      openLoginSession(plane, (findAccountByEmail(plane, email) ?? createAccount(plane, email)).id),
  };
}
