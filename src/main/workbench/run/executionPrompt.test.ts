/*
 * Sends four messages through a whole workbench and looks in each prompt for the note on an
 * outdated attachment. The fake port answers once for each reader key, so the third prompt can
 * hold the note again only if the compaction in the second turn has changed that key.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { conversation } from "../../../shared/testing/conversations.ts";
import type { WorkbenchAttachmentPort } from "../filePorts.ts";
import { compaction } from "../testing/compaction.ts";
import { createWorkbench, owner } from "../testing/workbench.ts";

test("an agent learns once that a file was saved anew, and again after a summary", async () => {
  const file = {
    id: randomUUID(),
    name: "prices.csv",
    mediaType: "text/csv",
    size: 1,
    path: "in/prices.csv",
  };
  // The file hangs on an old message, so the copy has to be found in the history; the messages
  // sent below attach nothing.
  const session = conversation({
    ownerScope: owner,
    directoryBookmark: "grant",
    state: "completed",
    history: [{ sequence: 1, at: 1, kind: "user-message", text: "What does it cost?", attachments: [file] }],
  });
  const w = createWorkbench(new Map([[session.id, session]]));
  const told = new Set<string>();
  w.workbench.setAttachmentPort({
    resolve: async () => [],
    outdated: async (_directory, copies, reader) => {
      if (told.has(reader)) return [];
      told.add(reader);
      return copies.map(({ name }) => ({ name, isInFolder: false }));
    },
  } as Partial<WorkbenchAttachmentPort> as WorkbenchAttachmentPort);
  // The prompt is fixed before the compaction is emitted, so a summary shows its effect one call
  // later: the second call is still false and the third is true.
  const learns = async (isSummarised = false) => {
    await w.send("Go on");
    const turn = await w.prompts.next();
    if (isSummarised) turn.agent.emit({ kind: "context-compacted", compaction });
    turn.end();
    await w.until("completed");
    return turn.text.includes("- prices.csv");
  };
  expect([await learns(), await learns(true), await learns(), await learns()]).toEqual([
    true,
    false,
    true,
    false,
  ]);
});
