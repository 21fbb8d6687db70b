/*
 * Runs the login store and the fingerprint store against real files in a temporary folder and
 * checks both what they return and what is left on the disk. `openStore` lays out the files of an
 * earlier run, and its `reopen` makes a second store over the same folder that shares no memory
 * with the first, so what that one loads comes from the disk. Crashes are tried with a child
 * process that saves logins until it is killed.
 */
import { spawn } from "node:child_process";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { createInterface } from "node:readline";
import { expect, test } from "vitest";
import { expectMode } from "../testing/fileMode.ts";
import { testSignedInState, testWorkspace } from "../../shared/testing/authState.ts";
import { testLoginSession as login } from "../../shared/testing/loginSession.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { DesktopFingerprintStore } from "./fingerprint.ts";
import { createDesktopAuthSessionStore } from "./sessionStore.ts";

async function openStore(files: Readonly<Record<string, string>> = {}) {
  const userData = await temporaryFolder();
  const folder = path.join(userData, "identity");
  const file = (name: string) => path.join(folder, name);
  // Without files the folder isn't made, so the first save has to create it.
  if (Object.keys(files).length > 0) await mkdir(folder);
  for (const [name, content] of Object.entries(files)) await writeFile(file(name), content);
  const reopen = () => createDesktopAuthSessionStore(userData);
  return { userData, folder, file, reopen, store: reopen() };
}

test("a login and its state outlast the run in files that only the user can read", async () => {
  const { file, store, reopen } = await openStore();
  expect([await store.load(), await store.loadState()]).toEqual([null, null]);
  const several = "第一行\n\t第二行";
  const workspaces = [testWorkspace("w1", { description: several, agentContext: several })];
  const state = { ...testSignedInState(["w1"]), workspaces };
  await store.save(login());
  await store.saveState({ ...state, partnerBackgroundVariant: 3, canCreateFirstWorkspace: true });
  const next = reopen();
  expect([await next.load(), await next.loadState()]).toEqual([login(), state]);
  expectMode(file("session.local.json"), 0o600);
});

test("a start that found no state doesn't remove the one read meanwhile, only an older run's", async () => {
  const { store, reopen } = await openStore();
  const state = testSignedInState(["w1"]);
  await store.save(login());
  // Both go through the store's queue in this order. `clearState` finds that this run has written
  // a state and leaves it; the reopened store has written none, so there the same call removes the
  // file.
  await Promise.all([store.saveState(state), store.clearState()]);
  const next = reopen();
  expect(await next.loadState()).toMatchObject({ actorId: state.actorId });
  await next.clearState();
  expect(await next.loadState()).toBeNull();
});

test("a login of an older version moves, unless a sign-out or another login comes first", async () => {
  const old = { "session.development.json": JSON.stringify(login()) };
  const { store, file } = await openStore(old);
  expect(await store.load()).toEqual(login());
  expect(JSON.parse(await readFile(file("session.local.json"), "utf8"))).toEqual(login());

  for (const overtake of ["clear", "save"] as const) {
    const { store: overtaken, reopen } = await openStore(old);
    // Not awaited: the clear or save below raises the store's generation while this read is under
    // way. The read then drops the old login instead of saving it, and the pending `load` starts
    // over and returns what the overtaking call left.
    const loading = overtaken.load();
    const newer = login({ sessionId: "s2" });
    await (overtake === "clear" ? overtaken.clear() : overtaken.save(newer));
    const expected = overtake === "clear" ? null : newer;
    expect([await loading, await overtaken.load(), await reopen().load()]).toEqual(Array(3).fill(expected));
  }
});

// `JSON.stringify` leaves out a field that is `undefined`, so the second content really lacks its
// token.
test.each([
  ["an unknown field", { ...login(), scope: "all" }],
  ["a missing field", { ...login(), accessToken: undefined }],
  ["a number for a text", { ...login(), sessionId: 7 }],
  ["half a version", login({ version: 1.5 })],
  ["a list", [login()]],
])("a file with %s holds no login", async (_, content) => {
  const { store } = await openStore({ "session.local.json": JSON.stringify(content) });
  await expect(store.load()).rejects.toThrow("DESKTOP_AUTH_SESSION_INVALID");
});

test("after a failed save the login before it is not taken for the current one", async () => {
  const { store, folder, reopen } = await openStore();
  await store.save(login());
  const aside = `${folder}-aside`;
  await rename(folder, aside);
  await writeFile(folder, "in the way");
  await expect(store.save(login({ version: 2 }))).rejects.toThrow();
  // The first load gets the failed save's own rejection and forgets it. The second therefore runs
  // the kept write again, which fails as well. Neither falls back on the first login, which is
  // still in the folder put aside.
  for (let times = 0; times < 2; times += 1) await expect(store.load()).rejects.toThrow();
  await rm(folder);
  await rename(aside, folder);
  // Now it can be made up for.
  expect([await store.load(), await reopen().load()]).toEqual(Array(2).fill(login({ version: 2 })));
});

test("signing out leaves nothing of the login, whatever is still being saved", async () => {
  const { store, folder } = await openStore({
    "session.bin": "",
    "session.development.json": JSON.stringify(login()),
    "session.local.json.1.tmp": "half a tok",
    fingerprint: "kept",
  });
  await store.save(login());
  const save = () => store.saveState(testSignedInState(["w1"]));
  // The first state is written and then removed by the clear. The second comes after it in the
  // queue, when the store counts as signed out, and is not written at all.
  await Promise.all([save(), store.clear(), save()]);
  expect(await readdir(folder)).toEqual(["fingerprint"]);
  expect(await store.load()).toBeNull();
});

/** Kills a process that saves logins without pause, so many milliseconds after its first one. */
async function killWriter(milliseconds: number): Promise<void> {
  const { userData, folder, reopen } = await openStore();
  const writer = path.join(import.meta.dirname, "testing/loginWriter.ts");
  const child = spawn(process.execPath, [writer, userData], { stdio: ["ignore", "pipe", "inherit"] });
  let confirmed: number | undefined;
  for await (const line of createInterface(child.stdout)) {
    // The clock starts with the first printed line, so the time that the process needs to start
    // doesn't count.
    if (confirmed === undefined) setTimeout(() => child.kill("SIGKILL"), milliseconds);
    confirmed = Number(line);
  }
  // A login is printed only after its save, and the kill can fall between the two: after a last
  // line of 7 the file holds 7 or already 8.
  expect([confirmed, confirmed! + 1]).toContain((await reopen().load())?.version);
  await reopen().clear();
  expect(await readdir(folder)).toEqual([]);
}

test("a process that is killed while it writes leaves the last login or the one that it was writing", async () => {
  await Promise.all([1, 5, 12, 20, 33].map(killWriter));
});

test("a desktop keeps its fingerprint; one that is none is replaced", async () => {
  // Only its capital letters set this one apart from the pattern below, so it may not come back as
  // it stands.
  const { file } = await openStore({ damaged: "desktop-2B7C0D5E-0000-4000-8000-000000000000" });
  const drawn = /^desktop-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
  const first = new DesktopFingerprintStore(file("fingerprint"));
  const [one, other] = await Promise.all([first.load(), first.load()]);
  expect([one, other]).toEqual([expect.stringMatching(drawn), one]);
  await writeFile(file("fingerprint"), `${one}\n`);
  expect(await new DesktopFingerprintStore(file("fingerprint")).load()).toBe(one);
  expect(await new DesktopFingerprintStore(file("damaged")).load()).toMatch(drawn);
});
