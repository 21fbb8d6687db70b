/*
 * Checks the way of a page request through the shell: the table of requests against the approved
 * channels, the call of a service, and the check of the redaction context that precedes it.
 */
import { expect, test } from "vitest";
import { approvedChannels } from "../shared/ipc/capabilities.ts";
import { createDesktopShell } from "./desktopShell.ts";
import { requestTable } from "./requestTable.ts";

test("each approved channel has its one row, and no other has any", () => {
  const channels = requestTable.map(({ channel }) => channel);
  // Sorted lists are compared rather than sets, so a channel with two rows fails too.
  expect(channels.toSorted()).toEqual([...approvedChannels].toSorted());
});

const { ipc } = createDesktopShell({
  nativeShell: { setRouteContext: () => undefined } as never,
});

test("a request reaches its service, or fails for want of one", async () => {
  await expect(ipc.invoke("shell:set-route-context", { route: "/work" })).resolves.toBeUndefined();
  await expect(ipc.invoke("app:get-info")).rejects.toThrow("IPC_CAPABILITY_UNAVAILABLE");
});

// The first context is well formed, so it gets as far as the payload check and fails there; the
// others are refused earlier, with another code.
test.each<[unknown, string]>([
  ["session:a-b_9", "IPC_PAYLOAD_INVALID"],
  ["session:", "DESENSITIZATION_INPUT_INVALID"],
  ["other:a", "DESENSITIZATION_INPUT_INVALID"],
  [`task:${"a".repeat(81)}`, "DESENSITIZATION_INPUT_INVALID"],
  [1, "DESENSITIZATION_INPUT_INVALID"],
])("the redaction context %j is looked at first", async (desensitizationContextId, code) => {
  await expect(ipc.invoke("shell:set-route-context", { desensitizationContextId })).rejects.toThrow(code);
});
