/*
 * Tests how work messages are copied: the service itself, the HTML that Windows expects, the
 * helper process that writes, and the reading of files that an agent attaches. `open` builds a
 * service for Linux with fakes for the clipboard, the pictures and the attachments, any of which a
 * test may replace. The files are real and lie in a folder that is made before each test and
 * removed after it.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WorkMessageCopy } from "../../../shared/groupChats/clipboardRequests.ts";
import { readWorkMessageAttachment } from "../workMessageFile.ts";
import { NativeClipboardError, writeNativeClipboard } from "./nativeWrite.ts";
import { DesktopWorkMessageClipboard, type WorkMessageClipboardOptions } from "./service.ts";
import { windowsClipboardHtml, type WindowsClipboardPayload } from "./windows.ts";

const WORKSPACE = "11111111-1111-4111-8111-111111111111";
const FILE = "22222222-2222-4222-8222-222222222222";

let root: string;
beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), "copies-"));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * The default length fits the 4 bytes of "data" that `open` serves. Any other length makes the
 * copy fail.
 */
const file = (fileName: string, mediaType = "application/pdf", length = 4) => ({
  id: FILE,
  fileName,
  mediaType,
  length,
});
/**
 * The scope must be the workspace that is passed to `write`, or the copy is refused.
 */
const copyOf = (text: string, ...attachments: ReturnType<typeof file>[]): WorkMessageCopy => ({
  content: { scope: WORKSPACE, attachments },
  text,
  html: `<div lang=""><p>${text}</p></div>`,
});

/**
 * Changes come last and win. A test that replaces `clipboard` or `report` must watch its own
 * function, since the returned mock is then not called.
 */
function open(change: Partial<WorkMessageClipboardOptions> = {}) {
  const write = vi.fn<WorkMessageClipboardOptions["clipboard"]["write"]>(async () => {});
  const report = vi.fn<WorkMessageClipboardOptions["report"]>();
  const clipboard = new DesktopWorkMessageClipboard({
    root,
    platform: "linux",
    clipboard: { write, readHtml: async () => "" },
    images: { toPng: async () => new Uint8Array([1, 2, 3]) },
    readAttachment: async () => new Response("data"),
    report,
    ...change,
  });
  return { clipboard, write, report };
}

test("one write brings text, formatting and picture; files that can't come along are reported", async () => {
  const { clipboard, write } = open();
  expect(await clipboard.write(WORKSPACE, copyOf("Plan", file('a"<b.png', "image/png")))).toBe("complete");
  // The substitute makes the comparison fail with a clear difference when nothing was written.
  const [{ text, html, png }] = write.mock.calls[0] ?? [{ text: "", html: "" }];
  expect({ text, png }).toEqual({ text: "Plan", png: new Uint8Array([1, 2, 3]) });
  // The quote and the bracket in the file name must be escaped within the attribute. `AQID` is the
  // bytes 1, 2 and 3 in base64.
  expect(html).toMatch(
    /^<div data-corvane-clipboard-cache="message-\w+" lang=""><p>Plan<\/p><p><img src="data:image\/png;base64,AQID" alt="a&quot;&lt;b.png"><\/p><\/div>$/,
  );
  // A PDF has no place in what is written here, so the result says that the attachment works only
  // inside the application.
  expect(await clipboard.write(WORKSPACE, copyOf("Plan", file("plan.pdf")))).toBe("internal-attachments");
});

test("on Windows the files travel by path, two of one name apart, and stay until the next copy", async () => {
  const copies: WindowsClipboardPayload[] = [];
  const writeWindows = async (payload: WindowsClipboardPayload) => void copies.push(payload);
  const { clipboard } = open({ platform: "win32", writeWindows });
  // The clipboard's file list can't be read here.
  vi.spyOn(clipboard, "initializeCache").mockResolvedValue();
  await clipboard.write(WORKSPACE, copyOf("1", file("a.png", "IMAGE/PNG"), file("a.png", "image/png")));
  const [first] = copies;
  // The folder's random name is cut off together with the separator after it, whichever the system
  // uses. What remains shows that a numbered folder for each file keeps equal names apart.
  expect(first?.paths.map((each) => path.relative(root, each).replace(/^message-\w+./, ""))).toEqual([
    path.join("0", "a.png"),
    path.join("1", "a.png"),
  ]);
  // Neither of two pictures is chosen as the one to paste. The single picture of the next copy is
  // given both as a file and as the picture.
  expect(first?.imagePath).toBeUndefined();
  expect(readFileSync(first?.paths[1] ?? "", "utf8")).toBe("data");
  await clipboard.write(WORKSPACE, copyOf("2", file("b.png", "image/png")));
  expect(copies[1]?.imagePath).toBe(copies[1]?.paths[0]);
  // The second copy has removed the folder of the first.
  expect(existsSync(first?.paths[0] ?? "")).toBe(false);
});

test("the latest copy wins, and a failed one leaves nothing but a report without contents", async () => {
  // The first read hangs until the test resolves it, and later reads answer at once. This lets the
  // second copy overtake the first.
  const slow = Promise.withResolvers<Response>();
  const readAttachment = vi.fn(async () => new Response("data")).mockReturnValueOnce(slow.promise);
  const { clipboard, write, report } = open({ readAttachment });
  const overtaken = clipboard.write(WORKSPACE, copyOf("old", file("old.pdf")));
  // The first copy must have begun to read, or there would be nothing under way to overtake.
  await vi.waitFor(() => expect(readAttachment).toHaveBeenCalled());
  await clipboard.write(WORKSPACE, copyOf("new"));
  slow.resolve(new Response("data"));
  // An overtaken copy does not fail, but it must not write its old text over the newer one.
  expect(await overtaken).toBe("internal-attachments");
  expect(write.mock.calls.map(([{ text }]) => text)).toEqual(["new"]);

  // Declares 5 bytes where 4 arrive.
  const short = copyOf("secret", file("secret.pdf", "application/pdf", 5));
  await expect(clipboard.write(WORKSPACE, short)).rejects.toThrow("WORK_MESSAGE_CLIPBOARD_FILE_UNAVAILABLE");
  expect(readdirSync(root)).toHaveLength(1);
  const message = report.mock.calls[0]?.[0].message ?? "";
  expect(JSON.parse(message)).toMatchObject({
    phase: "attachment-length",
    expectedLength: 5,
    actualLength: 4,
  });
  // The word is in both the text and the file name, so one check covers both.
  expect(message).not.toContain("secret");
  // The scope is a valid id, but not that of the workspace that asks.
  const foreign = { ...short, content: { ...short.content, scope: FILE } };
  await expect(clipboard.write(WORKSPACE, foreign)).rejects.toThrow("WORK_MESSAGE_CLIPBOARD_INVALID");
});

test("a start removes copies that the clipboard no longer holds, and nothing else", async () => {
  // One folder that the clipboard still names, one that it does not, and one without the prefix of
  // copies.
  for (const name of ["message-kept", "message-gone", "notes"]) mkdirSync(path.join(root, name));
  const readHtml = async () => '<div data-corvane-clipboard-cache="message-kept" lang="">';
  const { clipboard } = open({ clipboard: { write: async () => {}, readHtml } });
  await clipboard.initializeCache();
  expect(readdirSync(root)).toEqual(["message-kept", "notes"]);
  // The folder above the root is not a copy, and removing it must be refused.
  await expect(clipboard.removeDirectory(path.dirname(root))).rejects.toThrow("CACHE_INVALID");
});

test("Windows gets offsets in bytes", () => {
  // The letter é takes two bytes in UTF-8, so the fragment has 3 + 2 + 4 = 9 bytes, from 137 to
  // 146. Counted in characters it would end one too early.
  const html = windowsClipboardHtml("<p>é</p>");
  expect(html).toContain(
    "StartHTML:0000000105\r\nEndHTML:0000000178\r\nStartFragment:0000000137\r\nEndFragment:0000000146",
  );
  expect(Buffer.from(html).subarray(137, 146).toString()).toBe("<p>é</p>");
});

test("a helper's failure names its step", async () => {
  // Node itself plays the helper. The line that names the step stands between noise and 9000
  // further characters, and must be found all the same.
  const script = `process.stdin.resume().on("end", () => {
    process.stderr.write("noise\\nCVN_CLIPBOARD_FAILURE=FILE_URL_WRITE:Error:-4\\n" + "x".repeat(9000));
    process.exitCode = 3;
  })`;
  // Turns the rejection into a value, so that its class and its details can both be checked.
  const failure = await writeNativeClipboard(process.execPath, ["-e", script], { text: "a" }).catch(
    (error: unknown) => error,
  );
  expect(failure).toBeInstanceOf(NativeClipboardError);
  expect(failure).toMatchObject({
    message: "WORK_MESSAGE_CLIPBOARD_WRITE_FAILED",
    details: { exitCode: 3, signal: null, stage: "FILE_URL_WRITE", kind: "Error", errorNumber: -4 },
  });
});

test("an agent attaches files of its own folder only", async () => {
  const folder = path.join(root, "session");
  mkdirSync(folder);
  writeFileSync(path.join(folder, "report.txt"), "done");
  // The link lies in the folder but leads out of it, so a check of its path alone would let it
  // pass.
  symlinkSync("/etc/hostname", path.join(folder, "link"));
  expect(await readWorkMessageAttachment(folder, "report.txt")).toMatchObject({ fileName: "report.txt" });
  // A link to the outside, the folder itself and an absolute path.
  for (const outside of ["link", ".", "/etc/hostname"])
    await expect(readWorkMessageAttachment(folder, outside)).rejects.toThrow(
      "WORKBENCH_RESOURCE_SCOPE_DENIED",
    );
});
