/*
 * Turns a file into Markdown by running MarkItDown in a separate process. The source is first
 * copied, without its outside links, into a temporary folder, and only the copy reaches the
 * converter. The converter is either the configured command or the first Python interpreter that
 * proves to have the pinned package. Both temporary folders, for the copy and for the working
 * directory, are removed whether or not the run succeeds.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { MAX_MARKDOWN_BYTES } from "@corvane/client-sdk/documents/officeMarkdown.ts";
import { withoutNetwork } from "@corvane/node/withoutNetwork.ts";
import { withoutOutsideLinks } from "@corvane/office/withoutOutsideLinks.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { executeFile } from "../processes/programs.ts";
import { findOnSearchPath } from "../processes/searchPath.ts";

const READY_MARKER = "CORVANE_MARKITDOWN_READY";
/** Only ends what hangs: the package takes seconds to load, on a busy computer many. */
const PROBE_TIMEOUT_MS = 60_000;
const CONVERSION_TIMEOUT_MS = 120_000;
/**
 * Used by the probe and by the conversion, so a package replaced after the probe still fails the
 * assertion.
 */
const IMPORT_PINNED = "import sys, markitdown; assert getattr(markitdown, '__version__', '') == '0.1.5'";

/** It starts in an empty folder: `python -c` would import a `markitdown.py` from the current one. */
async function runConverter(
  command: string,
  args: readonly string[],
  timeout = CONVERSION_TIMEOUT_MS,
): Promise<string> {
  const cwd = await mkdtemp(path.join(tmpdir(), "corvane-markitdown-"));
  try {
    const env = { ...withoutNetwork(process.env), PYTHONIOENCODING: "utf-8:strict", PYTHONUTF8: "1" };
    // Output above `maxBuffer` ends the run with an error, so text cut short is never returned.
    const limits = { timeout, killSignal: "SIGKILL", maxBuffer: MAX_MARKDOWN_BYTES } as const;
    const { stdout } = await executeFile(command, args, {
      ...limits,
      cwd,
      env,
      encoding: "buffer",
      windowsHide: true,
    });
    // Bytes were requested for this: a fatal decoder rejects invalid UTF-8, where a plain string
    // would hide it behind replacement characters.
    return new TextDecoder("utf-8", { fatal: true }).decode(stdout);
  } finally {
    await rm(cwd, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** A machine without a suitable interpreter is probed once, too. */
const interpreter = lazy(async () => {
  const candidates =
    process.platform === "win32" ? [["py.exe", "-3"], ["python.exe"]] : [["python3"], ["python"]];
  for (const [name = "", ...leading] of candidates) {
    const command = await findOnSearchPath(name);
    // Anything but the exact marker, be it a failed import, another version or a timeout, moves on
    // to the next candidate.
    const probe = [...leading, "-c", `${IMPORT_PINNED}; sys.stdout.write('${READY_MARKER}')`];
    if (command && (await runConverter(command, probe, PROBE_TIMEOUT_MS).catch(() => "")) === READY_MARKER)
      return { command, leading };
  }
  return undefined;
});

async function convertFile(file: string): Promise<string> {
  // A configured command gets the file as its only argument and skips the interpreter search and
  // version check.
  const configured = process.env["CORVANE_MARKITDOWN_COMMAND"]?.trim();
  if (configured) return runConverter(configured, [file]);
  const python = await interpreter.load();
  if (!python) throw new Error("DESKTOP_PERSONAL_WIKI_MARKITDOWN_UNAVAILABLE");
  const script = `${IMPORT_PINNED}; sys.stdout.write(markitdown.MarkItDown().convert(sys.argv[1]).text_content)`;
  return runConverter(python.command, [...python.leading, "-c", script, file]);
}

export async function runPinnedMarkItDown(source: string): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-markitdown-"));
  try {
    // The extension is kept in lower case and the name is dropped: "Report.XLSX" becomes
    // "source.xlsx".
    const copy = path.join(folder, `source${path.extname(source).toLowerCase()}`);
    await writeFile(copy, await withoutOutsideLinks(await readFile(source)), { mode: 0o600 });
    return await convertFile(copy);
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
