/*
 * Runs the development input service against a real git repository in a temporary folder, with the
 * real command in a child process. Folder choice, identity, redaction and upload are fakes that
 * `setUp` builds around one mutable `state`. The tests follow a package from preview through
 * upload to the agent's copy, and from there back to the user's repository as a patch. Within a
 * test the order matters, because later steps build on files, patches and state left by earlier
 * ones.
 */
import { execFileSync } from "node:child_process";
import { hash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { parseDevelopmentPackage } from "@corvane/client-sdk/quickCreate/developmentPackage.ts";
import { expect, test } from "vitest";
import { unpackRepository } from "../../../platform/host-program/execution/repository.ts";
import { writeChanges } from "../../../platform/host-program/execution/repositoryChanges.ts";
import { configureDesensitizationPreparation } from "../../main/desensitization/gateway.ts";
import { createDesktopDevelopmentInputService } from "../../main/developmentInput/service.ts";
import type { WorkbenchIdentity } from "../../main/identity/auth/authService.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { developmentCommand } from "./developmentCommand.ts";
import { readScanFiles } from "./developmentPackage.ts";

const INVALID = "WORK_DEVELOPMENT_INPUT_INVALID";
const script = path.resolve(import.meta.dirname, "../../../platform/agent-runtime/worktree/main.ts");

async function setUp() {
  const outside = await temporaryFolder();
  // The folder's name matters: the preview is expected to give `shop` as the repository's
  // reference.
  const root = path.join(outside, "shop");
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    // The executable mode lets the hooks written below run, and gives `run.sh` a mode that the
    // last test can take away.
    writeFileSync(path.join(root, name), text, { mode: 0o755 });
  };
  // Name and email are passed with each call, so commits work on a machine without a git identity.
  const git = (...values: string[]) =>
    execFileSync("git", ["-C", root, "-c", "user.name=Lin", "-c", "user.email=lin@example.com", ...values]);
  // `.env` is ignored through `.gitignore`, so `git add .` leaves it out and the first commit
  // holds the other three files.
  const files = { "src/main.py": "print(1)\n", "old.md": "old\n", ".gitignore": ".env\n", ".env": "KEY=1\n" };
  for (const [name, text] of Object.entries(files)) write(name, text);
  git("init", "-q");
  git("add", ".");
  git("commit", "-qm", "First");

  // The fakes read this object at the time of each call, so a test can change the login, the
  // folder or the redaction between preparing and uploading.
  const state = { login: "first", picked: root, redacts: false };
  configureDesensitizationPreparation({
    prepare: async (_workspaceId, file) => file,
    prepareBatch: async (_workspaceId, inputs) =>
      inputs.map((file) => (state.redacts ? { ...file, bytes: Buffer.from("***") } : file)),
  });
  const uploads: DesensitizationFile[] = [];
  const service = createDesktopDevelopmentInputService({
    directories: {
      pickAndApprove: async () => ({ path: state.picked, bookmark: "b" }),
      authorizeDirectory: async (folder) => folder,
    },
    identity: {
      loadWorkbenchIdentity: async () =>
        ({
          actorId: "a",
          currentWorkspaceId: "w",
          workspaces: [{ id: "w", tenantId: "t" }],
          loginSessionId: state.login,
        }) as unknown as WorkbenchIdentity,
    },
    command: developmentCommand(process.execPath, script, process.env),
    readScanFiles,
    // `push` returns the new length, so the first upload gets `file-1`, and a second real upload
    // would show itself as `file-2`.
    uploadAttachment: async (_workspaceId, _workItemId, file) => ({ id: `file-${uploads.push(file)}` }),
  });
  const prepare = async () => (await service.prepare("w")) ?? expect.unreachable();
  return { outside, root, write, git, state, service, prepare, uploads };
}

test("a foreign repository runs nothing of its own, and only its files reach the agent", async () => {
  const { outside, root, write, git, service, prepare, uploads } = await setUp();
  // Whatever starts this script leaves a file named `ran` in the outer folder, which is what the
  // test looks for after preparing and uploading.
  const trap = `#!/bin/sh\ntouch '${outside}/ran'\n`;
  for (const hook of ["trap", "post-index-change", "reference-transaction", "post-checkout"])
    write(`.git/hooks/${hook}`, trap);
  // These settings make git start a program of the repository's choice. The filter needs the
  // attributes line below as well, which assigns it to every path. After that the test calls no
  // git itself, so `ran` could only come from the code under test.
  for (const key of ["core.fsmonitor", "filter.trap.clean", "diff.external", "core.pager"])
    git("config", key, path.join(root, ".git/hooks/trap"));
  write(".git/info/attributes", "* filter=trap\n");
  write("src/main.py", "print(2)\n");
  write("new.txt", "new");
  rmSync(path.join(root, "old.md"));
  writeFileSync(path.join(outside, "secret"), "secret");
  // The link leads to a file outside the repository. Following it would bring the content of
  // `secret` into the package.
  symlinkSync(path.join(outside, "secret"), path.join(root, "link"));

  const { preparationId, preview } = await prepare();
  // The three files are `.gitignore`, `new.txt` and `src/main.py`, the same that the unpacked copy
  // holds further down.
  expect(preview).toMatchObject({ repositoryRef: "shop", fileCount: 3, skippedCount: 1 });
  expect(preview.changes.map(({ kind, path: name }) => `${kind} ${name}`)).toEqual([
    "ADDED new.txt",
    "MODIFIED src/main.py",
    "DELETED old.md",
  ]);
  // Both flags must be true; either one alone is refused, and nothing has been uploaded by then.
  await expect(service.upload("w", "item", preparationId, false, true)).rejects.toThrow(INVALID);
  await expect(service.upload("w", "item", preparationId, true, false)).rejects.toThrow(INVALID);
  const upload = () => service.upload("w", "item", preparationId, true, true);
  // Two uploads at once share one result: both get `file-1`. After that the preparation belongs to
  // `item`, and another work item is refused.
  expect(await Promise.all([upload(), upload()])).toMatchObject([
    { inputFileId: "file-1" },
    { inputFileId: "file-1" },
  ]);
  await expect(service.upload("w", "other", preparationId, true, true)).rejects.toThrow(
    "WORK_EXECUTION_INTENT_CONFLICT",
  );
  expect(existsSync(path.join(outside, "ran"))).toBe(false);

  const { fileName, bytes } = uploads[0] ?? expect.unreachable();
  const input = { fileId: "f", fileName, path: path.join(outside, fileName), sha256: hash("sha256", bytes) };
  writeFileSync(input.path, bytes);
  const scanned = await readScanFiles(input.path);
  // The scan covers the new contents first and then the old ones of changed or deleted files, so
  // `src/main.py` appears twice. The unchanged `.gitignore` appears once, with `.txt` added
  // because its name has no known media type.
  expect(scanned.map((file) => `${file.fileName}: ${Buffer.from(file.bytes).toString().trim()}`)).toEqual([
    ".gitignore.txt: .env",
    "new.txt: new",
    "src/main.py: print(2)",
    "old.md: old",
    "src/main.py: print(1)",
  ]);
  await unpackRepository([input], root);
  // The copy shows the working state: the deleted `old.md`, the link and the ignored `.env` are
  // absent, and there is no `.git` folder.
  expect(readdirSync(path.join(root, "repository"))).toEqual([".gitignore", "new.txt", "src"]);
  expect(readFileSync(path.join(root, "repository/src/main.py"), "utf8")).toBe("print(2)\n");
  // Each name replaces `new.txt` in an otherwise unchanged package: a way out of the folder, an
  // absolute path, git's own folder in other letter case, and a backslash. The last literal puts
  // two backslashes into the text, which is how JSON writes one.
  for (const name of ["../escape", "/etc/passwd", ".GIT/hooks/pre-commit", "a\\\\b"]) {
    expect(() =>
      parseDevelopmentPackage(Buffer.from(Buffer.from(bytes).toString().replace("new.txt", name))),
    ).toThrow(INVALID);
  }
});

test("nothing is uploaded that the user has not seen, or that redaction would change", async () => {
  const { root, write, state, service, prepare, uploads } = await setUp();
  const { preparationId } = await prepare();
  const upload = () => service.upload("w", "item", preparationId, true, true);
  state.redacts = true;
  await expect(upload()).rejects.toThrow("WORK_DEVELOPMENT_SOURCE_REDACTION_REQUIRED");
  // Redaction is switched off again so that the changed login is the only cause left for the
  // refusal. The next step restores the login for the same reason, since both refusals carry the
  // same code.
  Object.assign(state, { redacts: false, login: "second" });
  await expect(upload()).rejects.toThrow(INVALID);
  state.login = "first";
  write("later.txt", "later");
  await expect(upload()).rejects.toThrow(INVALID);
  // A folder inside the repository is refused already when preparing; only its root was accepted
  // before.
  state.picked = path.join(root, "src");
  await expect(prepare()).rejects.toThrow(INVALID);
  expect(uploads).toEqual([]);
});

test("the agent's changes apply to the user's repository as a patch", async () => {
  const { outside, root, write, git, service, prepare, uploads } = await setUp();
  write("venv/kept.cfg", "one\r\ntwo\r\n");
  write("run.sh", "ls");
  await service.upload("w", "item", (await prepare()).preparationId, true, true);
  const { fileName, bytes } = uploads[0] ?? expect.unreachable();
  const input = { fileId: "f", fileName, path: path.join(outside, fileName), sha256: hash("sha256", bytes) };
  writeFileSync(input.path, bytes);
  const workspace = path.join(outside, "workspace");
  mkdirSync(workspace);
  const repository = (await unpackRepository([input], workspace)) ?? expect.unreachable();
  const patch = path.join(outside, "changes.patch");
  // An untouched copy must give no changes, or the later patches would contain differences that
  // the agent never made.
  expect((await writeChanges(repository, patch)).size).toBe(0);

  // Each entry is a hard case for a patch: a last line without a line break, Windows line ends, a
  // name that git would quote, a file without content, and binary data. The picture's first byte
  // is 0, which makes git treat it as binary; index 16 gives 256 % 251 = 5.
  const delivered = {
    "src/main.py": "print(1)\nprint(2)",
    "venv/kept.cfg": "one\r\nthree\r\n",
    '.github/报告 "2".yml': "on: push\n",
    "docs/empty": "",
    "docs/logo.png": Buffer.from(Array.from({ length: 700 }, (_, index) => (index * index) % 251)),
  };
  // These are written into the copy like the others but must not reach the patch. The list of
  // changed names near the end would show them.
  const withheld = { ".env": "KEY=2\n", ".git/config": "", "node_modules/a.js": "" };
  const inCopy = (name: string) => path.join(repository.folder, name);
  for (const [name, content] of Object.entries({ ...delivered, ...withheld })) {
    mkdirSync(path.dirname(inCopy(name)), { recursive: true });
    writeFileSync(inCopy(name), content);
  }
  rmSync(inCopy("old.md"));
  // The content stays `ls`, so `run.sh` gets into the patch through its mode alone.
  chmodSync(inCopy("run.sh"), 0o644);
  symlinkSync(input.path, inCopy("link"));
  await writeChanges(repository, patch);

  const next = path.join(outside, "next/workspace");
  mkdirSync(next, { recursive: true });
  const earlier = { fileId: "p", fileName: path.basename(patch), path: patch, sha256: "" };
  // Both rounds use the same folder: the first fills it, the second finds it filled. Each must
  // give the same tree and a byte-identical patch, so the earlier changes are neither lost nor
  // applied twice.
  for (const _start of ["first", "resumed"]) {
    const again = (await unpackRepository([input, earlier], next)) ?? expect.unreachable();
    expect(existsSync(path.join(again.folder, "old.md"))).toBe(false);
    expect(again.digests.get(path.join(again.folder, "docs/logo.png"))).toBe(
      hash("sha256", delivered["docs/logo.png"]),
    );
    await writeChanges(again, `${patch}.next`);
    expect(readFileSync(`${patch}.next`)).toEqual(readFileSync(patch));
  }

  // Its user attaches the repository anew while an agent that has begun with these changes waits for an answer.
  const newer = { ...input, fileId: "n", path: path.join(outside, "newer.json"), sha256: "" };
  // `newer.json` is never written, so the result can't come from its content. Changes now count
  // from the state with the earlier patch applied, which is why the own patch starts out empty.
  const goesOn = (await unpackRepository([input, earlier, newer], next)) ?? expect.unreachable();
  const ownPatch = `${patch}.own`;
  expect((await writeChanges(goesOn, ownPatch)).size).toBe(0);
  writeFileSync(path.join(goesOn.folder, "src/main.py"), "print(3)");
  expect([...(await writeChanges(goesOn, ownPatch))]).toEqual([path.join(goesOn.folder, "src/main.py")]);

  // Of two other agents who worked at the same time, the later one has changed a file that this one has changed, too.
  const others = [];
  for (const [name, changed] of [
    ["a", "run.sh"],
    ["b", "src/main.py"],
  ] as const) {
    const place = path.join(outside, name);
    mkdirSync(path.join(place, "workspace"), { recursive: true });
    const copy = (await unpackRepository([input], path.join(place, "workspace"))) ?? expect.unreachable();
    writeFileSync(path.join(copy.folder, changed), name);
    const file = path.join(place, `${name}-changes.patch`);
    await writeChanges(copy, file);
    others.push({ ...earlier, path: file });
  }
  const last = path.join(outside, "last/workspace");
  mkdirSync(last, { recursive: true });
  // The order of the inputs decides: a's and b's patches come first, so `src/main.py` already
  // holds `b` when the third patch expects `print(1)`. That third one is reported as not fitting,
  // and the other two stay in effect.
  const whole = (await unpackRepository([input, ...others, earlier], last)) ?? expect.unreachable();
  expect(readFileSync(path.join(whole.folder, "run.sh"), "utf8")).toBe("a");
  expect(readFileSync(path.join(whole.folder, "src/main.py"), "utf8")).toBe("b");
  expect(whole.earlierChanges?.unfitting).toEqual([path.basename(patch)]);

  // The commit puts `run.sh` and `venv/kept.cfg` into the index, where the patch expects them;
  // `--index` also demands that index and working files agree.
  git("add", ".");
  git("commit", "-qm", "Second");
  git("apply", "--index", "--whitespace=nowarn", patch);
  for (const [name, content] of Object.entries(delivered))
    expect(readFileSync(path.join(root, name))).toEqual(Buffer.from(content));
  // With `-z` git separates names by a null character and doesn't quote them, so the name with
  // quotation marks compares as it is. The filter drops the empty piece after the last separator.
  const changed = git("diff", "--cached", "--name-only", "-z").toString().split("\0").filter(Boolean);
  expect(changed).toEqual([...Object.keys(delivered), "old.md", "run.sh"].toSorted());
  // This patch fits only on top of the first one, because it was made from a copy that already had
  // those changes.
  git("apply", ownPatch);
  expect(readFileSync(path.join(root, "src/main.py"), "utf8")).toBe("print(3)");
});
