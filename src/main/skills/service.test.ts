/*
 * Drives the desktop skills service from end to end, with each test starting its own through
 * `startSkillsService`. `saved` collects the downloads in order, `join` gives the service of
 * another member of the same workspace, and `plane` and `client` reach the control plane behind
 * it. Most changes name the version they start from and raise it by one, so the literal versions
 * in a test depend on the order of its calls: a step added in between shifts the numbers after it.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, stat, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { newSkillManifest, readSkillManifest } from "@corvane/client-sdk/skills/manifest.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import iconv from "iconv-lite";
import { expect, onTestFinished, test, vi } from "vitest";
import { workerSkills } from "../../../platform/control-plane/skills/services.ts";
import { skillMigrations } from "../../../platform/control-plane/skills/store.ts";
import { skillFolder } from "../../../tests/support/skills.ts";
import { skillBundles } from "../../host/skills/bundles.ts";
import { prepareSkillArchive } from "./bundles/prepare.ts";
import { readSkillResources } from "./bundles/resources.ts";
import { startSkillsService, temporaryFolder } from "./testing/skillsService.ts";

const DAY_MS = 86_400_000;

test("a skill is created, edited, exported and imported again unchanged", async () => {
  const { skills, workspaceId: id, saved } = await startSkillsService();
  const created = await skills.create(id, "PERSONAL", " Weekly report ", 'Say "why"');
  // The path is stored with forward slashes, as the preview below finds it. The last argument asks
  // for a new file, which is why the same flag on SKILL.md fails further down.
  await skills.upsertFile(id, created.id, 1, "scripts\\run.py", "print('周报')", "Text/X-Python ", true);
  await expect(skills.upsertFile(id, created.id, 1, "a.md", "", "text/markdown")).rejects.toThrow(
    "KNOWLEDGE_VERSION_CONFLICT",
  );
  await expect(skills.upsertFile(id, created.id, 2, "SKILL.md", "", "text/markdown", true)).rejects.toThrow(
    "FILE_EXISTS",
  );
  await expect(skills.deleteFile(id, created.id, 2, "SKILL.md")).rejects.toThrow("MANIFEST_REQUIRED");
  // The three refused changes left no trace: the version is still 2, and the revisions, newest
  // first, are the save and the creation.
  const detail = await skills.get(id, created.id);
  expect(detail).toMatchObject({ version: 2, revisions: [{ change: "FILE_SAVED" }, { change: "CREATED" }] });
  expect(await skills.loadFilePreview(id, created.id, "scripts/run.py")).toMatchObject({
    kind: "TEXT",
    content: "print('周报')",
  });

  // A download names the version that the user sees, so version 1 is refused now that 2 exists.
  // Nothing is saved by that call, and `saved` holds just the one archive from the next.
  await expect(skills.downloadPersonal(id, created.id, 1)).rejects.toThrow("SKILL_DOWNLOAD_VERSION_CHANGED");
  await skills.downloadPersonal(id, created.id, 2);
  const archive = saved.map(({ name, bytes }) => ({
    name,
    path: "",
    mediaType: "",
    content: bytes.toString("base64"),
  }));
  expect(await skills.replaceUploaded(id, created.id, 2, archive)).toMatchObject({
    name: "Weekly report",
    description: 'Say "why"',
  });
  // Everything about the files survives the round trip; only the version they belong to moves from
  // 2 to 3.
  expect((await skills.get(id, created.id)).files).toEqual(
    detail.files.map((file) => ({ ...file, skillVersion: 3 })),
  );
  // Version 3 is current here, so it is the manifest's name alone that stops the upload.
  await expect(skills.replaceUploaded(id, created.id, 3, skillFolder("other", ""))).rejects.toThrow(
    "NAME_MISMATCH:other",
  );
});

// The three files differ in what an editor could lose: a GB18030 encoding with CRLF, a UTF-8 byte
// order mark with CRLF, and plain UTF-8 with LF.
test("a script that is edited keeps its encoding, its mark and its line ends", async () => {
  const { skills, workspaceId: id, saved } = await startSkillsService();
  const files = [
    ["run.bat", iconv.encode("@echo off\r\necho 周报已经发送给客户\r\n", "gb18030")],
    ["list.csv", Buffer.from("\uFEFF名称;5\r\n")],
    ["run.sh", Buffer.from("echo 周报\n")],
  ] as const;
  const uploaded = files.map(([name, bytes]) => ({
    name,
    path: `folder/${name}`,
    mediaType: "",
    content: bytes.toString("base64"),
  }));
  const skill = await skills.importUploaded(
    id,
    "PERSONAL",
    [...skillFolder("report", ""), ...uploaded],
    "FAIL",
  );
  // Each save returns the skill's new version, which the next save in the loop has to name.
  let { version } = skill;
  // Inside the loop `path` is the file's own path and hides the Node module.
  for (const [path, bytes] of files) {
    const shown = (await skills.get(id, skill.id)).files.find((file) => file.path === path);
    // A text field has plain line ends.
    const edited = `${shown?.content.replaceAll("\r\n", "\n")}5\n`;
    ({ skillVersion: version } = await skills.upsertFile(id, skill.id, version, path, edited, "text/plain"));
    await skills.downloadFile(id, skill.id, path);
    // The edit adds "5\n" to each file, but the bytes must end the way the file already did:
    // "5\r\n" for the first two and "5\n" for the shell script. The digit is the same single byte
    // in GB18030 and UTF-8, so one comparison of bytes fits all three.
    const added = path === "run.sh" ? "5\n" : "5\r\n";
    expect(saved.at(-1)?.bytes).toEqual(Buffer.concat([bytes, Buffer.from(added)]));
  }
});

test("a skill that is large enough for a thread arrives whole, and its digests are still checked", async () => {
  const { skills, workspaceId: id, saved } = await startSkillsService();
  // Random bytes hardly compress, so the exported archive stays as large as the file, and both
  // directions handle a large body.
  const bytes = randomBytes(1_200_000);
  const data = { name: "data.bin", path: "folder/data.bin", mediaType: "", content: bytes.toBase64() };
  const skill = await skills.importUploaded(id, "PERSONAL", [...skillFolder("large", "Large"), data], "FAIL");
  const { rootPath } = await skills.materializePersonalForWorkbench(id, randomUUID(), skill.id, 1);
  expect(bytes.equals(await readFile(path.join(rootPath, "data.bin")))).toBe(true);

  await skills.downloadPersonal(id, skill.id, 1);
  await skills.downloadFile(id, skill.id, "data.bin");
  // The order follows the two downloads above: the archive first, then the single file.
  const [archive, file] = saved.map((each) => each.bytes) as [Buffer, Buffer];
  expect(bytes.equals(file)).toBe(true);
  // The archive is unpacked again and must give back the very base64 text that was uploaded.
  expect(prepareSkillArchive(archive, "").files.some(({ content }) => content === data.content)).toBe(true);

  // The body brings its own `decoded` field, the one that `parseJson` fills in for a large list,
  // and both of its digests read "0". If that field were taken over as it is, the two digests
  // would agree and the damaged file would pass. The contents keep the body as large as a real
  // one, so it takes the same way through `parseJson`.
  const forged = new Blob([
    JSON.stringify([{ ...data, skillVersion: 1, sha256: "0", decoded: { sha256: "0" } }]),
  ]);
  const received = await skillBundles.parseJson(forged);
  expect(() => readSkillResources(received, { expectedVersion: 1, errorPrefix: "SKILL" })).toThrow(
    "SKILL_DIGEST_MISMATCH",
  );
});

// Follows an office file from conversion to the URL of its viewer, and checks that the URL ends
// with its skill.
test("an office file opens in the viewer, which a frame may then load", async () => {
  const office = path.join(await temporaryFolder(), "office");
  const pdf =
    "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]>>endobj\ntrailer<</Root 1 0 R>>\n%%EOF";
  // This office suite copies its input, so the "workbook" is a PDF already.
  await writeFile(office, "#!/bin/sh\ncp source.xlsx source.pdf", { mode: 0o755 });
  vi.stubEnv("CORVANE_LIBREOFFICE_COMMAND", office);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { skills, workspaceId: id } = await startSkillsService();
  const files = skillFolder("forms", "Forms", {
    "assets/Form.XLSX": pdf,
    "assets/guide.pdf": pdf,
    "assets/model.bin": "bytes",
  });
  const skill = await skills.importUploaded(id, "PERSONAL", files, "FAIL");

  // The extension is in capitals, yet the file counts as a spreadsheet. The script copies
  // `source.xlsx`, so the preview also proves that the converter gets its input under that
  // lowercase name.
  const { kind, content } = await skills.loadFilePreview(id, skill.id, "assets/Form.XLSX");
  expect([kind, skills.isOfficeFrameUrl(String(content))]).toEqual(["SPREADSHEET", true]);
  // The ratio comes from the PDF's MediaBox, 200 by 100, and the 1 from its only page.
  expect(await (await fetch(String(content))).text()).toContain('data-page="1" style="aspect-ratio:200/100"');
  expect((await skills.loadFilePreview(id, skill.id, "assets/guide.pdf")).kind).toBe("PDF");
  // The contents are plain letters, but a `.bin` file still has no preview.
  await expect(skills.loadFilePreview(id, skill.id, "assets/model.bin")).rejects.toThrow(
    "PREVIEW_UNAVAILABLE",
  );

  // Deleting the skill also withdraws the page that was made from it, so a frame that still holds
  // the URL gets a 404.
  await skills.delete(id, skill.id, skill.version);
  expect((await fetch(String(content))).status).toBe(404);
});

test("what an agent installs is what its user was shown, and all of it could be", async () => {
  const { skills, workspaceId: id } = await startSkillsService();
  // A single file that can't be shown refuses the whole import, before there is anything to
  // install.
  const hidden = skillFolder("tool", "", { "run.bin": "\0" });
  await expect(skills.prepareImport(id, hidden, "FAIL")).rejects.toThrow("NOT_SHOWABLE");
  const folder = skillFolder("tidy", "", { "run.sh": "ls", "logo.png": "\0" });
  // Preparing returns the contents to show together with the `install` that carries them out. The
  // image passes, unlike `run.bin`, though both hold one NUL: it is listed with a number where a
  // script has its text.
  const prepared = await skills.prepareImport(id, folder, "FAIL");
  expect(prepared.contents).toMatchObject({ "run.sh": "ls", "logo.png": 1 });
  expect(await prepared.install()).toMatchObject({ name: "tidy", layer: "personal" });

  const [own] = await skills.listPersonalForWorkbench(id);
  // Switching a skill off raises its version too, so the preview has to use the one that comes
  // back. A skill that is off can still be previewed.
  const disabled = await skills.setPersonalEnabledForWorkbench(id, own?.id ?? "", own?.version ?? 0, false);
  const preview = await skills.previewPersonalForWorkbench(id, disabled.id, disabled.version);
  expect(preview.contents).toMatchObject({ "run.sh": "ls" });

  const files = skillFolder("shared", "", { "run.sh": "ls" });
  const shared = await skills.importUploaded(id, "WORKSPACE", files, "FAIL");
  const published = await skills.prepareSkillHubForWorkbench(id, shared.id);
  expect(published.contents).toMatchObject({ "run.sh": "ls" });
  // The change falls between showing and installing. What the user saw was "ls", so installing
  // "rm" under that consent must fail.
  await skills.upsertFile(id, shared.id, shared.version, "run.sh", "rm", "text/plain");
  await expect(published.install()).rejects.toThrow("VERSION_CHANGED");
  // The refused install left nothing behind, and "tidy" is listed although it is switched off.
  expect((await skills.listPersonalForWorkbench(id)).map(({ name }) => name)).toEqual(["tidy"]);
});

test("a large folder arrives intact, and its detail leaves out binary contents", async () => {
  const { skills, workspaceId: id, saved } = await startSkillsService();
  // Two characters of three bytes each, 400,000 times, make the 2,400,000 bytes that the detail
  // reports below.
  const model = "模型".repeat(400_000);
  const files = skillFolder("large", "", { "资料.md": "说明", "model.bin": model });
  // A newline takes the place of the first base64 character. Node's own decoder skips white space
  // and would give shifted bytes without an error, so the service has to check the text itself.
  const damaged = files.map((file) => ({ ...file, content: file.content.replace(/^./, "\n") }));
  await expect(skills.importUploaded(id, "PERSONAL", damaged, "FAIL")).rejects.toThrow(
    "DESKTOP_SKILL_CONTENT_INVALID",
  );

  // The resolution is FAIL, so this import would be refused if the damaged one had left a skill
  // with that name.
  const skill = await skills.importUploaded(id, "PERSONAL", files, "FAIL");
  expect((await skills.get(id, skill.id)).files).toMatchObject([
    { path: "SKILL.md" },
    { path: "model.bin", content: "", size: 2_400_000 },
    { path: "资料.md", content: "说明" },
  ]);
  // The detail gave an empty `content` with the true size; the download shows that the bytes are
  // stored in full.
  await skills.downloadFile(id, skill.id, "model.bin");
  expect(saved[0]?.bytes.equals(Buffer.from(model))).toBe(true);
});

test("a renamed skill's manifest has the new name, so that its export replaces it", async () => {
  const { skills, workspaceId: id, saved } = await startSkillsService();
  // The colon in the description has a meaning in YAML, so the manifest must quote or escape it to
  // be read back.
  const created = await skills.importUploaded(id, "PERSONAL", skillFolder("old", "Old: text"), "FAIL");
  const renamed = await skills.update(id, created.id, created.version, "新 name", "New");
  const [manifest] = renamed.files;
  expect(readSkillManifest(manifest?.content ?? "")).toEqual({ name: "新 name", description: "New" });
  await skills.downloadPersonal(id, created.id, renamed.version);
  const content = saved[0]?.bytes.toString("base64") ?? "";
  // `replaceUploaded` refuses a manifest with another name, so its success proves that the
  // exported archive carries the new one.
  const upload = [{ name: "skill.zip", path: "skill.zip", content, mediaType: "application/zip" }];
  expect(await skills.replaceUploaded(id, created.id, renamed.version, upload)).toMatchObject({
    name: "新 name",
  });
});

// Markdown is turned into UTF-8 when it arrives, whereas a script keeps its bytes, because the
// program that runs it may expect them.
test("a skill in GBK is shown, renamed and exported with all its letters, and scripts keep their encoding", async () => {
  const { skills, workspaceId: id, saved, plane } = await startSkillsService();
  // `skillFolder` gives UTF-8 in base64, so each file is decoded, encoded again as GBK and put
  // back into base64.
  const inGbk = skillFolder("周报", "汇总本周的销售额", {
    "货币.md": "金额用元",
    "run.bat": "echo 周报",
  }).map((file) => ({
    ...file,
    content: iconv.encode(Buffer.from(file.content, "base64").toString(), "gbk").toBase64(),
  }));
  const skill = await skills.importUploaded(id, "PERSONAL", inGbk, "FAIL");
  expect(skill).toMatchObject({ name: "周报", description: "汇总本周的销售额" });

  // As earlier releases have stored it.
  const manifest = iconv.encode(newSkillManifest("周报", "汇总本周的销售额"), "gbk");
  // The row is written directly because an import would convert the manifest. The skill's version
  // stays at 1, which the rename below relies on.
  plane.sql.run`UPDATE skill_files SET content = ${manifest} WHERE path = 'SKILL.md'`;
  // Runs the one migration by hand over the row just planted; until then the manifest is
  // unreadable as UTF-8.
  skillMigrations["store-markdown-as-utf8"](plane);

  await skills.update(id, skill.id, 1, "月报", "汇总本月的销售额");
  const { files } = await skills.get(id, skill.id);
  expect(readSkillManifest(files[0]?.content ?? "")).toMatchObject({ name: "月报" });
  // A rename changes the manifest's name and description but not its body, so the heading and the
  // text still say what the old ones were. The script, stored in GBK, is shown with its letters
  // too.
  expect(files.map(({ content }) => content)).toEqual([
    expect.stringContaining("# 周报\n\n汇总本周的销售额"),
    "echo 周报",
    "金额用元",
  ]);
  await skills.downloadPersonal(id, skill.id, 2);
  const exported = openZip(saved[0]?.bytes as Buffer).map(async (entry) => [
    entry.name,
    await entry.read(1_000),
  ]);
  // The folder in the archive has the new name. A missing entry falls back to no bytes and fails
  // the comparison rather than the lookup.
  const contents = Object.fromEntries(await Promise.all(exported)) as Record<string, Uint8Array>;
  expect(Buffer.from(contents["月报/货币.md"] ?? []).toString()).toBe("金额用元");
  // Decoded as GBK, because the export must hand out the script as it was uploaded.
  expect(iconv.decode(Buffer.from(contents["月报/run.bat"] ?? []), "gbk")).toBe("echo 周报");
});

test("a taken name is resolved as requested", async () => {
  const { skills, workspaceId: id } = await startSkillsService();
  // The resolution doubles as the description, so a result shows which upload wrote it.
  const upload = (resolution: string) =>
    skills.importUploaded(id, "PERSONAL", skillFolder("pdf", resolution), resolution);
  const first = await upload("FAIL");
  // Resolutions are matched exactly: in lowercase, "replace" overwrites nothing and ends in the
  // conflict that a taken name gives.
  await expect(upload("replace")).rejects.toThrow("KNOWLEDGE_IMPORT_CONFLICT");
  // SKIP hands back the existing skill unchanged, still at version 1. It has to run before
  // REPLACE, which raises the version to 2.
  expect(await upload("SKIP")).toMatchObject({ id: first.id, version: 1 });
  expect(await upload("REPLACE")).toMatchObject({ id: first.id, version: 2, description: "REPLACE" });
  expect(await upload("RENAME")).toMatchObject({ name: "pdf-2" });
});

test("an import whose response was lost makes no second skill when it is repeated", async () => {
  const { skills, client, workspaceId: id } = await startSkillsService();
  const upload = () => skills.importUploaded(id, "PERSONAL", skillFolder("pdf", "Reads"), "RENAME");
  // Taken before the spy is set, so that the mock can call the real import.
  const send = client.importSkillV1;
  // The import succeeds on the control plane and only its answer is lost. The mock serves one
  // call; later ones go through to the real method.
  vi.spyOn(client, "importSkillV1").mockImplementationOnce(async (...call) => {
    await send(...call);
    throw new TypeError("fetch failed");
  });
  await expect(upload()).rejects.toThrow("fetch failed");
  // The repeat gets the skill that the lost call made. Without that, RENAME would find "pdf" taken
  // and make "pdf-2".
  expect(await upload()).toMatchObject({ name: "pdf" });
  // This one is meant.
  expect(await upload()).toMatchObject({ name: "pdf-2" });
});

// The recording's id ties the uploads together, so a changed name still leads back to the same
// skill, even with the resolution RENAME.
test("a recording that is imported again changes its skill, unless that was edited by hand", async () => {
  const { skills, workspaceId: id } = await startSkillsService();
  const recordingId = crypto.randomUUID();
  const upload = (name: string, description: string) =>
    skills.importUploaded(id, "PERSONAL", skillFolder(name, description), "RENAME", undefined, recordingId);
  const first = await upload("claim", "Files a claim");
  const changed = await upload("claims", "Files claims");
  expect(changed).toMatchObject({ id: first.id, name: "claims", description: "Files claims" });
  // The third upload restores the first contents and makes version 3, which the edit by hand then
  // starts from.
  expect(await upload("claim", "Files a claim")).toMatchObject({ id: first.id, name: "claim" });
  await skills.update(id, first.id, 3, "claim", "Mine");
  // After the edit the recording no longer owns the skill, so the upload is handled as any other:
  // "claim" is taken, and RENAME makes "claim-2".
  expect(await upload("claim", "Files a claim")).toMatchObject({ name: "claim-2" });
  expect(await skills.get(id, first.id)).toMatchObject({ description: "Mine" });
});

// The last two arguments of `publishPersonalSkill` are the consent to replace a hub skill and the
// paths to leave out.
test("an administrator publishes a personal skill, and replaces it only on purpose", async () => {
  const { skills, join, workspaceId: id } = await startSkillsService();
  const own = await skills.importUploaded(id, "PERSONAL", skillFolder("review", "Contracts"), "FAIL");
  expect(own.allowedActions).toContain("PUBLISH");
  await skills.publishPersonalSkill(id, own.id, false);
  // Changes the personal skill only. The hub keeps its copy until the next publication, and that
  // one is refused without consent because the name is taken.
  await skills.upsertFile(id, own.id, 1, "terms.md", "30 days", "text/markdown");
  await expect(skills.publishPersonalSkill(id, own.id, false)).rejects.toThrow("HUB_NAME_TAKEN");
  await skills.publishPersonalSkill(id, own.id, true);
  const member = join("MEMBER");
  // `load` gives the member personal and hub skills in one list; `marketStatus` is what tells the
  // hub's apart.
  const hub = (await member.load(id)).skills.filter(({ marketStatus }) => marketStatus);
  expect(hub).toMatchObject([{ name: "review", version: 2 }]);
  expect((await member.get(id, hub[0]?.id ?? "")).files.at(-1)?.content).toBe("30 days");

  await skills.upsertFile(id, own.id, 2, ".env", "KEY=tangerine", "text/plain");
  // Reads through the member, with the same hub id each time, so it also shows that replacing
  // keeps the id.
  const publishedFiles = async () => (await member.get(id, hub[0]?.id ?? "")).files.map(({ path }) => path);
  await skills.publishPersonalSkill(id, own.id, true);
  expect(await publishedFiles()).toContain(".env");
  // The left-out path disappears from the hub, where the previous publication had put it, while
  // the personal skill keeps the file.
  await skills.publishPersonalSkill(id, own.id, true, [".env"]);
  expect(await publishedFiles()).toEqual(["SKILL.md", "terms.md"]);
  expect((await skills.get(id, own.id)).files.map(({ path }) => path)).toContain(".env");
  // The member owns this skill, so what is missing is the right to write to the hub.
  const theirs = await member.importUploaded(id, "PERSONAL", skillFolder("own", "Mine"), "FAIL");
  await expect(member.publishPersonalSkill(id, theirs.id, false)).rejects.toThrow("HUB_OWNER_REQUIRED");
});

// One hub skill goes through its life: copied, changed, updated in the copy, replaced and deleted.
// `skills` may change the hub; `member` may only read and copy it.
test("a member copies a hub skill and updates it; nobody sees another's skills", async () => {
  const { skills, join, workspaceId: id } = await startSkillsService();
  const member = join("MEMBER");
  const files = skillFolder("review", "Contracts");
  await expect(member.importUploaded(id, "WORKSPACE", files, "FAIL")).rejects.toThrow(
    "DESKTOP_SKILL_HUB_OWNER_REQUIRED",
  );
  await expect(member.create(id, "WORKSPACE", "x", "")).rejects.toThrow("KNOWLEDGE_SKILL_HUB_OWNER_REQUIRED");
  const hub = await skills.importUploaded(id, "WORKSPACE", files, "FAIL");
  await expect(member.delete(id, hub.id, 1)).rejects.toThrow("KNOWLEDGE_SKILL_HUB_OWNER_REQUIRED");
  await member.addSkillHubSkillToPersonal(id, hub.id);
  await expect(member.addSkillHubSkillToPersonal(id, hub.id)).rejects.toThrow("ALREADY_ADDED");
  // Loads afresh on each call, so that every check sees the copy as it is after the last change.
  const copy = async () => (await member.load(id)).skills.find(({ layer }) => layer === "personal")!;

  const category = await skills.createSkillHubCategory(id, " Legal ", 10);
  // Assigning a category doesn't raise the skill's version: the file saved further down still
  // starts from 1.
  await skills.assignSkillHubCategory(id, hub.id, 1, category.id);
  // No skill uses this one, so the member's detail below lists only the category "Legal".
  await skills.createSkillHubCategory(id, "Unused", 20);
  await expect(skills.deleteSkillHubCategory(id, category.id, 1)).rejects.toThrow("CATEGORY_IN_USE");
  expect(await copy()).toMatchObject({
    sourceMarketSkillId: hub.id,
    updateAvailable: false,
    allowedActions: ["READ", "UPDATE", "DELETE"],
  });
  await skills.upsertFile(id, hub.id, 1, "terms.md", "30 days", "text/markdown");
  const outdated = await copy();
  expect(outdated).toMatchObject({ marketVersion: 2, installedMarketVersion: 1, updateAvailable: true });
  // `newerSource` holds the name of the hub skill while the copy is behind it, and is undefined
  // otherwise.
  const newer = async () => (await member.listPersonalForWorkbench(id)).map((skill) => skill.newerSource);
  expect(await newer()).toEqual(["review"]);
  // The member's own file raises the copy's version by one, hence the `+ 1` in the update and the
  // `+ 2` in the upload after it.
  await member.upsertFile(id, outdated.id, outdated.version, ".env", "KEY=1", "text/plain");
  await member.updatePersonalSkillFromHub(id, outdated.id, outdated.version + 1);
  expect(await newer()).toEqual([undefined]);
  const pathsOf = async (skillId: string) => (await member.get(id, skillId)).files.map(({ path }) => path);
  expect((await member.get(id, outdated.id)).files.at(-1)?.content).toBe("30 days");
  // Neither an update nor an upload brings the member's key, so neither takes it away. Others' go with the rest.
  await member.replaceUploaded(id, outdated.id, outdated.version + 2, files);
  // The upload drops `terms.md`, which it doesn't contain, but leaves `.env`, which is the
  // member's own.
  expect(await pathsOf(outdated.id)).toEqual(["SKILL.md", ".env"]);
  // The same file in a hub skill goes when an upload lacks it, since it isn't kept for anyone
  // there. The two calls take the skill from version 2 to 4.
  await skills.upsertFile(id, hub.id, 2, ".env", "KEY=1", "text/plain");
  await skills.replaceUploaded(id, hub.id, 3, files);
  expect(await pathsOf(hub.id)).toEqual(["SKILL.md"]);
  expect(await member.get(id, hub.id)).toMatchObject({
    categoryName: "Legal",
    skillHubCategories: [category],
    addedByCurrentUser: true,
    usageCount: 1,
    allowedActions: ["READ"],
  });

  // Another member's skill looks as if it didn't exist, even to someone who may change the hub.
  await expect(skills.get(id, outdated.id)).rejects.toThrow("KNOWLEDGE_NOT_FOUND");
  await expect(skills.load(randomUUID())).rejects.toThrow("DESKTOP_SKILL_WORKSPACE_SCOPE_DENIED");
  await skills.delete(id, hub.id, 4);
  // The copy outlives its source, with both its files.
  expect(await pathsOf(outdated.id)).toHaveLength(2);
  // Refused earlier as in use, this now works because the category's only skill is gone.
  await skills.deleteSkillHubCategory(id, category.id, 1);
});

test("the page shows one part of the skills, and counts and finds all of them", async () => {
  const { skills, join, client, workspaceId: id } = await startSkillsService();
  const hub = await skills.create(id, "WORKSPACE", "Ärzte", "Finds a doctor");
  const hidden = await skills.create(id, "WORKSPACE", "Draft", "");
  // A hub skill that is switched off is missing from the member's counts but still there for
  // `skills`: 1 against 2.
  await skills.updateSkillEnabled(id, hidden.id, 1, false);
  const category = await skills.createSkillHubCategory(id, "Health", 10);
  await skills.assignSkillHubCategory(id, hub.id, 1, category.id);
  const member = join("MEMBER");
  await member.addSkillHubSkillToPersonal(id, hub.id);
  const own = [];
  // One at a time, because the directory lists the newest first and the expected names depend on
  // that order.
  for (const name of ["one", "two", "three"]) own.push(await member.create(id, "PERSONAL", name, "Mine"));
  // Comes after the member has copied the skill, so that the copy is behind at version 1 and shows
  // an update to 2.
  await skills.upsertFile(id, hub.id, 1, "list.md", "", "text/markdown");

  // `pageSize` comes before the spread, so a query may replace the default of 3.
  const page = async (query: Parameters<typeof member.loadPage>[1]) => {
    const { skills: rows, ...rest } = await member.loadPage(id, { pageSize: 3, ...query });
    return { ...rest, names: rows.map(({ name }) => name), rows };
  };
  expect(await page({})).toMatchObject({
    layer: "personal",
    names: ["three", "two", "one"],
    total: 4,
    counts: { personal: 4, workspace: 1 },
    enabledPersonalCount: 4,
    hasCopies: true,
  });
  // Four skills at three a page make two pages, so page 9 becomes 2 and holds the oldest, the copy
  // from the hub.
  expect(await page({ page: 9 })).toMatchObject({
    page: 2,
    rows: [{ name: "Ärzte", sourceMarketSkillId: hub.id, marketVersion: 2, updateAvailable: true }],
  });
  // Each word must occur somewhere in the name or description, in either case. "one" with "Mine"
  // has no t, so "three" and "two" remain.
  expect(await page({ query: "mine T" })).toMatchObject({ names: ["three", "two"], total: 2 });
  // In the order three, two, one the focused skill has index 2, and at one a page that is page 3.
  expect(await page({ focusId: own[0]?.id, pageSize: 1 })).toMatchObject({ page: 3, names: ["one"] });
  const found = {
    layer: "workspace",
    rows: [{ categoryName: "Health", addedByCurrentUser: true }],
    total: 1,
  };
  // No layer is given; the id is found in the hub, and that opens the workspace layer.
  expect(await page({ focusId: hub.id })).toMatchObject(found);
  expect(await page({ layer: "WORKSPACE", query: "ÄRZTE", categoryId: category.id })).toMatchObject(found);
  expect(await skills.loadPage(id, { layer: "WORKSPACE" })).toMatchObject({ total: 2, hasCopies: false });

  // These run twice, first against the current endpoint and then through `loadOlderDirectory`,
  // whose ordering, paging and filters must give identical pages. The last one has a category but
  // no layer, so it falls on the personal skills.
  const queries = [
    { pageSize: 3 },
    { page: 9, pageSize: 3 },
    { query: "mine T" },
    { focusId: own[0]?.id, pageSize: 1 },
    { focusId: hub.id },
    { layer: "WORKSPACE", query: "ÄRZTE", categoryId: category.id },
    { categoryId: category.id },
  ] as const;
  const pages = () => Promise.all(queries.map((query) => member.loadPage(id, query)));
  const expected = await pages();
  // A 404 is the sign of a control plane without this endpoint, and it makes the service fall
  // back.
  vi.spyOn(client, "querySkillDirectoryV1").mockRejectedValue({ status: 404 });
  expect(await pages(), "from an older control plane").toEqual(expected);
});

test("a worker's skill is a copy that only its worker reaches", async () => {
  const { skills, plane, scope, workspaceId: id } = await startSkillsService();
  const source = await skills.create(id, "PERSONAL", "pdf", "");
  const workerId = randomUUID();
  const workers = plane.service(workerSkills);
  // Calls the control plane's own service directly, since the desktop service has no way to make
  // such a copy here.
  const owned = workers.copyFromLibrary(scope, workerId, source.id, 1);
  // The source goes first, so what follows proves that the worker has a copy and not a reference.
  await skills.delete(id, source.id, 1);
  expect(workers.get(scope, workerId, owned.id)).toMatchObject({
    agentId: workerId,
    fileCount: 1,
    files: [{ path: "SKILL.md" }],
  });
  // `get` is synchronous, hence the function around it in place of `rejects`.
  expect(() => workers.get(scope, randomUUID(), owned.id)).toThrow("AGENT_SKILL_NOT_FOUND");
  expect((await skills.load(id)).skills).toEqual([]);
  await expect(skills.get(id, owned.id)).rejects.toThrow("KNOWLEDGE_NOT_FOUND");
  // Even with the right worker's id, the desktop user is turned away.
  await expect(skills.downloadDigitalEmployee(id, workerId, owned.id, 1)).rejects.toThrow(
    "AGENT_SKILL_ACCESS_DENIED",
  );
});

// Both settings share one versioned record: the pins make version 1 and the switch version 2, and
// neither may erase the other. Pins keep the order they were saved in.
test("pins and switched-off built-in skills keep each other, for each member", async () => {
  const { skills, join, workspaceId: id } = await startSkillsService();
  await skills.savePinnedSkillKeys(id, ["personal:b", "personal:a"]);
  // The name is trimmed and put in lowercase before it is looked up and stored.
  expect(await skills.updateBuiltinSkillAutoInvocation(id, " Data-Analysis ", false)).toEqual({
    version: 2,
    disabledRuntimeNames: ["data-analysis"],
    pinnedSkillKeys: ["personal:b", "personal:a"],
  });
  await expect(skills.updateBuiltinSkillAutoInvocation(id, "nothing", false)).rejects.toThrow(
    "DESKTOP_BUILTIN_SKILL_UNKNOWN",
  );
  expect(await join("VIEWER").loadPinnedSkillKeys(id)).toEqual([]);
});

test("a session reads a skill in windows and gets one read-only copy, for as long as the skill is enabled", async () => {
  const { skills, workspaceId: id, cacheRoot } = await startSkillsService();
  // Plants two folders, as sessions that ended without a release would leave them. Only the one
  // older than a day may be cleared away, as the last listing shows.
  for (const [name, hours] of [
    ["session-old", 25],
    ["session-new", 23],
  ] as const) {
    await mkdir(path.join(cacheRoot, name));
    // `utimes` takes seconds, so the milliseconds are divided before the hours are subtracted.
    await utimes(path.join(cacheRoot, name), 0, Date.now() / 1000 - hours * 3600);
  }
  const skill = await skills.importUploaded(
    id,
    "PERSONAL",
    skillFolder("sum", "", { "bin/run.py": "0123456789" }),
    "FAIL",
  );
  // The id is sent in capitals and must still match.
  const read = (offset: number, version = 1) =>
    skills.readPersonalForWorkbench(id, skill.id.toUpperCase(), version, "bin/run.py", offset, 6);
  expect(await read(0)).toMatchObject({
    content: "012345",
    hasMore: true,
    nextOffset: 6,
    files: ["SKILL.md", "bin/run.py"],
  });
  // Four of the ten characters are left, fewer than the window of six, so there is no next offset.
  expect(await read(6)).not.toHaveProperty("nextOffset");
  await expect(read(0, 2)).rejects.toThrow("DESKTOP_PERSONAL_SKILL_VERSION_CHANGED");

  const scopeId = randomUUID();
  const materialize = () => skills.materializePersonalForWorkbench(id, scopeId, skill.id, 1);
  // Started together on purpose: both calls must end with the same directory, without one writing
  // over the other's.
  const [first, second] = await Promise.all([materialize(), materialize()]);
  expect(second).toEqual(first);
  const modes = ["bin", "bin/run.py", "SKILL.md"].map(
    async (name) => (await stat(path.join(first.rootPath, name))).mode & 0o777,
  );
  // A directory needs the execute bit to be entered and the script needs it to run; the manifest
  // is only readable. The mask above drops the bits for the file type.
  expect(await Promise.all(modes)).toEqual([0o500, 0o500, 0o400]);
  // The copy is already on disk, but a disabled skill is refused all the same.
  await skills.setPersonalEnabledForWorkbench(id, skill.id, 1, false);
  await expect(materialize()).rejects.toThrow("DESKTOP_PERSONAL_SKILL_SCOPE_DENIED");
  await skills.releasePersonalMaterializations(scopeId);
  expect(await readdir(cacheRoot)).toEqual(["session-new"]);

  // This user may delete hub skills, so the refusal comes from the call, which takes personal ones
  // only.
  const shared = await skills.create(id, "WORKSPACE", "shared", "");
  await expect(skills.deletePersonalForWorkbench(id, shared.id, 1)).rejects.toThrow(
    "DESKTOP_PERSONAL_SKILL_SCOPE_DENIED",
  );
});

test("a connector's skill is served like a personal one", async () => {
  // The content has no manifest header, and it must come through untouched as SKILL.md.
  const connected = { id: randomUUID(), name: "notes", description: "", content: "0123456789" };
  const { skills, workspaceId: id } = await startSkillsService({ connectedSkills: async () => [connected] });
  await skills.create(id, "PERSONAL", "Zebra", "Two\n lines");
  // Sorted by name, with the connector's skill among the user's own. The line break in the
  // description becomes a single space.
  expect(await skills.listPersonalForWorkbench(id)).toMatchObject([
    { name: "notes" },
    { description: "Two lines", enabled: true },
  ]);
  const read = (offset: number) =>
    skills.readPersonalForWorkbench(id, connected.id, 1, "SKILL.md", offset, 5);
  // An offset equal to the length, 10, is the regular end and gives an empty window. At 11 it lies
  // outside the file and is an error.
  expect(await read(10)).toMatchObject({ content: "", hasMore: false });
  await expect(read(11)).rejects.toThrow("DESKTOP_PERSONAL_SKILL_RESOURCE_UNAVAILABLE");
  const { rootPath } = await skills.materializePersonalForWorkbench(id, randomUUID(), connected.id, 1);
  expect(await readFile(path.join(rootPath, "SKILL.md"), "utf8")).toBe(connected.content);
});

test("the cleanup switches off what was idle and has not changed since", async () => {
  const { skills, workspaceId: id, clock } = await startSkillsService();
  // The third skill, "idle", is never touched again, so its result isn't needed.
  const [used, edited] = await Promise.all(
    ["used", "edited", "idle"].map((name) => skills.create(id, "PERSONAL", name, "")),
  );
  const load = () => skills.loadCleanup(id, { page: 9, pageSize: 10 });
  // The first load is what records the skills as seen; idle time counts from here.
  await load();
  // Exactly seven days is not yet idle; one millisecond more is. Page 9 is brought back to 1.
  clock.now = 7 * DAY_MS;
  expect(await load()).toMatchObject({ page: 1, enabledCount: 3, idleCount: 0 });
  clock.now += 1;
  const stale = await load();
  // Reading counts as use, so the selection made just before no longer fits and is refused as a
  // whole.
  await skills.readPersonalForWorkbench(id, used!.id, 1, "SKILL.md", 0, 10);
  await expect(skills.closeIdleSkills(id, stale)).rejects.toThrow("DESKTOP_SKILL_CLEANUP_CHANGED");
  const current = await load();
  // An edit after the selection changes the version, so this skill is retained while the untouched
  // "idle" is switched off.
  await skills.update(id, edited!.id, 1, "edited", "Elsewhere");
  expect(await skills.closeIdleSkills(id, current)).toEqual({ disabledCount: 1, retainedCount: 1 });
  // The edit also ended the idle time of "edited", which leaves two enabled skills and none to
  // clean up.
  expect(await load()).toMatchObject({ enabledCount: 2, idleCount: 0 });
});
