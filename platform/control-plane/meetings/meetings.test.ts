/*
 * Checks the search of the meeting list from the client down to SQL: meetings and utterances are
 * stored directly, then found through listMeetingsV2. Each query is paired with the titles it must
 * find, sorted and joined, so the order of the list doesn't matter.
 */
import { expect, test } from "vitest";
import { actAs } from "../executions/queue.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { createMeeting } from "./store.ts";

test("a meeting is found by several words that were said apart, in its title or in what was said", async () => {
  const { plane, scope, client } = await startTestWorkspace();
  // The epoch is 1 because the list leaves out meetings at epoch 0. Texts must be given in lower
  // case, as they are inserted without the conversion that the search relies on.
  const record = (title: string, ...texts: string[]) => {
    const { id } = createMeeting(plane, actAs(plane, { ...scope, locale: "en-US" }), {
      actorId: scope.actorId,
      captureKeyHash: "",
      title,
      isTitled: true,
      locale: "en-US",
      epoch: 1,
      captureState: "STOPPED",
      transcribedSamples: 0,
      utteranceCount: texts.length,
      noteCount: 0,
      resultVersion: 0,
    });
    for (const [index, text] of texts.entries())
      plane.sql.run`INSERT INTO meeting_utterances VALUES (${id}, ${index + 1}, ${text}, '{}')`;
  };
  record("Monday", "the offer from lindner for the new chairs", "hr agrees to 4,200 euros");
  record("Lindner", "three tables, no chance of more", "预算在下次会议");
  record("周会", "我们的ai 项目从q3 开始");
  const { tenantId, workspaceId, accessToken } = scope;
  const find = async (q: string) => {
    const { items } = await client.listMeetingsV2(tenantId, workspaceId, 1, 10, q, accessToken);
    return items
      .map(({ title }) => title)
      .toSorted()
      .join(" ");
  };
  // "HR lindner" must not find the meeting with "three tables", where "hr" stands inside a word.
  // "chairs tables" finds nothing, since no single meeting has both.
  for (const [q, titles] of [
    ["chairs Lindner", "Monday"],
    ["lindner 4,200 euros", "Monday"],
    ["Lindner tables", "Lindner"],
    ["lindner", "Lindner Monday"],
    ["HR lindner", "Monday"],
    ["会议 预算", "Lindner"],
    ["chairs tables", ""],
    ["ai 项目", "周会"],
    ["项目 q3", "周会"],
  ] as const)
    expect([q, await find(q)]).toEqual([q, titles]);
});
