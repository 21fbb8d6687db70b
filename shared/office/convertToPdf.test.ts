/*
 * Checks the conversion of office documents without LibreOffice: most tests pass a fake `execute`
 * that reads the arguments and the working folder it is given and writes there the `source` file
 * that the program would leave. What the fake records shows which commands ran and on what input.
 * Running conversions and absent commands are remembered for the whole module, but under keys that
 * hold a number for each fake, so tests don't see each other's results. Only the converter that
 * hangs is a real process.
 */
import { existsSync } from "node:fs";
import { mkdtemp, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { convertLegacyOfficeDocument, convertLocalOfficeDocumentToPdf } from "./convertToPdf.ts";
import {
  OFFICE_SETTINGS,
  localOfficeCommandCandidates,
  localOfficeInvocation,
  runOffice,
} from "./officeProgram.ts";

const word = (text: string) => ({ bytes: Buffer.from(text), mediaType: "Application/MSWord; a=b" });

test("candidates are tried in order, absent ones are remembered, and nothing stays behind", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const runs: string[] = [];
  const folders = new Set<string>();
  const execute: typeof runOffice = async (command, args, { cwd, env }) => {
    runs.push(command);
    // The conversion before this one has ended.
    expect([...folders.add(cwd)].filter((folder) => existsSync(folder))).toEqual([cwd]);
    // Only ENOENT marks a command as absent. The rubbish of `bad` lacks the "%PDF-" that a result
    // must begin with, so the next command gets its turn, but `bad` is tried again for each
    // document.
    if (command === "absent") throw Object.assign(new Error(), { code: "ENOENT" });
    const pdf = `%PDF-${await readFile(args.at(-1)!, "utf8")} ${env["https_proxy"]} ${env["NO_PROXY"]} ${env["LANG"]}`;
    await writeFile(path.join(cwd, "source.pdf"), command === "good" ? pdf : "rubbish");
  };
  const options = {
    commands: ["absent", "bad", "good"],
    env: { https_proxy: "a", NO_PROXY: "*", LANG: "C" },
    platform: "linux",
    execute,
  };
  const convert = async (text: string) =>
    new TextDecoder().decode(await convertLocalOfficeDocumentToPdf(word(text), options));

  const offline = "http://127.0.0.1:1 undefined C";
  // The second "a" joins the conversion that is pending for the first, so three requests make two
  // conversions.
  expect(await Promise.all(["a", "a", "b"].map(convert))).toEqual([
    `%PDF-a ${offline}`,
    `%PDF-a ${offline}`,
    `%PDF-b ${offline}`,
  ]);
  expect(
    await convertLocalOfficeDocumentToPdf({ ...word("a"), mediaType: "text/plain" }, options),
  ).toBeUndefined();
  vi.advanceTimersByTime(30_000);
  await convert("a");
  // The first "a" runs all three, "b" skips `absent`, and the last "a" runs all three again, since
  // finished results aren't kept.
  expect(runs.join()).toBe("absent,bad,good,bad,good,absent,bad,good");
  expect([...folders].some((folder) => existsSync(folder))).toBe(false);
});

test("a document may load nothing, and neither it nor the program may fill the memory", async () => {
  const docx = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";
  const execute = vi.fn<typeof runOffice>(async (_command, _args, { cwd }) => {
    const settings = await readFile(path.join(cwd, "profile/user/registrymodifications.xcu"), "utf8");
    expect(settings).toBe(OFFICE_SETTINGS);
    await writeFile(path.join(cwd, "source.pdf"), "%PDF-");
  });
  const convert = async (size: number) => {
    const bytes = await writeZip([{ name: "word/document.xml", content: new Uint8Array(size) }]);
    return convertLocalOfficeDocumentToPdf({ bytes, mediaType: docx }, { commands: ["office"], execute });
  };
  expect(await convert(1024)).toBeDefined();
  // 65 MiB of zeros pack into almost nothing, so the growth passes the limit of 64 MiB and
  // `execute` isn't reached.
  expect(await convert(65 * 1024 * 1024)).toBeUndefined();
  expect(execute).toHaveBeenCalledOnce();
});

test("a web page that is called a Word document becomes one", async () => {
  const execute = vi.fn<typeof runOffice>(async (_command, args, { cwd }) => {
    // Output appears only with the page filter, so the plain words below, which get no filter, end
    // with nothing.
    const isStored = args.includes("--infilter=HTML (StarWriter)");
    if (isStored) await writeFile(path.join(cwd, "source.docx"), "PK");
  });
  const options = { commands: ["office"], execute };
  expect(await convertLegacyOfficeDocument(word("<html><p>条款"), options)).toBeDefined();
  expect(await convertLegacyOfficeDocument(word("条款"), options)).toBeUndefined();
});

test("a list or a page that is called a workbook keeps its letters, amounts and long numbers", async () => {
  const given: string[] = [];
  const execute = vi.fn<typeof runOffice>(async (_command, args, { cwd }) => {
    const [filter = ""] = args.filter((each) => each.startsWith("--infilter"));
    given.push(filter.slice(0, 55), await readFile(args.at(-1)!, "utf8"));
    await writeFile(path.join(cwd, "source.xlsx"), "PK");
  });
  const convert = (bytes: Uint8Array) =>
    convertLegacyOfficeDocument(
      { bytes, mediaType: "application/vnd.ms-excel" },
      { commands: ["office"], execute },
    );
  // Tab and comma each part this line into two cells; in a tie the tab wins, being tried first,
  // hence the 9 in the filter.
  const list = "Größe\t47,060.75\n";
  await convert(Buffer.from(list, "latin1"));
  await convert(Buffer.from(`\uFEFF${list}`, "utf16le"));
  await convert(Buffer.from("\xd0\xcf\x11\xe0\0", "latin1"));
  await convert(Buffer.from("<html><TABLE><TR><TD>6222021234567890123</TD></TR></TABLE></html>"));
  const asTexts = "--infilter=Text - txt - csv (StarCalc):9,34,76,1,1/2/2/";
  // The number has 19 digits, more than a double keeps exactly, so the attribute marks its cell as
  // text.
  const page = expect.stringContaining('<TD sdnum="1033;0;@">6222021234567890123</TD>');
  expect(given).toEqual([asTexts, list, asTexts, list, "", expect.anything(), "", page]);
});

test("the redaction engine starts the program with the same settings", async () => {
  // Both hold their own copy of the settings, so a change to one must be made in the other, to the
  // letter.
  const engine = "../../platform/redaction-engine/engine/src/desensitization_engine/conversion.py";
  expect(await readFile(path.join(import.meta.dirname, engine), "utf8")).toContain(OFFICE_SETTINGS);
});

test("an installation that fails is not tried again under its other names", async () => {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-test-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const program = path.join(folder, "office");
  await writeFile(program, "");
  await symlink(program, path.join(folder, "alias"));
  const execute = vi.fn<typeof runOffice>().mockRejectedValue(new Error());
  // The link and the bare name found through PATH lead to the same file, so only the first is run;
  // `other` resolves to something else.
  const commands = [program, path.join(folder, "alias"), "alias", "other"];
  await convertLocalOfficeDocumentToPdf(word("a"), { commands, env: { PATH: folder }, execute });
  expect(execute.mock.calls.map(([command]) => command)).toEqual([program, "other"]);
});

test("a converter that hangs is killed with everything that it started", async () => {
  const cwd = await mkdtemp(path.join(tmpdir(), "corvane-test-"));
  onTestFinished(() => rm(cwd, { recursive: true }));
  // `setImmediate` stays real for the loop below, while the limit of 45 seconds can be reached at
  // once.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const run = runOffice("sh", ["-c", "(while :; do echo >> beat; sleep 0.01; done) & echo $! > pid; wait"], {
    cwd,
    env: process.env,
    platform: "linux",
    timeout: 45_000,
  });
  while (!existsSync(path.join(cwd, "pid")) || !existsSync(path.join(cwd, "beat")))
    await new Promise(setImmediate);
  vi.advanceTimersByTime(45_000);
  // The checks below wait for real time: a loop still alive would write `beat` again within 100
  // milliseconds.
  vi.useRealTimers();
  await expect(run).rejects.toThrow("OFFICE_CONVERTER_FAILED");
  // Where nobody reaps orphans, a dead process keeps its number: see that it has stopped working.
  await vi.waitFor(async () => {
    await rm(path.join(cwd, "beat"), { force: true });
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(existsSync(path.join(cwd, "beat"))).toBe(false);
  });
});

test("each system has its own candidates, and macOS starts them hidden", () => {
  const env = {
    CORVANE_FILES_PREVIEW_OFFICE_COMMAND: "a\nb",
    CORVANE_LIBREOFFICE_COMMAND: " /my office ",
    ProgramFiles: "C:\\P",
  };
  expect(localOfficeCommandCandidates("win32", env).slice(0, 2)).toEqual([
    "/my office",
    "C:\\P\\LibreOffice\\program\\soffice.com",
  ]);
  const [installed, ...others] = localOfficeCommandCandidates("darwin", {});
  expect(others).not.toContain("soffice");
  // -W makes `open` wait until the program ends; without it the result would be looked for too
  // early.
  expect(localOfficeInvocation(installed!, ["x"], "darwin").args.join(" ")).toBe(
    "-W -n -j -g -a /Applications/LibreOffice.app --args x",
  );
});
