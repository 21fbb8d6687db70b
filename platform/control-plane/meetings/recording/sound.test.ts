/*
 * Checks that deleting an account or a workspace also deletes the sound files of its meetings. Two
 * people record in one workspace, then either the second one's account or the whole workspace
 * goes, and a listing of the folder shows what is left.
 */
import { readdir } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { actAs } from "../../executions/queue.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { createMeeting, meetingSounds } from "../store.ts";

test.each(["account", "workspace"])(
  "the sound of meetings goes with their deleted %s, and that of others stays",
  async (deleted) => {
    const { plane, client, scope: owner, addMember } = await startTestWorkspace();
    const { workspaceId } = owner;
    const record = async (actorId: string) => {
      const caller = actAs(plane, { actorId, workspaceId, locale: "en-US" });
      const { id } = createMeeting(plane, caller, {
        actorId,
        captureKeyHash: "",
        title: "Budget",
        isTitled: true,
        locale: "en-US",
        epoch: 1,
        captureState: "RECORDING",
        transcribedSamples: 0,
        utteranceCount: 0,
        noteCount: 0,
        resultVersion: 0,
      });
      // Awaited, so the file is on disk before the folder is listed. The four bytes make two
      // samples, and chunk 0 follows the -1 of an empty sound.
      await plane
        .service(meetingSounds)
        .of(id)
        .append([{ seq: 0, content: Buffer.from("said") }]);
      return `${id}.pcm`;
    };
    const member = addMember("MEMBER");
    const [mine, theirs] = [await record(owner.actorId), await record(member.actorId)];
    const sounds = () => readdir(path.join(plane.dataRoot, "meetings"));
    expect((await sounds()).toSorted()).toEqual([mine, theirs].toSorted());

    if (deleted === "account") await client.deleteAccountV1('"1"', member.actorId, member.accessToken);
    else await client.deleteWorkspaceV1('"1"', workspaceId, owner.accessToken);
    // Polled, so the test passes even if the files go only after the request has been answered.
    await expect.poll(sounds).toEqual(deleted === "account" ? [mine] : []);
    // Whoever was still reading it finds none, and makes none.
    plane.service(meetingSounds).of(path.parse(theirs).name);
    // Looking up a sound reads its file if there is one, and only append creates it.
    expect(await sounds()).not.toContain(theirs);
  },
);
