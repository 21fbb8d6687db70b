/*
 * Checks what the channels leave on disk: a credential must open only under the conditions it was
 * saved with, and an owner's session id must not change between store instances. Each test works
 * on real files in a temporary folder. The credential steps build on one another, so their order
 * matters.
 */
import { copyFile, readFile, rename, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { ApplicationWeComAssistantCredentialStore } from "./credentialStore.ts";
import { AssistantLocalConversationStore } from "./localConversations.ts";

const [mine, other] = ["a".repeat(64), "b".repeat(64)];
const credential = { botId: "bot", secret: "very secret", connectedAt: "2026-05-04T08:00:00Z" };

test("a credential opens only for its owner, in its own place and with its key", async () => {
  const root = await temporaryFolder();
  const store = (name: string) => new ApplicationWeComAssistantCredentialStore(path.join(root, name));
  const file = (name: string, scope: string) => path.join(root, name, `${scope}.credential`);
  const first = store("first");
  expect(await first.load(mine)).toBeUndefined();
  await first.save(mine, credential);
  expect(await first.load(mine)).toEqual(credential);
  // The file holds base64 text. Both the field name and the value of the secret contain the
  // searched word, so one check covers the two.
  expect(Buffer.from(await readFile(file("first", mine), "utf8"), "base64").toString()).not.toContain(
    "secret",
  );

  await copyFile(file("first", mine), file("first", other));
  await expect(first.load(other)).rejects.toThrow("WECOM_ASSISTANT_CREDENTIAL_INVALID");
  // This save creates the second folder, which the copy below needs as its target.
  await store("second").save(other, credential);
  await copyFile(file("first", mine), file("second", mine));
  await expect(store("second").load(mine)).rejects.toThrow("WECOM_ASSISTANT_CREDENTIAL_INVALID");
  // The link leads to the unchanged file, so the refusal is about the link and not about the
  // content.
  await rename(file("first", mine), path.join(root, "moved"));
  await symlink(path.join(root, "moved"), file("first", mine));
  await expect(first.load(mine)).rejects.toThrow("WECOM_ASSISTANT_SECURE_STORAGE_UNAVAILABLE");
  await writeFile(path.join(root, "first", "local-storage-v1.key"), "short");
  await expect(first.save(mine, credential)).rejects.toThrow("WECOM_ASSISTANT_SECURE_STORAGE_UNAVAILABLE");
});

test("an owner's conversation is the same on every start", async () => {
  const root = await temporaryFolder();
  const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };
  // A fixed value expected in a fresh folder shows that the id follows from the owner and is not
  // drawn at random.
  const id = "e884a8a6-71a4-4c54-969e-7636e33fcd89";
  expect(await new AssistantLocalConversationStore(root).sessionId(owner)).toBe(id);
  expect(await new AssistantLocalConversationStore(root).sessionId(owner)).toBe(id);
});
