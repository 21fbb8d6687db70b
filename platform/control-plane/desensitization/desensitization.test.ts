/*
 * Tests the desensitization API through its client against a workspace started for each test. They
 * cover who may switch redaction on and for whom, how rules are versioned, sealed and leased, how
 * imports run as jobs, how the engine's release is served, and how samples reach the engine.
 * Versions link the steps within a test: a change names the version it expects and raises it, so
 * steps can't be reordered without adjusting the numbers.
 */
import { execFile } from "node:child_process";
import { constants, createDecipheriv, generateKeyPairSync, privateDecrypt, randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import {
  askGovernance,
  type GovernanceCall,
  type GovernanceFields,
} from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import type { ImportPreview } from "@corvane/client-sdk/desensitization/ruleMutations.ts";
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import {
  MAX_RULE_LEASE_MS,
  RULES_VERSION_PATTERN,
  syncAdditionalData,
  type DesensitizationRuleSnapshot,
} from "@corvane/client-sdk/desensitization/synchronization.ts";
import { nodeScript } from "@corvane/node/nodeScript.ts";
import { expect, test, vi } from "vitest";
import { actAs } from "../executions/queue.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { workItemRecords } from "../workItems/services.ts";

const DAY_MS = 24 * 60 * 60_000;

/**
 * Gives a new workspace with its owner and one plain member, and helpers that take the account to
 * act as. Versions therefore start at 0 in each test.
 */
async function start() {
  const started = await startTestWorkspace();
  const { client, scope, addMember } = started;
  const member = addMember("MEMBER");
  type Account = typeof scope;
  const govern =
    (account: Account) =>
    <Call extends GovernanceCall>(operation: Call, fields: GovernanceFields<Call>) =>
      askGovernance(
        (request) =>
          client.manageFileDesensitizationGovernanceV1(account.workspaceId, request, account.accessToken),
        operation,
        fields,
      );
  // The cast satisfies the client's type, so that tests can send any action, including updates,
  // deletions and jobs.
  const mutate = (account: Account, ruleScope: "tenant" | "personal", mutation: object) =>
    client.mutateDesensitizationRulesV1(
      account.workspaceId,
      { scope: ruleScope },
      mutation as { action: "create" },
      account.accessToken,
    );
  const synchronize = async (
    account: Account,
    selection?: { platformVersion: number; tenantVersion: number },
  ) => {
    // A new pair for each call, so an envelope can be opened only with the private key of the
    // request that asked for it.
    const { publicKey, privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
    const envelope = await client.synchronizeDesensitizationRulesV1(
      account.workspaceId,
      {
        publicKey: publicKey.export({ type: "spki", format: "der" }).toString("base64"),
        ...(selection && { selection }),
      },
      account.accessToken,
    );
    // Hash and padding must be those the server wraps with; Node would otherwise take SHA-1 for
    // OAEP.
    const padding = constants.RSA_PKCS1_OAEP_PADDING;
    const key = privateDecrypt(
      { key: privateKey, padding, oaepHash: "sha256" },
      Buffer.from(envelope.wrappedKey, "base64"),
    );
    // The sealed bytes are a 12-byte nonce, the ciphertext and a 16-byte tag. Of 100 bytes, 12 to
    // 83 are the ciphertext.
    const sealed = Buffer.from(envelope.ciphertext, "base64");
    // Tenant and actor are authenticated along with the text, so an envelope made for another
    // account doesn't open here.
    const decipher = createDecipheriv("aes-256-gcm", key, sealed.subarray(0, 12))
      .setAAD(Buffer.from(syncAdditionalData(account.tenantId, account.actorId)))
      .setAuthTag(sealed.subarray(-16));
    // final throws if the tag doesn't match, so a snapshot that comes back has also passed this
    // check.
    const text = decipher.update(sealed.subarray(12, -16), undefined, "utf8") + decipher.final("utf8");
    return JSON.parse(text) as DesensitizationRuleSnapshot;
  };
  return { ...started, member, mutate, synchronize, asOwner: govern(scope), asMember: govern(member) };
}

/**
 * A valid rule whose name equals its pattern; the second argument overrides single fields, such as
 * the kind.
 */
const keyword = (pattern: string, more: Partial<DesensitizationRule> = {}): DesensitizationRule => ({
  id: "new",
  name: pattern,
  kind: "keyword",
  pattern,
  type: "custom",
  strategy: "inherit",
  enabled: true,
  ...more,
});

test("a member's switch needs the workspace's, and can't exclude what the workspace redacts", async () => {
  const { asOwner, asMember, addMember, client } = await start();
  const context = { contextId: "session:one", enabled: true };
  // The member's switch is refused as long as the workspace's is off, and the next call shows that
  // the member can't turn that one on.
  await expect(asMember("saveContext", { context })).rejects.toThrow("DESENSITIZATION_TENANT_DISABLED");
  await expect(asMember("tenant", { expectedVersion: 0, enabled: true })).rejects.toThrow(
    "DESENSITIZATION_MANAGEMENT_DENIED",
  );

  const types = { phone: "off", email: "hash" } as const;
  const { tenant } = await asOwner("tenant", { expectedVersion: 0, enabled: true, types });
  expect(tenant).toMatchObject({ enabled: true, epoch: 1, version: 1 });
  // The version is 1 by now, so a change that still expects 0 is refused instead of overwriting
  // the first.
  await expect(asOwner("tenant", { expectedVersion: 0, enabled: false })).rejects.toThrow(
    "DESENSITIZATION_VERSION_CONFLICT",
  );

  await asMember("saveContext", { context });
  // Tries both directions: to loosen email, which the workspace hashes, and to tighten phone,
  // which it has off.
  await asMember("common", {
    expectedVersion: 0,
    strategy: "replace",
    types: { email: "off", phone: "mask" },
  });
  const resolved = await asMember("resolve", { contextId: "session:one" });
  expect(resolved).toMatchObject({ personalRules: true, tenantEpoch: 1 });
  // The workspace's hash for email prevails over the member's off, while the member's mask for
  // phone holds against the workspace's off. A type that neither has set stays at inherit.
  expect(resolved.preference).toMatchObject({
    enabled: true,
    strategy: "replace",
    types: { email: "hash", phone: "mask", person: "inherit" },
  });
  expect((await asMember("resolve", { contextId: "session:two" })).preference.enabled).toBe(false);
  // Only contexts that are switched on come back, so session:two is missing.
  expect(await asMember("sessionStates", { contextIds: ["session:two", "session:one"] })).toEqual({
    enabledContextIds: ["session:one"],
  });
  // It is the member's own: nobody else's files to the same place are redacted.
  expect((await asOwner("resolve", { contextId: "session:one" })).preference.enabled).toBe(false);

  // Switching the workspace off overrides the member's saved context without the member doing
  // anything.
  await asOwner("tenant", { expectedVersion: 1, enabled: false });
  expect((await asMember("resolve", { contextId: "session:one" })).preference.enabled).toBe(false);
  const again = await asOwner("tenant", { expectedVersion: 2, enabled: true });
  // The epoch went from 1 to 2 by switching off and on again, while the version counts each of the
  // changes.
  expect(again.tenant.epoch).toBe(2);
  const viewer = addMember("VIEWER");
  // Calls the client directly instead of going through askGovernance, and expects the error for
  // invalid input, not the one for denied management.
  await expect(
    client.manageFileDesensitizationGovernanceV1(
      viewer.workspaceId,
      { operation: "resolve", contextId: "x" },
      viewer.accessToken,
    ),
  ).rejects.toThrow("DESENSITIZATION_INPUT_INVALID");
});

test("rules reach every member sealed, and an earlier version stays available for a while", async () => {
  const { client, scope, member, mutate, synchronize, asOwner, plane, wait, signIn } = await start();
  const versions = () => client.getDesensitizationRuleVersionsV1(member.workspaceId, member.accessToken);
  // There is no rules version to report before the workspace has switched redaction on.
  expect(await versions()).not.toHaveProperty("rulesVersion");
  await asOwner("tenant", { expectedVersion: 0, enabled: true });
  const first = await versions();
  // Switching on has itself raised the tenant version to 1, which is what the first rule has to
  // expect.
  expect(first).toMatchObject({ tenantVersion: 1, personalVersion: 0 });

  await expect(
    mutate(member, "tenant", { action: "create", expectedVersion: 1, rule: keyword("Falcon") }),
  ).rejects.toThrow("DESENSITIZATION_MANAGEMENT_DENIED");
  await mutate(scope, "tenant", { action: "create", expectedVersion: 1, rule: keyword("Falcon") });
  await mutate(member, "personal", { action: "create", expectedVersion: 0, rule: keyword("my street") });
  // Falcon has raised the version to 2, so a second rule that expects 1 conflicts. Personal rules
  // count separately and began at 0.
  await expect(
    mutate(scope, "tenant", { action: "create", expectedVersion: 1, rule: keyword("Eagle") }),
  ).rejects.toThrow("DESENSITIZATION_VERSION_CONFLICT");

  const snapshot = await synchronize(member);
  expect(snapshot).toMatchObject({
    actorId: member.actorId,
    tenantRules: [{ pattern: "Falcon" }],
    personalRules: [{ pattern: "my street" }],
    tenantVersion: 2,
    personalVersion: 1,
  });
  expect(snapshot.rulesVersion).toMatch(RULES_VERSION_PATTERN);
  // Measured by the plane's clock, which the test moves on further down. A lease must end in the
  // future, but no later than the maximum.
  const ahead = Date.parse(snapshot.expiresAt) - plane.now();
  expect(ahead > 0 && ahead <= MAX_RULE_LEASE_MS).toBe(true);
  // The owner gets the workspace's rules, but not the member's personal ones.
  expect((await synchronize(scope)).personalRules).toEqual([]);

  const [rule] = snapshot.tenantRules;
  await mutate(scope, "tenant", {
    action: "update",
    expectedVersion: 2,
    rule: { ...rule, pattern: "Eagle" },
  });
  // The update has made version 3 and this makes 4, so the Falcon rule survives only in the
  // earlier version 2.
  await mutate(scope, "tenant", { action: "delete", expectedVersion: 3, ids: [rule?.id] });
  // Names version 2 explicitly. The same rulesVersion as in the first snapshot shows that the old
  // set is given unchanged.
  const earlier = { platformVersion: 1, tenantVersion: 2 };
  expect(await synchronize(member, earlier)).toMatchObject({
    tenantRules: [{ pattern: "Falcon" }],
    rulesVersion: snapshot.rulesVersion,
  });
  const renew = ({ accessToken } = member) =>
    client.renewDesensitizationRuleLeaseV1(member.workspaceId, earlier, accessToken);
  expect(await renew()).toMatchObject({ ...earlier, rulesVersion: snapshot.rulesVersion });

  wait(31 * DAY_MS);
  // Signs in anew after the jump in time, so that the calls below carry a fresh token.
  const later = { ...scope, ...signIn("owner@example.com") };
  // Expects 4, the version the deletion left. After it the old set can't be renewed, and the
  // current one holds Heron alone.
  await mutate(later, "tenant", { action: "create", expectedVersion: 4, rule: keyword("Heron") });
  await expect(renew(later)).rejects.toThrow("DESENSITIZATION_RULES_CHANGED");
  expect((await synchronize(later)).tenantRules).toMatchObject([{ pattern: "Heron" }]);
});

test("an import is previewed, refused while rows conflict, and stored once", async () => {
  const { scope, member, mutate, client } = await start();
  await mutate(member, "personal", { action: "create", expectedVersion: 0, rule: keyword("known") });
  // Starts a job and polls until it has finished. The error thrown while it runs makes waitFor try
  // again; it isn't a failure of the test.
  const follow = async (jobAction: string, rows: readonly object[], expectedVersion = 1) => {
    const jobId = randomUUID();
    await mutate(member, "personal", {
      action: "jobStart",
      jobAction,
      jobId,
      expectedVersion,
      source: { rows: rows.map((row, index) => ({ row: index + 2, ...row })) },
    });
    return vi.waitFor(async () => {
      const answer = await mutate(member, "personal", { action: "jobStatus", jobId, downloadErrors: true });
      if (answer.job?.state === "running") throw new Error("still running");
      return { ...answer, jobId } as typeof answer & {
        preview?: ImportPreview;
        archive: string;
        jobId: string;
      };
    });
  };
  // The second row gives the same pattern as the first another name, so the two contradict each
  // other within one import.
  const good = [
    { pattern: "known" },
    { pattern: "known", name: "renamed", kind: " keyword " },
    { pattern: "fresh" },
  ];
  const preview = await follow("preview", [...good, { pattern: "x", kind: "magic" }]);
  // "known" exists already and is the duplicate, "fresh" is added, and the conflicts are the
  // renamed row and the unknown kind. Rows are numbered from 2, so these two are 3 and 5.
  expect(preview.preview).toMatchObject({ added: 1, updated: 0, duplicates: 1, conflicts: 2 });
  expect(JSON.parse(preview.archive)).toMatchObject([{ row: 3 }, { row: 5 }]);
  // A job belongs to the account that started it; even the owner can't look at it.
  await expect(mutate(scope, "personal", { action: "jobStatus", jobId: preview.jobId })).rejects.toThrow(
    "DESENSITIZATION_JOB_DENIED",
  );
  // One conflict fails the import as a whole. That the next one still expects version 1 shows that
  // nothing was stored.
  expect((await follow("import", good)).job).toMatchObject({
    state: "failed",
    errorCode: "DESENSITIZATION_IMPORT_HAS_ERRORS",
  });

  // Without the plain "known" row nothing contradicts the renamed one, which now updates the
  // existing rule.
  const rows = good.slice(1);
  // Both rows are stored as one change, from version 1 to 2. Sending them again finds two
  // duplicates and leaves the version at 2.
  expect(await follow("import", rows)).toMatchObject({ job: { state: "completed" }, version: 2 });
  // As after a response that was lost.
  expect(await follow("import", rows, 2)).toMatchObject({ preview: { duplicates: 2 }, version: 2 });
  const page = await client.listDesensitizationRulesV1(
    member.workspaceId,
    { scope: "personal", search: "RENAMED" },
    member.accessToken,
  );
  // The search ignores case, and the single hit shows that the existing rule was renamed, not
  // doubled.
  expect(page).toMatchObject({ total: 1, rules: [{ name: "renamed", pattern: "known" }], version: 2 });
});

test("the engine's release is served in parts, and nothing beside it", async () => {
  const { plane } = await start();
  const folder = path.join(plane.dataRoot, "redaction-release", "linux-x64");
  await mkdir(folder, { recursive: true });
  await writeFile(path.join(folder, "archive.tar.gz"), "0123456789");
  const get = (file: string, headers: Record<string, string> = {}) =>
    fetch(`${plane.baseUrl()}/v1/desensitization/release/${file}`, { headers });
  const whole = await get("linux-x64/archive.tar.gz");
  const tag = whole.headers.get("ETag") ?? "";
  expect([await whole.text(), tag]).toEqual(["0123456789", expect.stringMatching(/^"[^"]+"$/)]);
  // The tag still matches, so the answer is partial: from byte 6 of "0123456789", which is "6789".
  const rest = await get("linux-x64/archive.tar.gz", { Range: "bytes=6-", "If-Range": tag });
  expect([rest.status, await rest.text()]).toEqual([206, "6789"]);
  // With an outdated tag the range is ignored and the whole file sent, so a client never joins
  // parts of two different releases.
  const other = await get("linux-x64/archive.tar.gz", { Range: "bytes=6-", "If-Range": '"old"' });
  expect([other.status, await other.text()]).toEqual([200, "0123456789"]);
  expect((await get("linux-x64/archive.tar.gz", { "If-None-Match": tag })).status).toBe(304);
  // fetch itself resolves "%2e%2e/" as a parent folder, while "..%2f" reaches the server as
  // written. Folders, hidden names and an empty name give 404 as well.
  for (const name of ["%2e%2e/control-plane.db", "..%2fcontrol-plane.db", "linux-x64", ".hidden", ""]) {
    expect((await get(name)).status).toBe(404);
  }
});

/** Finds "Falcon", refuses the pattern "(", and reads and writes files as the engine does. */
const STAND_IN = nodeScript(`
const { readFileSync, writeFileSync } = require("node:fs");
const { files, rules } = JSON.parse(readFileSync(0, "utf8"));
const print = (event) => console.log(JSON.stringify({ protocolVersion: 2, ...event }));
if (rules.some(({ pattern }) => pattern === "(")) print({ event: "error", code: "RULE_REGEX_INVALID" });
else if (files) {
  const [{ input, output }] = files;
  const text = readFileSync(input, "utf8");
  const entries = (text.match(/Falcon/g) ?? []).map((original) => ({ original, replacement: "***" }));
  writeFileSync(output, text.replaceAll("Falcon", "***"));
  writeFileSync(output + ".details.json", JSON.stringify({ entries }));
  print({ event: "result", ok: true, files: [{ ok: true, ...(entries.length === 0 && { outcome: "no-match" }) }] });
} else print({ event: "result", ok: true });
`);

test("samples and expressions go through the released engine", async () => {
  const { asMember, mutate, member, plane } = await start();
  // Both uses expect version 0, which works because the refused pattern leaves the version as it
  // is.
  const rule = (pattern: string) => ({
    action: "create",
    expectedVersion: 0,
    rule: keyword(pattern, { kind: "regex" }),
  });
  // Nothing has been released yet, so there is no engine to ask.
  await expect(asMember("test", { text: "Falcon" })).rejects.toThrow(
    "DESENSITIZATION_REGEX_VALIDATOR_UNAVAILABLE",
  );

  // Named after the platform and architecture of the running Node, so the test finds its engine
  // wherever it runs.
  const folder = path.join(plane.dataRoot, "redaction-release", `${process.platform}-${process.arch}`);
  await mkdir(folder, { recursive: true });
  // Has to be executable, since it is started as a program.
  await writeFile(path.join(folder, "python"), STAND_IN, { mode: 0o755 });
  await promisify(execFile)("tar", ["-czf", path.join(folder, "all.tar.gz"), "-C", folder, "python"]);
  const archive = { url: "https://releases.example/all.tar.gz", sha256: "a".repeat(64) };
  const components = Object.fromEntries(
    ["python", "hanlp", "ocr", "office", "fonts"].map((name) => [name, { archive }]),
  );
  // The payload is a string of JSON inside the catalog's JSON, so it is encoded twice.
  const payload = JSON.stringify({
    dependencies: { release: { python: "python", components } },
    engine: { archive },
  });
  await writeFile(path.join(folder, "catalog.json"), JSON.stringify({ payload }));

  // Positions count code points: the emoji is one, so the first match starts at 2 and ends before
  // 8. JavaScript's own string index would be 3.
  expect(await asMember("test", { text: "😀 Falcon, Falcon" })).toEqual({
    text: "😀 ***, ***",
    matches: [
      { start: 2, end: 8, replacement: "***" },
      { start: 10, end: 16, replacement: "***" },
    ],
  });
  expect(await asMember("test", { text: "nothing" })).toEqual({ text: "nothing", matches: [] });
  await expect(mutate(member, "personal", rule("("))).rejects.toThrow("DESENSITIZATION_RULE_REGEX_INVALID");
  // Version 1, not 2: the pattern refused before it wasn't counted.
  expect(await mutate(member, "personal", rule("F\\w+"))).toEqual({ version: 1 });
});

test("a work item is redacted for everybody who sends files there, once the workspace allows it", async () => {
  const { asOwner, asMember, plane, scope } = await start();
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const { id } = plane.service(workItemRecords).create(caller, { title: "Contracts" });
  const contextId = `task:${id}`;
  const context = { contextId, enabled: true };
  await expect(asMember("saveContext", { context })).rejects.toThrow("DESENSITIZATION_TENANT_DISABLED");
  await asOwner("tenant", { expectedVersion: 0, enabled: true });
  await asMember("saveContext", { context });
  // The member switched it on, yet it holds for the owner too, unlike the session contexts above,
  // which are each member's own.
  expect(await asOwner("resolve", { contextId })).toMatchObject({ preference: { enabled: true } });
});
