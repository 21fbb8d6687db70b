import { expect, test } from "vitest";
import { agentMutationPayload } from "./payloads.ts";

test("an agent's edit always has its 24 keys and nothing else", () => {
  const payload = agentMutationPayload({ name: "A", model: null, clearAvatar: true, secret: "x" });
  expect(Object.keys(payload)).toHaveLength(24);
  expect(payload).toMatchObject({ name: "A", model: "", parameters: null, clearAvatar: true });
  expect(payload).not.toHaveProperty("secret");
  expect(payload["toolServerReferences"]).toEqual([]);
});
