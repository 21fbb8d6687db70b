/*
 * Tests that a device's access ends when it should and reaches no further than its own runtime.
 * `startDevice` gives each case a fresh workspace with a member and a registered device. The first
 * test runs every row of its table through the same checks, before and after the ending. The
 * second sets the device beside a desktop of the same member and tries to mix up the two.
 */
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { registrationOperations } from "@corvane/client-sdk/controlPlane/operations/runtimeIdentity.ts";
import { expect, test } from "vitest";
import { registerTestDesktop } from "../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { registerDevice, setUpDevice } from "../../host-program/device/registration.ts";
import type { DeviceProfile } from "../../host-program/device/profile.ts";
import { revokeCredentials } from "../login/sessions.ts";
import { runtimeRegistry } from "../runtimeIdentity/services.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

async function startDevice() {
  const started = await startTestWorkspace();
  const { plane, addMember } = started;
  // The device belongs to a member of its own and not to the account in `scope`, so the
  // administrator's case acts on somebody else's computer.
  const member = addMember("MEMBER");
  // With `former`, the setup starts from an earlier profile, as when a computer is set up a second
  // time.
  const setUp = (former?: DeviceProfile) => {
    const place = { serverUrl: plane.baseUrl(), workspaceId: member.workspaceId, desktopManaged: true };
    return setUpDevice(place, member.accessToken, former);
  };
  const device = await setUp();
  const registration = await registerDevice(device, undefined);
  return { ...started, member, setUp, device, registration };
}

type Device = Awaited<ReturnType<typeof startDevice>>;

// Each row holds a title and the action that should end the device. The result is awaited, so an
// action may be synchronous or return a promise.
test.each<[string, (device: Device) => unknown]>([
  ["signing out everywhere", ({ plane, member }) => revokeCredentials(plane, member.actorId)],
  [
    "a new password",
    ({ client, member }) =>
      client.changePasswordV1(
        member.workspaceId,
        { currentPassword: "", newPassword: "correct-Horse-7-battery" },
        member.accessToken,
      ),
  ],
  ["leaving", ({ client, member }) => client.leaveWorkspaceV1(member.workspaceId, '"1"', member.accessToken)],
  [
    "the workspace's end",
    ({ client, scope }) => client.deleteWorkspaceV1('"1"', scope.workspaceId, scope.accessToken),
  ],
  [
    "the account's end",
    ({ client, member }) => client.deleteAccountV1('"1"', member.actorId, member.accessToken),
  ],
  ["setting it up again", ({ setUp, device }) => setUp(device)],
  [
    "removing the computer",
    async ({ client, member: { tenantId, workspaceId, accessToken }, device: { runnerId } }) => {
      // The deletion needs the confirmation from a plan made just before. `REFUSE_REFERENCES` goes
      // through because nothing has been queued for this device and no worker is bound to it.
      const path = [tenantId, workspaceId, runnerId] as const;
      const { confirmation } = await client.planRuntimeDeletionV1(...path, accessToken);
      await client.deleteRuntimeV1(...path, { mode: "REFUSE_REFERENCES", confirmation }, accessToken);
    },
  ],
  [
    "an administrator's revocation",
    ({ plane, scope: { tenantId, workspaceId, accessToken }, registration: { registrationId } }) => {
      const client = createOperationClient(registrationOperations, { baseUrl: plane.baseUrl(), surface: "" });
      const confirmation = { confirmationRegistrationId: registrationId, reasonCode: "LOST_COMPUTER" };
      // Read from the registry at this moment, because the tag has to match the current version or
      // the call is refused.
      const tag = `"${plane.service(runtimeRegistry).find(registrationId)?.resourceVersion}"`;
      const path = [tenantId, workspaceId, registrationId] as const;
      return client.forceRevokeRuntimeRegistrationV2(...path, tag, confirmation, accessToken);
    },
  ],
])("%s ends a device's key and its registration", async (_name, end) => {
  const started = await startDevice();
  const { plane, device, registration } = started;
  // A function, so that the same credential can be tried again after the ending.
  const use = () =>
    plane.service(runtimeRegistry).authenticate(registration.registrationId, registration.credential);
  // Shows that the credential worked beforehand; without this, the failure below would prove
  // nothing.
  expect(use().logicalRuntimeId).toBe(device.runnerId);
  await end(started);
  // Matches part of the message, so the endings may differ in their exact code as long as it has
  // this prefix.
  expect(use).toThrow("RUNTIME_REGISTRATION_");
  // The old key must fail as well, or the device could simply come back with a new registration.
  await expect(registerDevice(device, undefined)).rejects.toMatchObject({ status: 401 });
});

test("a device's key registers no other runtime of its member, nor does their login turn a desktop into one", async () => {
  const { plane, member, device, setUp } = await startDevice();
  // The desktop belongs to the same member, so a refusal below cannot be due to a different owner.
  const { identity } = await registerTestDesktop(plane, member);
  const { logicalRuntimeId: runnerId = "" } = identity.snapshot();
  await expect(registerDevice({ ...device, runnerId }, undefined)).rejects.toMatchObject({ status: 401 });
  // Setting up with the desktop's id as the former one must give the device an id of its own and
  // not take over the desktop's.
  expect((await setUp({ ...device, runnerId })).runnerId).not.toBe(runnerId);
  // The desktop still works after both attempts.
  expect((await identity.refreshRuntimeMetadata()).state).toBe("READY");
});
