import { expect, test } from "vitest";
import { readDesktopSystemNotification } from "./types.ts";

const id = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const notification = {
  workspaceSlug: "acme",
  notificationId: id,
  kind: "MENTION",
  categoryLabel: " 提及 ",
  title: "小明提到了你",
  body: "",
  target: { type: "WORK_ITEM", id },
};

test.each([
  ["a mention", {}],
  ["lines and tabs", { body: "a\n\tb" }],
  ["a word that names a secret", { body: "Change your password today" }],
  ["a session, whose id is no UUID", { target: { type: "WORKBENCH_SESSION", id: "session-1" } }],
  ["an invitation to a document", { kind: "INVITATION", target: { type: "KNOWLEDGE_DOCUMENT", id } }],
])("%s is shown", (_case, change) => {
  const read = readDesktopSystemNotification({ ...notification, ...change });
  expect(read).toEqual({ ...notification, categoryLabel: "提及", ...change });
});

test.each([
  ["an unknown kind", { kind: "NEWS" }],
  ["a blank category", { categoryLabel: " " }],
  ["a long title", { title: "t".repeat(121) }],
  ["a form feed", { title: "a\fb" }],
  ["a password", { body: "Password: hunter2" }],
  ["a credential", { body: "bearer abc1" }],
  ["a refresh token", { title: "refresh-token=abc" }],
  ["a work item without a UUID", { target: { type: "WORK_ITEM", id: "1" } }],
  ["an invitation to a work item", { kind: "INVITATION" }],
  ["a mention in a document", { target: { type: "KNOWLEDGE_DOCUMENT", id } }],
  ["a moment", { target: { type: "TODAY_MOMENT", id } }],
  ["more in its target", { target: { ...notification.target, title: "t" } }],
  ["another key", { icon: "i" }],
])("a notification with %s is refused", (_case, change) => {
  expect(() => readDesktopSystemNotification({ ...notification, ...change })).toThrow("IPC_PAYLOAD_INVALID");
});
