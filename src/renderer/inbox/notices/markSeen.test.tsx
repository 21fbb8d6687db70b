/*
 * Renders Notices beside fake pages and checks which notification ids it reports through markRead,
 * and when. A page says what it shows through its route or through data-notification attributes;
 * the fake bridge supplies the list and records the reports, and the fake shell records the
 * badges. The first test runs its cases without focus, where nothing may be reported, and then
 * with it. The second follows one click on a toast.
 */
import { act } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { fakeBridge } from "../../testing/fakeBridge.ts";
import { screen, show } from "../../testing/page.tsx";
import { fakeShell } from "../../testing/route.tsx";
import { Notices } from "./Notices.tsx";

const occurredAt = new Date(0).toISOString();
const items = [
  ...["open", "previewed", "elsewhere"].map((id) => ({
    id,
    occurredAt,
    targetType: "WORK_ITEM",
    targetId: id,
  })),
  {
    id: "session",
    occurredAt,
    targetType: "WORKBENCH_SESSION",
    targetId: "s1",
    context: { sessionId: "s1" },
  },
];

const detail = (id: string) => <div data-notification-work-item={id} data-notification-workspace="design" />;
/**
 * The same kind of detail inside a preview doesn't count as seen, so this page is expected to
 * report "open" alone.
 */
const workItems = (
  <>
    {detail("open")}
    <div data-notification-preview>{detail("previewed")}</div>
  </>
);

test.each([
  ["/issues/open", workItems, ["open"], [["design", "open"]]],
  ["/work/s1", undefined, ["session"], []],
  ["/work", <div key="s1" data-notification-session="s1" />, ["session"], []],
])("what %s shows is marked as read, but only in a focused window", async (route, page, ids, viewed) => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  onTestFinished(() => (vi.useRealTimers(), hasFocus.mockRestore()));
  const markRead = vi.fn(() => ({ unreadCount: 3 }));
  const markTaskCompletionAttentionViewed = vi.fn();
  const { bridge } = fakeBridge({
    inbox: { listNotificationsPage: () => ({ items, unreadCount: 4 }), markRead },
    workItems: {
      // "elsewhere" also asks for attention, but it isn't on the page and so must not be marked as
      // viewed.
      listTaskCompletionAttention: () => [{ workItemId: "open" }, { workItemId: "elsewhere" }],
      markTaskCompletionAttentionViewed,
    },
    realtime: { subscribe() {} },
  });
  const { at, shell } = fakeShell();
  await show(
    at(
      route,
      <>
        <Notices />
        {page}
      </>,
    ),
    { bridge },
  );
  const pass = () => act(() => vi.advanceTimersByTimeAsync(1000));
  await pass();
  await pass();
  expect(shell.setBadge).toHaveBeenLastCalledWith("notifications", 4);
  // "My work" has no entry for the conversation.
  expect(shell.setBadge).toHaveBeenCalledWith("inbox", 3);
  expect(markRead).not.toHaveBeenCalled();

  // Changing the mocked value fires no event, so the focus event has to follow it.
  hasFocus.mockReturnValue(true);
  await act(async () => void dispatchEvent(new Event("focus")));
  expect(markRead.mock.calls).toEqual([["design", ids]]);
  expect(markTaskCompletionAttentionViewed.mock.calls).toEqual(viewed);
  // The list would still answer 4, so this 3 doesn't come from loading it again.
  expect(shell.setBadge).toHaveBeenLastCalledWith("notifications", 3);
});

test("a reminder that has come several times is dismissed once", async () => {
  // Three ids share one targetId, a day (86,400,000 ms) apart. findByRole fails on several
  // matches, so there must be one Close button, and its click has to report all three ids in one
  // call.
  const due = [0, 1, 2].map((days) => ({
    id: `${days} days ago`,
    title: "Stand-up",
    targetType: "TODAY_REMINDER",
    targetId: "daily",
    occurredAt: new Date(Date.now() - days * 86_400_000).toISOString(),
  }));
  const markRead = vi.fn(() => ({ unreadCount: 0 }));
  const { bridge } = fakeBridge({
    inbox: { listNotificationsPage: () => ({ items: due, unreadCount: 3 }), markRead },
    workItems: { listTaskCompletionAttention: () => [] },
    realtime: { subscribe() {} },
  });
  await show(fakeShell().at("/work", <Notices />), { bridge, toasts: true });
  const close = await screen.findByRole("button", { name: "Close" });
  await act(async () => close.click());
  expect(markRead.mock.calls).toEqual([["design", due.map(({ id }) => id)]]);
});
