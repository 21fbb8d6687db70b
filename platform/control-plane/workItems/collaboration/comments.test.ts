/*
 * Checks that notifications do not keep the words of a comment after it is corrected or deleted.
 * Both tests write through the ordinary operations and then read the notifications table directly,
 * the first for comments by a member, the second for an answer that an agent's run has delivered.
 */
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { extractCommentMentions } from "@corvane/client-sdk/workItems/comments.ts";
import { expect, test } from "vitest";
import { testAgent } from "../../agents/testing/workers.ts";
import { actAs } from "../../executions/queue.ts";
import { startTestRunner } from "../../executions/testing/runner.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { workItemRecords } from "../services.ts";
import { requireItem } from "../store.ts";
import { deleteItem } from "../writes.ts";
import { changeComment, createComment } from "./comments.ts";

test("notifications follow a comment that is corrected or deleted", async () => {
  const { plane, scope, addMember } = await startTestWorkspace();
  const ann = actAs(plane, { ...scope, locale: "en-US" });
  const ben = addMember("MEMBER");
  const assignees = [{ type: "MEMBER", id: ben.actorId }] as const;
  const item = plane.service(workItemRecords).create(ann, { title: "Call Kramer", assignees });
  // Derives the mentions from the same blocks, because createComment and changeComment reject a
  // body whose claimed mentions differ in number from those in the text.
  const bodyOf = (text: string) => {
    const blocks = [{ kind: "PARAGRAPH" as const, text }];
    return { blocks, mentions: extractCommentMentions(blocks), attachmentIds: [] };
  };
  const say = (text: string) => createComment(plane, ann, item.id, undefined, bodyOf(text)).comment.id;
  const name = mentionToken({ type: "MEMBER", id: ben.actorId, name: "Ben" });
  // Ben is mentioned in the first comment and, as assignee, merely informed of the other two, so
  // both kinds of notification are covered.
  const [asked, told, wrong] = [`${name} at two`, "They are open", "Dial 1"].map((text) => say(text));
  changeComment(plane, ann, asked ?? "", "0", bodyOf(`${name} at three`));
  changeComment(plane, ann, told ?? "", "0", bodyOf("They are closed"));
  // Without a body this is a deletion. The "0" is the version that a comment has before its first
  // change.
  changeComment(plane, ann, wrong ?? "", "0");
  const notices = plane.sql.all`SELECT body, wordings FROM notifications
    WHERE actor_id = ${ben.actorId} AND context ->> 'commentId' IS NOT NULL ORDER BY rowid`;
  // Still three rows in their first order: a correction rewrites a notice in place, and a deletion
  // empties it instead of removing it.
  expect(notices.map(({ body }) => body)).toEqual(["@Ben at three", "They are closed", ""]);
  // In all languages.
  expect(JSON.stringify(notices)).not.toMatch(/two|open|Dial/);
  // The stored translations must have been rewritten along with the body; the Japanese one carries
  // the new time.
  expect(notices[0]?.["wordings"]).toMatch(/"ja-JP":\{[^}]*at three/);
});

test("no notification keeps what an agent has answered once its comment or the task is deleted", async () => {
  const { plane, client, scope, run, report } = await startTestRunner();
  const { tenantId, workspaceId, accessToken } = scope;
  const ann = actAs(plane, { ...scope, locale: "en-US" });
  const { id } = await client.createAgentV1(tenantId, workspaceId, testAgent("Scout"), accessToken);
  const records = plane.service(workItemRecords);
  const item = records.create(ann, { title: "Salaries", assignees: [{ type: "AGENT", id }] });
  records.start(ann, item);
  // The run's response becomes a comment on the item, and its notice quotes it. The notice's
  // context supplies the comment's id for the deletion below.
  await report(await run(), 1, { outcome: { type: "SUCCEEDED", response: "Kim earns 5000" } });
  const notices = () => plane.sql.all`SELECT body, context ->> 'commentId' AS comment FROM notifications`;
  const [notice] = notices();
  expect(notice).toMatchObject({ body: "Kim earns 5000" });
  changeComment(plane, ann, String(notice?.["comment"]), "0");
  // Deleting the comment blanks the notice, whereas deleting the whole item, next, removes the
  // row.
  expect(notices()).toMatchObject([{ body: "" }]);
  deleteItem(plane, ann, requireItem(plane, ann, item.id));
  expect(notices()).toEqual([]);
});
