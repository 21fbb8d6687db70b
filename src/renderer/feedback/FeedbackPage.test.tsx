/*
 * Walks one user through the feedback page with the badge reporter beside it, against a fake
 * bridge that keeps its state in local variables. The steps build on each other: a failed and a
 * repeated submission, reading the reply, then a comment that is left, sent in vain and sent
 * again.
 */
import type { ProductFeedbackInput, ProductFeedbackItem } from "@corvane/client-sdk/feedback/feedback.ts";
import { expect, test } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { press, screen, show, type, user, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { FeedbackPage } from "./FeedbackPage.tsx";
import { UnreadReplies } from "./UnreadReplies.ts";

const INFO = {
  apiUrl: "",
  appUrl: "",
  version: "1.2.0",
  os: "macos",
  systemVersion: "15",
  systemLocale: "en-US",
  urlScheme: "corvane-dev",
} as const;
/**
 * Starts with an unread reply, so the badge has a 1 to lose.
 */
const ITEM: ProductFeedbackItem = {
  id: "f1",
  category: "BUG",
  title: "Export stalls",
  message: "At 80%",
  status: "RESOLVED",
  reply: "Fixed in 1.3",
  replyRead: false,
  submittedAt: "2026-05-04T08:00:00Z",
  attachments: [],
  comments: [],
};

test("a failed submission keeps text and files for the next try; reading the reply clears the badge", async () => {
  const sent: ProductFeedbackInput[] = [];
  const comments: string[] = [];
  // Settles the comment being sent, which lets the test look at the page while the request is
  // still open.
  let answer: { resolve: () => void; reject: (failure: Error) => void } | undefined;
  let item = ITEM;
  const { bridge } = fakeBridge({
    feedback: {
      history: async (_id, page, pageSize) => ({
        page,
        pageSize,
        total: 1,
        hasUnreadReply: !item.replyRead,
        items: [item],
      }),
      // Replaces the item, so the next history call reports no unread reply.
      markReplyRead: async () => void (item = { ...item, replyRead: true }),
      async submit(_id, input) {
        // push returns the new length, so the first submission fails and the second succeeds.
        if (sent.push(input) === 1) throw new Error("DESKTOP_FEEDBACK_ATTACHMENT_UPLOAD_FAILED");
        return ITEM;
      },
      async comment(_id, _feedbackId, text) {
        // Recorded before the wait, so failed attempts count as well.
        comments.push(text);
        await new Promise<void>((resolve, reject) => (answer = { resolve, reject }));
        return item;
      },
    },
  });
  const { at, shell } = fakeShell(INFO);
  await show(
    at(
      "/feedback",
      <>
        <FeedbackPage />
        <UnreadReplies />
      </>,
    ),
    { bridge },
  );
  await waitFor(() => expect(shell.setBadge).toHaveBeenLastCalledWith("feedback", 1));

  await type("Title", "Export stalls");
  await type("Details", "At 80%");
  await press("Attach files");
  // One file of each kind in a single choice: run.exe is refused by name, and run.log must still
  // be attached.
  await user.upload(document.querySelector("input[type=file]") as HTMLInputElement, [
    new File(["log"], "run.log"),
    new File(["x"], "run.exe"),
  ]);
  await screen.findByText("Couldn't attach run.exe");
  await press("Submit feedback");
  await screen.findByText(/couldn't be uploaded/);
  await press("Submit feedback");

  await screen.findByText("Fixed in 1.3");
  // The second submission, made without typing or attaching again. The attachments must match in
  // number too, so run.exe can't be among them.
  expect(sent[1]).toMatchObject({
    message: "At 80%",
    currentPath: expect.stringMatching(/^\/[^/]+\/inbox$/),
    systemVersion: "macos 15",
    attachments: [{ fileName: "run.log" }],
  });
  await waitFor(() => expect(shell.setBadge).toHaveBeenLastCalledWith("feedback", 0));

  // A comment with its files outlasts a look at something else.
  await user.type(screen.getByLabelText("Add a comment"), "Thanks");
  await press("Attach files");
  await user.upload(
    document.querySelector("input[type=file]") as HTMLInputElement,
    new File(["x"], "new.log"),
  );
  await press("New feedback");
  expect(screen.queryByLabelText("Add a comment")).toBeNull();
  expect(screen.queryByText("new.log")).toBeNull();
  await user.click(screen.getByText("Export stalls"));
  // Looked up anew each time, because leaving the item removes the field from the page.
  const field = () => screen.getByLabelText<HTMLTextAreaElement>("Add a comment");
  expect(field().value).toBe("Thanks");
  await screen.findByText("new.log");

  // Nor is it offered again while it is being sent, and it stays if that fails.
  for (const outcome of ["fails", "succeeds"]) {
    await press("Send");
    // Without this wait, answer could still be undefined, and the optional calls below would
    // settle nothing.
    await waitFor(() => expect(answer).toBeDefined());
    await press("New feedback");
    await user.click(screen.getByText("Export stalls"));
    expect(field().readOnly).toBe(true);
    // This press must not send a second time. The count of comments at the end would show it.
    await press("Send");
    if (outcome === "fails") answer?.reject(new Error("DESKTOP_FEEDBACK_ATTACHMENT_UPLOAD_FAILED"));
    else answer?.resolve();
    // Cleared so that the next round waits for its own request instead of finding the settled one.
    answer = undefined;
    await waitFor(() => expect(field().readOnly).toBe(false));
    expect(field().value).toBe(outcome === "fails" ? "Thanks" : "");
    expect(screen.queryByText("new.log") !== null).toBe(outcome === "fails");
  }
  // One entry per round, though Send was pressed twice in each.
  expect(comments).toEqual(["Thanks", "Thanks"]);
});
