/*
 * Tests the port with real scripts in a temporary folder, so detection, launching and the private
 * commands all start actual processes. portWith writes the chosen copies beside a manifest that
 * carries the digest of the genuine script, and the tests then vary which copies exist, what they
 * print and how they exit.
 */
import { once } from "node:events";
import { connect, createServer } from "node:net";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { sha256Bytes } from "../../files/digests.ts";
import { listen } from "../../testing/httpServer.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { writeTree } from "../testing/files.ts";
import { programScript } from "../testing/program.ts";
import { VerifiedDesktopHostCliPort } from "./verifiedCliPort.ts";

const callerTrust = {
  kind: "MACOS_TEAM_ID",
  teamIdentifier: "ABCDEFGH",
  parentApplicationIdentifier: "com.corvane.desktop",
};
const probe = { schemaVersion: 1, operation: "probe", platform: "macos" } as const;
/**
 * Its digest serves as the reference both for the manifest and for the override, so any script
 * with other text fails those checks.
 */
const genuine = programScript("");

/**
 * Only the given files are written, but the bundled and mirrored paths are always configured; a
 * copy left out is therefore a path with nothing behind it.
 */
async function portWith(files: { bundled?: string; mirrored?: string; approved?: string }) {
  const manifest = JSON.stringify({
    schema: "corvane.desktop-host.v1",
    version: "1.2.3",
    sha256: sha256Bytes(genuine),
    platform: "darwin",
    architecture: "arm64",
    nativeMachineIdentity: { protocolVersion: 1, backend: "MACOS_SECKEY", callerTrust },
  });
  const root = await writeTree(await temporaryFolder(), { ...files, manifest });
  // The spaces around the approved path check that detection trims it before use.
  const port = new VerifiedDesktopHostCliPort({
    platform: "darwin",
    bundledPath: path.join(root, "bundled"),
    bundledManifestPath: path.join(root, "manifest"),
    mirroredPath: path.join(root, "mirrored"),
    approvedPath: files.approved && ` ${path.join(root, "approved")} `,
    approvedSha256: sha256Bytes(genuine),
  });
  return { root, port };
}

// The first column is the file name of the chosen program, or the kind of result when none is
// ready. In the second row the altered mirror fails its digest and the bundled copy wins. In the
// fourth the bundled copy exists but its version "1.2" is not accepted, so the genuine override
// must stay unused.
test.each([
  ["mirrored", { mirrored: genuine, bundled: genuine }],
  ["bundled", { mirrored: programScript("# tampered"), bundled: genuine }],
  ["approved", { approved: genuine }],
  ["unverified", { bundled: programScript("", "1.2"), approved: genuine }],
  ["unverified", { approved: programScript("# tampered") }],
  ["missing", {}],
])("detection ends on: %s", async (expected, files) => {
  const detection = await (await portWith(files)).port.detect();
  expect(detection.kind === "ready" ? path.basename(detection.executable) : detection.kind).toBe(expected);
});

test("only the detected program is launched, and its output precedes its exit", async () => {
  // The script prints its first argument and a launch variable, then exits with 2, so one run
  // shows that arguments, environment and exit code all get through.
  const { root, port } = await portWith({
    bundled: programScript('printf %s "$1 $CORVANE_LAUNCHED_BY"; exit 2'),
  });
  const request = { executable: path.join(root, "bundled"), arguments: ["hello"], cwd: root };
  // The shell exists and could run; it is refused because its path is not the detected one.
  await expect(port.launch({ ...request, executable: "/bin/sh" })).rejects.toThrow(
    "WORKBENCH_CLI_UNVERIFIED",
  );
  const events = [];
  // This loop finishes only because the queue is closed after the exit event.
  for await (const event of (await port.launch(request)).events) events.push(event);
  expect(events).toEqual([
    { kind: "stdout", value: "hello desktop" },
    { kind: "exit", value: 2 },
  ]);
});

test("the machine-identity command gets the manifest's caller trust and no environment", async () => {
  // cat sends the request back, so the reply shows what the program received. With HOME unset,
  // echo adds just the line break that a valid reply needs; a value there would spoil the JSON.
  const { port } = await portWith({ bundled: programScript('/bin/cat; echo "$HOME"') });
  const forged = { ...probe, callerTrust: {} };
  expect(await port.executeNativeMachineIdentity(forged)).toEqual({ ...probe, callerTrust });
  // The payload alone is 96 * 1024 = 98,304 bytes, so the JSON around it takes the request over
  // the limit.
  const oversized = port.executeNativeMachineIdentity({ ...probe, payload: "x".repeat(98_304) });
  await expect(oversized).rejects.toThrow("RUNTIME_IDENTITY_NATIVE_KEY_REQUEST_INVALID");
});

// In order: a reply without a line break, output that passes the size limit, a well-formed reply
// followed by exit code 1, and an override that may not be used for this command at all.
test.each([
  ["RESPONSE_INVALID", { bundled: programScript("/bin/cat") }],
  ["RESPONSE_INVALID", { bundled: programScript("/bin/cat; while :; do echo flood; done") }],
  ["BRIDGE_FAILED", { bundled: programScript("/bin/cat; echo; exit 1") }],
  ["BRIDGE_UNVERIFIED", { approved: genuine }],
])("the machine-identity command fails with %s", async (code, files) => {
  const { port } = await portWith(files);
  await expect(port.executeNativeMachineIdentity(probe)).rejects.toThrow(
    `RUNTIME_IDENTITY_NATIVE_KEY_${code}`,
  );
});

test("a hand-off peer is accepted only with the claimed process id", async () => {
  const reply = { schemaVersion: 1, peerPid: 7, platform: "macos", sameExecutable: true, sameUser: true };
  const { port } = await portWith({ bundled: programScript(`echo '${JSON.stringify(reply)}'`) });
  // The script never reads the connection; it only has to be a real open socket that a child can
  // take as standard input.
  const connection = connect(Number(new URL(await listen(createServer())).port), "127.0.0.1");
  onTestFinished(() => void connection.destroy());
  await once(connection, "connect");
  const verify = (claimedPid: number) =>
    port.verifyRuntimeHandoffPeer({ connection, claimedPid, platform: "darwin" });
  // The script reports process 7 each time, so the same reply is right for the first claim and
  // wrong for the second.
  await verify(7);
  await expect(verify(8)).rejects.toThrow("DESKTOP_RUNTIME_HANDOFF_PEER_RESPONSE_INVALID");
});
