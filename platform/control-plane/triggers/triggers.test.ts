/*
 * Exercises schedules and webhooks against a real control plane in a temporary directory, with a
 * clock that the tests set themselves. What has fired is read back from the recorder's table, and
 * the database outlives a restart, so the tests can tell a lost occasion from a repeated one.
 * Webhook calls go over HTTP with signatures computed here, while schedules are moved on by
 * calling the firing function directly.
 */
import { spawn } from "node:child_process";
import { createHmac } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, onTestFinished, test } from "vitest";
import { createAccount } from "../login/accounts.ts";
import { openLoginSession } from "../login/sessions.ts";
import { fireDueSchedules } from "./schedules.ts";
import { triggers, type Schedule, type Trigger } from "./services.ts";
import { startRecorder, TYPE } from "./testing/recorder.ts";

const MONDAY = "2026-05-04T08:00:00.000Z";

/** A workspace whose control plane can be restarted at another time. */
async function setUp() {
  const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-triggers-"));
  // Both this and the running plane are replaced during a test. The helpers below therefore are
  // functions that read them anew: a service taken before a restart would belong to a closed
  // plane.
  let time = Date.parse(MONDAY);
  let running = await startRecorder(dataRoot, () => time);
  onTestFinished(async () => {
    await running.plane.close();
    rmSync(dataRoot, { recursive: true, force: true });
  });
  const { accessToken } = openLoginSession(running.plane, createAccount(running.plane, "ann@example.com").id);
  const client = createControlPlaneClient({ baseUrl: running.plane.baseUrl(), surface: "test" });
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
  return {
    dataRoot,
    trigger: (id: string): Trigger => ({ tenantId, workspaceId, type: TYPE, id }),
    service: () => running.plane.service(triggers),
    recorded: () => running.recorded(),
    baseUrl: () => running.plane.baseUrl(),
    wait: (milliseconds: number) => void (time += milliseconds),
    moveTo: (moment: string) => {
      time = Date.parse(moment);
      // A pass reports whether more may be due, so this repeats until nothing is left at the new
      // time.
      while (fireDueSchedules(running.plane));
    },
    // The order matters: the old plane is closed before the clock moves, so it can't fire for the
    // time that is meant to be missed. What happens meanwhile has the data directory to itself.
    restartAt: async (moment: string, meanwhile?: () => Promise<void>) => {
      await running.plane.close();
      time = Date.parse(moment);
      await meanwhile?.();
      running = await startRecorder(dataRoot, () => time);
      fireDueSchedules(running.plane);
    },
  };
}

/**
 * Shanghai is eight hours ahead of UTC, so 09:00 there is 01:00 UTC. On Monday at 08:00 UTC that
 * has passed, and the first due time is Tuesday's.
 */
const nightly: Schedule = { expression: "0 0 9 * * *", timeZone: "Asia/Shanghai", misfirePolicy: "SKIP" };

test("a schedule is due by its own clock, once each time", async () => {
  const { service, trigger, moveTo, recorded } = await setUp();
  expect(service().setSchedule(trigger("a"), nightly)).toBe("2026-05-05T01:00:00.000Z");
  moveTo("2026-05-05T00:59:59.999Z");
  expect(recorded()).toEqual([]);
  // Fires half a second late, yet the due time is recorded and not the current one. The second
  // move shows that it isn't fired again.
  moveTo("2026-05-05T01:00:00.500Z");
  moveTo("2026-05-05T01:00:01.000Z");
  expect(recorded()).toEqual(["2026-05-05T01:00:00.000Z"]);

  const once = { ...nightly, expression: "2026-05-05T18:00:00" };
  expect(service().setSchedule(trigger("b"), once)).toBe("2026-05-05T10:00:00.000Z");
  service().remove(trigger("a"));
  moveTo("2026-05-05T10:00:00.000Z");
  expect(recorded().slice(1)).toEqual(["2026-05-05T10:00:00.000Z"]);
  expect(service().nextDueAt(trigger("b"))).toBeUndefined();

  // Neither words nor 30 February make a usable expression. The last case is well formed, but the
  // clock now stands at its one time, so it will never be due again.
  for (const wrong of [
    { expression: "every day" },
    { expression: "0 0 30 2 *" },
    { timeZone: "Mars/Base" },
    once,
  ])
    expect(() => service().setSchedule(trigger("c"), { ...nightly, ...wrong })).toThrow(
      "TRIGGER_SCHEDULE_INVALID",
    );
});

// From Monday 08:00 to Thursday 12:00 UTC three times pass: the 5th, 6th and 7th at 01:00.
// "FIRE_ONCE" makes up for the last, and "CATCH_UP" with a limit of two leaves out the 5th.
test.each([
  ["SKIP", []],
  ["FIRE_ONCE", ["07"]],
  ["CATCH_UP", ["06", "07"]],
] as const)("after days without the control plane, %s makes up for %j", async (misfirePolicy, days) => {
  const { service, trigger, restartAt, recorded } = await setUp();
  service().setSchedule(trigger("a"), { ...nightly, misfirePolicy, maxCatchUp: 2 });
  await restartAt("2026-05-07T12:00:00Z");
  expect(recorded()).toEqual(days.map((day) => `2026-05-${day}T01:00:00.000Z`));
  expect(service().nextDueAt(trigger("a"))).toBe("2026-05-08T01:00:00.000Z");
});

test("a kill while a trigger fires neither loses nor repeats the due time", async () => {
  const { dataRoot, service, trigger, restartAt, recorded } = await setUp();
  service().setSchedule(trigger("a"), { ...nightly, misfirePolicy: "FIRE_ONCE" });
  const due = "2026-05-05T01:00:00.000Z";
  // The second process opens the same data at exactly the due time and dies after the owner's
  // insert. Had the tick been committed without the work, the restart five minutes later would
  // record nothing. Had the work been committed without the tick, it would record the time twice.
  await restartAt("2026-05-05T01:05:00Z", async () => {
    const program = path.join(import.meta.dirname, "testing/recorder.ts");
    const killed = spawn(process.execPath, [program, dataRoot, String(Date.parse(due))], { stdio: "ignore" });
    // A process that is ended by a signal has no exit code, hence null. This also proves that the
    // trigger did fire there, since nothing else sends the signal.
    expect(await once(killed, "exit")).toEqual([null, "SIGKILL"]);
  });
  expect(recorded()).toEqual([due]);
});

test("a signed webhook fires once for each delivery, and again when it is replayed", async () => {
  const { service, trigger, baseUrl, recorded, wait } = await setUp();
  const { token, signingSecret = "" } = service().issueWebhook(trigger("a"), { signed: true });
  // Signs whatever it sends, so that a case can spoil one part and leave the rest valid.
  const call = async (
    body: string,
    key: string,
    { secret = signingSecret, at = MONDAY, bearer = token, id = "/a" } = {},
  ) => {
    const timestamp = String(Date.parse(at) / 1000);
    const signature = createHmac("sha256", secret).update(`${key}.${timestamp}.${body}`).digest("hex");
    const headers = {
      Authorization: `Bearer ${bearer}`,
      "X-Corvane-Delivery": key,
      "X-Corvane-Timestamp": timestamp,
      "X-Corvane-Signature": `sha256=${signature}`,
    };
    const response = await fetch(`${baseUrl()}/v1/recorder-webhooks${id}`, { method: "POST", headers, body });
    return {
      status: response.status,
      ...((await response.json()) as { deliveryId?: string; code?: string }),
    };
  };
  // Each case has one fault: another secret, a timestamp ten minutes old where five are allowed,
  // an unknown token, and a path that names a trigger the token wasn't issued for.
  for (const wrong of [
    { secret: "guess" },
    { at: "2026-05-04T07:50:00Z" },
    { bearer: "guess" },
    { id: "/b" },
  ])
    expect(await call("hello", "1", wrong)).toMatchObject({ status: 401 });

  // Without an id in the path the token alone finds the trigger. The repetition on the next line
  // uses the longer path and still gets the same delivery id.
  const accepted = await call("hello", "1", { id: "" });
  expect(accepted.status).toBe(202);
  expect(await call("hello", "1")).toEqual(accepted);
  expect(await call("no", "2")).toMatchObject({ status: 409, code: "RECORDER_BUSY" });
  // The refused "no" is kept as a delivery with its failure code, though the recorder's own row
  // for it is gone.
  expect(recorded()).toEqual(["hello"]);

  const { items } = service().listDeliveries(trigger("a"), {});
  expect(items).toMatchObject([{ body: "no", failureCode: "RECORDER_BUSY" }, { id: accepted.deliveryId }]);
  service().replayDelivery(trigger("a"), accepted.deliveryId ?? "");
  expect(() => service().replayDelivery(trigger("b"), accepted.deliveryId ?? "")).toThrow(
    "WEBHOOK_DELIVERY_NOT_FOUND",
  );
  expect(recorded()).toEqual(["hello", "hello"]);
  expect(service().listDeliveries(trigger("a"), {}, { text: "hell", since: "" }).items).toMatchObject([
    { replayCount: 1 },
  ]);

  // Only the same text is a repetition, unless the first was refused.
  expect(await call("cancelled", "1")).toMatchObject({ status: 409, code: "IDEMPOTENCY_KEY_CONFLICT" });
  // Key "2" was refused with "no", so "yes" may take its place and fires. The second "yes" repeats
  // an accepted call and adds nothing.
  expect(await call("yes", "2")).toMatchObject({ status: 202 });
  expect(await call("yes", "2")).toMatchObject({ status: 202 });
  // These 300 characters make two keys that differ in the last one alone, so keys have to be
  // compared in full. The sample key is sent twice and fires both times, which makes four of
  // "more".
  const long = "order-".repeat(50);
  for (const key of ["8", "9", "<unique-delivery-key>", "<unique-delivery-key>"]) {
    const isSample = key.startsWith("<");
    expect(await call("more", isSample ? key : long + key)).toMatchObject({ status: 202 });
  }
  expect(recorded().slice(2)).toEqual(["yes", "more", "more", "more", "more"]);

  // One minute is within the allowed clock difference, so the 401 comes from the replaced
  // credential and not from the old timestamp.
  wait(60_000);
  service().issueWebhook(trigger("a"), { signed: true });
  expect(await call("late", "3")).toMatchObject({ status: 401 });
});

test("schedules that are due together all fire", async () => {
  const { service, trigger, moveTo, recorded } = await setUp();
  for (let index = 0; index < 250; index += 1) service().setSchedule(trigger(String(index)), nightly);
  moveTo("2026-05-05T01:00:00Z");
  expect(recorded()).toHaveLength(250);
});
