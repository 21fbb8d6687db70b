/*
 * Sends one answer with an attachment through a ChangeFeed and checks what a subscriber receives.
 * The attachment has a sourcePath, which must be gone by then.
 */
import { expect, test } from "vitest";
import { isWorkbenchHistoryDeltaNotification } from "../../../shared/workbench/notifications.ts";
import { ChangeFeed } from "./changeFeed.ts";
import type { SessionHead } from "./liveSession.ts";

test("the delta of an answer with a delivered file passes the bridge's check", () => {
  const feed = new ChangeFeed();
  const deltas: unknown[] = [];
  feed.subscribeHistoryDeltas((delta) => void deltas.push(delta));
  const file = { id: "f", name: "a.txt", mediaType: "text/plain", size: 1 };
  feed.publishHistoryDelta({ id: "s", workspaceId: "w" } as SessionHead, 1, {
    sequence: 1,
    at: 0,
    kind: "agent-message",
    text: "Done.",
    attachments: [{ ...file, sourcePath: "out/a.txt" }],
  });
  // A delta that fails the check is filtered out, and the empty list then cannot match. The filter
  // matters, because toMatchObject alone would tolerate a leftover sourcePath.
  expect(deltas.filter(isWorkbenchHistoryDeltaNotification)).toMatchObject([
    { entry: { text: "Done.", attachments: [file] } },
  ]);
});
