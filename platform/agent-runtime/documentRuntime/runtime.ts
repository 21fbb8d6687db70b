/** The document component manager. It finds what is installed; it installs and downloads nothing. */
import { execFile } from "node:child_process";
import { tmpdir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import {
  officeFamily,
  type DocumentRuntime,
  type OfficeFamily,
} from "@corvane/client-sdk/documents/runtimeContract.ts";
import { windowsPowerShell, windowsProgram } from "@corvane/node/systemPrograms.ts";
import { localOfficeCommandCandidates } from "@corvane/office/officeProgram.ts";

/**
 * Applies to one command at a time. The six registry queries run one after another, so at worst
 * they take 90 seconds together.
 */
const PROBE_TIMEOUT_MS = 15_000;
/**
 * Covers starting the application, opening the file and writing the target. When it runs out, the
 * process is killed and the conversion rejects.
 */
const CONVERSION_TIMEOUT_MS = 60_000;

/**
 * Fragments of PowerShell that exportScript puts into one script. They share its `$application`.
 */
interface Automation {
  /** Those of Microsoft Office come first, then those of WPS. */
  readonly programs: readonly string[];
  /** Where the application lists what is open. */
  readonly opened: string;
  /**
   * Must set `$file`, which the save and close fragments use.
   */
  readonly open: string;
  readonly save: string;
  /**
   * Runs even if saving fails, and before the script counts what is still open: a file left open
   * would keep the application from quitting.
   */
  readonly close: string;
}

/** Nothing asks: for a wrong password, which others ignore, a protected file fails at once. */
const AUTOMATIONS: Readonly<Record<OfficeFamily, Automation>> = {
  text: {
    programs: ["Word.Application", "KWPS.Application"],
    opened: "Documents",
    open: "$application.DisplayAlerts = 0; $file = $application.Documents.Open($env:CORVANE_OFFICE_SOURCE, $false, $true, $false, '-')",
    save: "$file.ExportAsFixedFormat($env:CORVANE_OFFICE_TARGET, 17)",
    close: "$file.Close(0)",
  },
  spreadsheet: {
    programs: ["Excel.Application", "KET.Application"],
    opened: "Workbooks",
    open: "$application.DisplayAlerts = $false; $file = $application.Workbooks.Open($env:CORVANE_OFFICE_SOURCE, 0, $true, 5, '-')",
    save: "$file.ExportAsFixedFormat(0, $env:CORVANE_OFFICE_TARGET)",
    close: "$file.Close($false)",
  },
  presentation: {
    programs: ["PowerPoint.Application", "KWPP.Application"],
    opened: "Presentations",
    open: "$file = $application.Presentations.Open($env:CORVANE_OFFICE_SOURCE, -1, 0, 0)",
    save: "$file.SaveAs($env:CORVANE_OFFICE_TARGET, 32)",
    close: "$file.Close()",
  },
};

/** Paths come through the environment. Macros stay off, and an instance that the user works in keeps running. */
const exportScript = ({ opened, open, save, close }: Automation) => `$ErrorActionPreference = 'Stop'
$application = New-Object -ComObject $env:CORVANE_OFFICE_PROGRAM
$security = $application.AutomationSecurity
$application.AutomationSecurity = 3
try {
  ${open}
  try { ${save} } finally { ${close} }
} finally {
  $application.AutomationSecurity = $security
  if ($application.${opened}.Count -eq 0) { $application.Quit() }
}`;

/**
 * Rejects when a program is missing, exits with an error or times out. The probes below take that
 * as "not installed".
 */
const execute = promisify(execFile);

/**
 * Looks for the COM registration of each program without starting any. The result keeps the order
 * of AUTOMATIONS, on which the choice in convertOfficeWithCom rests.
 */
export const inspectSystemOffice: DocumentRuntime["inspectSystemOffice"] = async () => {
  const applications = [];
  const programs = Object.entries(AUTOMATIONS).flatMap(([family, automation]) =>
    automation.programs.map((progId) => ({ family: family as OfficeFamily, progId })),
  );
  // Elsewhere than on Windows the loop has nothing to go through, and the list stays empty.
  for (const { family, progId } of process.platform === "win32" ? programs : []) {
    const query = execute(windowsProgram("reg.exe"), ["query", `HKCR\\${progId}\\CLSID`], {
      windowsHide: true,
      timeout: PROBE_TIMEOUT_MS,
    });
    // For a key that doesn't exist, reg.exe exits with an error; the catch turns this into
    // undefined and the program is left out.
    if (await query.catch(() => undefined))
      applications.push({ family, automation: "windows-com", progId } as const);
  }
  return { applications };
};

export const convertOfficeWithCom: DocumentRuntime["convertOfficeWithCom"] = async (
  { applications },
  source,
  directory,
  format,
) => {
  const family = officeFamily(path.extname(source));
  // The first match wins, so a WPS program serves only where the Microsoft one of that family was
  // not found.
  const application = applications.find((each) => each.family === family);
  if (!family || !application) throw new Error("DOCUMENT_RUNTIME_OFFICE_UNAVAILABLE");
  // For example, "report.docx" with the format "pdf" becomes "report.pdf" in the directory.
  const target = path.join(directory, `${path.parse(source).name}.${format}`);
  // PowerShell expects an encoded command as Base64 of UTF-16LE text. This also spares the script
  // any quoting on the command line.
  const script = Buffer.from(exportScript(AUTOMATIONS[family]), "utf16le").toString("base64");
  // The given environment replaces the inherited one, hence the spread of process.env. The script
  // stops at its first error, which makes this call reject, so the target's path is returned only
  // after a run without one.
  await execute(windowsPowerShell(), ["-NoProfile", "-NonInteractive", "-EncodedCommand", script], {
    env: {
      ...process.env,
      CORVANE_OFFICE_PROGRAM: application.progId,
      CORVANE_OFFICE_SOURCE: source,
      CORVANE_OFFICE_TARGET: target,
    },
    windowsHide: true,
    timeout: CONVERSION_TIMEOUT_MS,
  });
  return { path: target };
};

export const ensureDocumentRuntime: DocumentRuntime["ensureDocumentRuntime"] = async (
  capability,
  { environment: env, signal },
) => {
  const isPython = capability === "python";
  const pythons = process.platform === "win32" ? ["py", "python"] : ["python3", "python"];
  // Importing venv makes a Python without that module fail the probe. Printing sys.executable
  // gives the real interpreter even when a launcher such as "py" was called.
  const probe = isPython
    ? ["-I", "-X", "utf8", "-c", "import sys, venv; print(sys.executable)"]
    : ["--version"];
  for (const command of isPython ? pythons : localOfficeCommandCandidates(process.platform, env)) {
    // A failed probe yields undefined and the next command is tried. After an abort,
    // throwIfAborted throws instead, which ends the search with the abort's reason.
    const result = await execute(command, probe, {
      env,
      signal,
      cwd: tmpdir(),
      windowsHide: true,
      timeout: PROBE_TIMEOUT_MS,
    }).catch(() => signal?.throwIfAborted());
    if (result) return { executable: isPython ? result.stdout.trim() : command };
  }
  throw new Error(`DOCUMENT_RUNTIME_${capability.toUpperCase()}_UNAVAILABLE`);
};

/**
 * An absent python or office adds no variables, since spreading undefined adds nothing. Those that
 * are added override the same names in the base.
 */
export const documentEnvironment: DocumentRuntime["documentEnvironment"] = (base, python, office) => ({
  ...base,
  ...(python && { CORVANE_AGENTIC_PYTHON_PATH: python.executable, PYTHONUTF8: "1" }),
  ...(office && { CORVANE_LIBREOFFICE_COMMAND: office.executable }),
});
