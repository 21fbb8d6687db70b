/*
 * Checks what ShareDialog hands to `create` for a conversation that is still being answered, and
 * again after it has ended. The fakes read a shared `answer` variable, so the test can lengthen
 * the reply between the two rounds.
 */
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { ConversationSharing } from "@corvane/client-sdk/sharing/types.ts";
import { expect, test, vi } from "vitest";
import { screen, show, user, waitFor } from "../../../src/renderer/testing/page.tsx";
import type { HistoryActions } from "../transcript/types.ts";
import { ShareDialog } from "./ShareDialog.tsx";

test("half an answer is published as such, and the whole one once it is written", async () => {
  let answer = "The price is fine.";
  const create = vi.fn<ConversationSharing["create"]>(async () => ({
    id: "a",
    title: "",
    messageCount: 1,
    createdAt: "2026-01-01T00:00:00Z",
  }));
  const sharing: ConversationSharing = {
    create,
    list: async () => [],
    revoke: async () => undefined,
    url: async () => "https://example.com/a",
    copy: async () => undefined,
    open: async () => undefined,
  };
  // Reads `answer` at call time, so a later load returns the longer text.
  const history = async () =>
    [{ kind: "agent-message", sequence: 1, at: 1, text: answer }] as StructuredHistoryEntry[];
  const dialog = (isActive: boolean) => (
    <ShareDialog
      sharing={sharing}
      actions={{ history } as unknown as HistoryActions}
      session={{ id: "contract", title: "Contract", isActive }}
      onClose={() => undefined}
    />
  );
  // Returns the texts of the messages passed to `create`. The button stays disabled until the
  // history has loaded, and clearing the mock keeps the first round's call out of the second
  // round's count.
  async function publish() {
    const button = screen.getByRole<HTMLButtonElement>("button", { name: "Create link" });
    await waitFor(() => expect(button.disabled).toBe(false));
    create.mockClear();
    await user.click(button);
    await waitFor(() => expect(create).toHaveBeenCalledOnce());
    return create.mock.lastCall?.[1].messages.map(({ text }) => text);
  }

  await show(dialog(true));
  await screen.findByText(/still working/);
  // While active, a notice follows the partial answer as a message of its own.
  expect(await publish()).toEqual([answer, expect.stringContaining("still working")]);
  answer = "The price is fine. But don't sign.";
  await show(dialog(false));
  // Waiting for the new text proves that the reread history has arrived before publishing.
  await screen.findByText(answer);
  expect(await publish()).toEqual([answer]);
});
