/*
 * Unpacks stored data into a temporary folder, starts a control plane and a signed-in application
 * on it, and looks for everything a user had left unfinished. The data comes in two parts that
 * belong together, the plane's and the desktop's, and data.json names the account, workspace,
 * conversation and room to open. The recording has to be moved into place before the application
 * starts.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempDisposableSync, readFileSync, renameSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { meetingBase } from "@corvane/client-sdk/meetings/commands.ts";
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import { expect, test } from "vitest";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { captureName } from "../src/main/meetings/captureSlot.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";

/**
 * Of commit f96e57dc, which was killed while an agent answered and its user wrote on. The last seconds of a recording
 * were waiting for a connection.
 */
const STORED = path.join(import.meta.dirname, "fixtures/earlierData.tgz");

test("the data of an earlier version opens, with the half-written answer and all that wasn't sent", async () => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-earlier-"));
  execFileSync("tar", ["-xzf", STORED, "-C", folder.path]);
  const inFolder = (name: string) => path.join(folder.path, name);
  const { actorId, workspace, conversation, room } = JSON.parse(readFileSync(inFolder("data.json"), "utf8"));
  // Disposal runs in reverse order: first the application, then the control plane adopted here,
  // and last the folder that both work in.
  await using resources = new AsyncDisposableStack();
  const plane = resources.adopt(await startControlPlane({ dataRoot: inFolder("plane") }), (each) =>
    each.close(),
  );
  // Its folder is named by the control plane's address, which is another one here.
  const access = { base: meetingBase(workspace.tenantId, workspace.id), actorId };
  // The folder name is computed from this plane's address and the account, so it can't be known
  // before the plane has started.
  mkdirSync(inFolder("desktop/meeting-capture"));
  renameSync(
    inFolder("recording"),
    inFolder(`desktop/meeting-capture/${captureName(plane.baseUrl(), access)}`),
  );
  await using app = await startSignedInApplication({
    sameAccountAs: { plane, workspace, actorId },
    userData: inFolder("desktop"),
  });
  const { page } = app;

  await app.open(`/work/${conversation}`);
  await page.getByRole("log").getByText("这是写了一半的答案，").waitFor();
  // An answer that was cut off is kept and offered for a retry.
  await page.getByRole("button", { name: "重试" }).waitFor();
  await page.getByRole("region", { name: "待发送的消息" }).getByText("排队的消息").waitFor();
  expect(await page.getByRole("textbox", { name: "消息" }).innerText()).toBe("还没发送的草稿");

  for (const [route, text] of [
    ["/autopilots", "汇总昨天的工作项"],
    ["/orchestrations", "供应商合同审核"],
  ] as const) {
    await app.open(route);
    await page.getByText(text).first().waitFor();
  }

  await app.open(room);
  await page.getByRole("textbox", { name: /^发到/ }).getByText("群聊里的草稿").waitFor();

  const listed = { action: "list", page: 1, pageSize: 10 };
  const meetings = async () =>
    (await app.invoke<{ items: Meeting[] }>("meetings.request", workspace.id, listed)).items;
  // Polled, because the count is complete once the desktop has sent the part of the recording that
  // was still waiting.
  await expect.poll(meetings).toMatchObject([{ captureState: "STOPPED", lastCommittedSeq: 16 }]);
});
