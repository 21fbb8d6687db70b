import type { Conversation, DirectChatPageData } from "@corvane/client-sdk/conversations/records.ts";
import { writeDraft } from "@corvane/product-ui/data/drafts.ts";
import { expect, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopDirectChatPage, parseRoute } from "./DesktopDirectChatPage.tsx";

const account = testSignedInState(["design"]);
const conversation: Conversation = {
  id: "c1",
  title: "Plans",
  target: { workerId: "w1" },
  version: 3,
  unreadCount: 1,
  preference: { muted: false },
  updatedAt: "2026-05-04T08:00:00Z",
};
const answer = {
  id: "m1",
  role: "ASSISTANT",
  text: "Ship on Friday",
  state: "COMPLETED",
  sequence: 4,
  context: [],
  attachments: [],
  createdAt: "2026-05-04T08:00:00Z",
} as const;

test("a message that isn't accepted stays in the box, and one that is takes its place at once", async () => {
  const data: DirectChatPageData = {
    agents: [{ id: "w1", name: "Scout", workerKind: "AGENT" }],
    contexts: [],
    sessions: [conversation],
    activeSession: conversation,
    messages: [answer],
    latestSequence: 4,
  };
  const sent = { ...answer, id: "m2", role: "USER", text: "And then?", sequence: 5 } as const;
  const load = vi.fn(async () => data);
  const send = vi.fn(async () => {}).mockRejectedValueOnce(new Error("CONTROL_PLANE_UNREACHABLE"));
  const markRead = vi.fn(async () => {});
  const { bridge } = fakeBridge({ directChat: { load, send, markRead } });
  writeDraft(`direct-chat:${account.actorId}:c1`, { text: "And then?" });
  const page = fakeShell().at("/chat?conversation=c1", <DesktopDirectChatPage />);
  await show(page, { bridge, account, toasts: true });
  await screen.findByText("Ship on Friday");
  expect(markRead).toHaveBeenCalledExactlyOnceWith(expect.any(String), "c1", 4);

  const editor = screen.getByRole("textbox", { name: "Message" });
  await user.click(screen.getByRole("button", { name: "Send" }));
  await waitFor(() => expect(send).toHaveBeenCalledOnce());
  await waitFor(() => expect(editor.textContent).toContain("And then?"));

  load.mockResolvedValue({ ...data, messages: [answer, sent], latestSequence: 5 });
  await user.click(screen.getByRole("button", { name: "Send" }));
  await waitFor(() => expect(screen.getByRole("log").textContent).toContain("And then?"));
  await waitFor(() => expect(editor.textContent).not.toContain("And then?"));
  const message = { message: "And then?", contextKind: undefined, contextId: undefined };
  expect(send).toHaveBeenLastCalledWith(expect.any(String), "c1", message);
});

test.each([
  ["conversation=c1&before=12", { conversationId: "c1", beforeSequence: 12 }],
  ["conversation=%20&before=0", {}],
  ["before=abc", {}],
])("reads the route's query %s", (query, expected) => {
  expect(parseRoute(new URLSearchParams(query))).toEqual(expected);
});
