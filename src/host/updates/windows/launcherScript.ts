/*
 * Writes the PowerShell text that starts the installation helper and reads from its output what
 * became of the helper. The commands are nested: the helper's arguments are quoted, the whole is
 * encoded, and the launcher gives it to a second PowerShell. The launcher then waits for the
 * hand-off file, the helper's end, the deadline or a decision. Its printed lines and the patterns
 * of the reader must agree, or a failure loses its explanation.
 */
import { encodePowerShell, powerShellLiteral } from "../../processes/powerShell.ts";

/** Access disabled by policy, as Windows numbers it. */
export const WINDOWS_HELPER_POLICY_ERROR_CODES: readonly number[] = [786, 1260];

/** Output in UTF-8 without a byte-order mark, and without progress records. */
const PREAMBLE = `$OutputEncoding = New-Object System.Text.UTF8Encoding $false
try { [Console]::OutputEncoding = $OutputEncoding } catch { }
$ProgressPreference = 'SilentlyContinue'`;

export interface HelperCall {
  readonly script: string;
  readonly processId: number;
  readonly installer: string;
  readonly executable: string;
  readonly statusFile: string;
  readonly expectedVersion: string;
  readonly previousVersion: string;
  readonly handoffFile: string;
  readonly token: string;
  /**
   * Travels as the text true or false, which the helper compares with 'true'.
   */
  readonly verifySharedCli: boolean;
  /** In milliseconds since 1970; launcher and helper share it. */
  readonly deadline: number;
  readonly attemptId: string;
}

export function helperCommand(call: HelperCall): string {
  // The order must be that of the helper script's param block, because the values are passed by
  // position and not by name.
  const values = [
    String(call.processId),
    call.installer,
    call.executable,
    call.statusFile,
    call.expectedVersion,
    call.previousVersion,
    call.handoffFile,
    call.token,
    String(call.verifySharedCli),
    String(call.deadline),
    call.attemptId,
  ];
  // Quoting keeps blanks and dollar signs in paths from being interpreted. The call operator is
  // needed because a quoted path alone would only be printed.
  return `${PREAMBLE}\n& ${[call.script, ...values].map(powerShellLiteral).join(" ")}`;
}

interface Launcher {
  readonly powerShell: string;
  readonly cacheRoot: string;
  /** Gets the helper's output. */
  readonly attemptFolder: string;
  /**
   * Once it exists, the launcher neither starts a helper nor waits any longer.
   */
  readonly decisionFile: string;
}

/**
 * A PowerShell that the application starts may end with it, but not one that PowerShell starts. So this one
 * starts the helper, and stays until the helper is ready.
 */
export function launcherCommand(
  call: HelperCall,
  { attemptFolder, cacheRoot, decisionFile, powerShell }: Launcher,
): string {
  // The encoded form has no quotes, so it fits into the quoted ArgumentList below.
  const helper = encodePowerShell(helperCommand(call));
  // This is script text, not a result: PowerShell evaluates it before the launch and again in each
  // round of the wait.
  const isExpired = `([DateTimeOffset]::UtcNow.ToUnixTimeMilliseconds() -ge ${call.deadline})`;
  // Exit code 0 means that the hand-off file was seen, 1 that it was not. For a failed launch the
  // first Win32 code in the chain of exceptions counts; without one, the message is compared with
  // the system's own text for the policy codes.
  return `${PREAMBLE}
$ErrorActionPreference = 'Stop'
function Write-Step([string]$text) { [Console]::Out.WriteLine([DateTime]::UtcNow.ToString('o') + ' ' + $text) }
Write-Step 'bootstrap-started'
Set-Location -LiteralPath ${powerShellLiteral(cacheRoot)}
$handoff = ${powerShellLiteral(call.handoffFile)}
$decision = ${powerShellLiteral(decisionFile)}
if (${isExpired} -or (Test-Path -LiteralPath $decision)) {
  [Console]::Out.WriteLine('handoff-expired-or-decided')
  exit 1
}
Write-Step 'helper-launch-requested'
$launch = @{
  FilePath = ${powerShellLiteral(powerShell)}
  ArgumentList = '-NoLogo -NoProfile -NonInteractive -ExecutionPolicy Bypass -EncodedCommand ${helper}'
  WorkingDirectory = ${powerShellLiteral(cacheRoot)}
  WindowStyle = 'Hidden'
  RedirectStandardOutput = ${powerShellLiteral(`${attemptFolder}\\helper-output.log`)}
  RedirectStandardError = ${powerShellLiteral(`${attemptFolder}\\helper-error.log`)}
  PassThru = $true
}
try {
  $process = Start-Process @launch
} catch {
  $code = 0
  $failure = $_.Exception
  while ($failure -and $code -eq 0) {
    if ($failure -is [System.ComponentModel.Win32Exception]) { $code = $failure.NativeErrorCode }
    $failure = $failure.InnerException
  }
  if ($code -eq 0) {
    foreach ($policyCode in ${WINDOWS_HELPER_POLICY_ERROR_CODES.join(", ")}) {
      $known = (New-Object System.ComponentModel.Win32Exception $policyCode).Message
      if ($_.Exception.Message.IndexOf($known, [StringComparison]::OrdinalIgnoreCase) -ge 0) {
        $code = $policyCode
        break
      }
    }
  }
  [Console]::Out.WriteLine('helper-launch-failed win32ErrorCode=' + $code)
  throw
}
Write-Step ('helper-launched pid=' + $process.Id)
# Keeps the exit code readable, however soon the helper ends.
$handle = $process.Handle
while (-not ((Test-Path -LiteralPath $handoff) -or $process.HasExited -or ${isExpired} -or (Test-Path -LiteralPath $decision))) {
  Start-Sleep -Milliseconds 25
}
if (-not (Test-Path -LiteralPath $handoff)) {
  $exitCode = ''
  if ($process.HasExited) { $exitCode = $process.ExitCode }
  Write-Step ('handoff-not-ready helperExitCode=' + $exitCode)
  exit 1
}
Write-Step 'helper-ready-file-observed'
`;
}

export interface WindowsHelperLaunch {
  /**
   * "started" says only that the process was created, not that the helper became ready.
   */
  readonly status: "blocked-by-policy" | "start-failed" | "started";
  readonly win32ErrorCode?: number;
  readonly pid?: number;
  readonly exitCode?: number;
}

/** What the launcher's output says of the helper. Nothing else of it may reach the diagnostics. */
export function readWindowsHelperLaunch(output: string): WindowsHelperLaunch | undefined {
  const lines = output.split(/\r?\n/);
  const find = (pattern: RegExp) => {
    // The first matching line wins, and the anchors demand that the whole line fits.
    const text = lines.map((line) => pattern.exec(line)?.[1]).find((match) => match !== undefined);
    return text === undefined ? undefined : Number(text);
  };
  // This line is printed without a timestamp, unlike the two steps matched below.
  const code = find(/^helper-launch-failed win32ErrorCode=(\d{1,10})$/);
  if (code !== undefined) {
    // Code 1260 gives blocked-by-policy with its number. Code 0 means that the launcher found
    // none, so the result is start-failed without a number.
    const status = WINDOWS_HELPER_POLICY_ERROR_CODES.includes(code) ? "blocked-by-policy" : "start-failed";
    return { status, ...(code > 0 && { win32ErrorCode: code }) };
  }
  const pid = find(/^\S+ helper-launched pid=(\d{1,10})$/);
  // Exit codes can be negative. If the helper was still running, nothing follows the equals sign,
  // the pattern fails and exitCode is left out.
  const exitCode = find(/^\S+ handoff-not-ready helperExitCode=(-?\d{1,10})$/);
  return pid === undefined
    ? undefined
    : { status: "started", pid, ...(exitCode !== undefined && { exitCode }) };
}
