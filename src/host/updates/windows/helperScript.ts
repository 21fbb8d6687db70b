import { DESKTOP_UPDATE_ATTEMPT_ARG } from "../installLog.ts";
import { WINDOWS_HANDOFF_SCHEMA } from "./handoffRecord.ts";
import { WINDOWS_INSTALL_STATUS_SCHEMA } from "./status.ts";

/**
 * Installs once the application has committed itself to the hand-off and ended, and starts it again: the new
 * version, or after a failure whatever is in place.
 */
export const windowsInstallHelperScript = String.raw`param(
  [Parameter(Mandatory = $true)][int]$ParentProcessId,
  [Parameter(Mandatory = $true)][string]$Installer,
  [Parameter(Mandatory = $true)][string]$DesktopExecutable,
  [Parameter(Mandatory = $true)][string]$StatusPath,
  [Parameter(Mandatory = $true)][string]$ExpectedVersion,
  [Parameter(Mandatory = $true)][string]$PreviousVersion,
  [Parameter(Mandatory = $true)][string]$HandoffPath,
  [Parameter(Mandatory = $true)][string]$HandoffToken,
  [Parameter(Mandatory = $true)][string]$VerifySharedCli,
  [Parameter(Mandatory = $true)][long]$HandoffDeadlineMs,
  [Parameter(Mandatory = $true)][string]$AttemptId
)

$ErrorActionPreference = 'Stop'
$utf8 = New-Object System.Text.UTF8Encoding $false
$updateRoot = Split-Path -Parent $StatusPath
$decisionPath = $HandoffPath + '.decision'
$logPath = Join-Path $updateRoot 'install-windows-update.log'
$installerErrorPath = [System.IO.Path]::GetFullPath((Join-Path $updateRoot 'install-windows-installer-error.log'))
$installRoot = [System.IO.Path]::GetFullPath((Split-Path -Parent $DesktopExecutable)).TrimEnd('\')
$installPrefix = $installRoot + '\'
$committed = $false
$installSucceeded = $false
$restartSucceeded = $false
$phase = 'handoff'

function Get-Time { [DateTime]::UtcNow.ToString('o') }

function Write-Log([string]$message) {
  $text = $message -replace '[\r\n]+', ' '
  $line = "$(Get-Time) attemptId=$AttemptId helperPid=$PID phase=$phase $text"
  try { [System.IO.File]::AppendAllText($logPath, $line + [Environment]::NewLine, $utf8) } catch { }
}

function Write-InstallStatus([string]$state) {
  $status = [ordered]@{
    schema = '${WINDOWS_INSTALL_STATUS_SCHEMA}'
    state = $state
    expectedVersion = $ExpectedVersion
    previousVersion = $PreviousVersion
  }
  $temporary = $StatusPath + '.tmp'
  [System.IO.File]::WriteAllText($temporary, ($status | ConvertTo-Json -Compress), $utf8)
  if (Test-Path -LiteralPath $StatusPath) {
    [System.IO.File]::Replace($temporary, $StatusPath, [NullString]::Value)
  } else {
    [System.IO.File]::Move($temporary, $StatusPath)
  }
}

function Test-ParentRunning { $null -ne (Get-Process -Id $ParentProcessId -ErrorAction SilentlyContinue) }

# Whoever creates the decision first decides, and nobody replaces it.
function Publish-Cancellation {
  $temporary = $decisionPath + '.helper-cancel.tmp'
  $decision = [ordered]@{ token = $HandoffToken; decision = 'cancel' } | ConvertTo-Json -Compress
  try {
    [System.IO.File]::WriteAllText($temporary, $decision, $utf8)
    [System.IO.File]::Move($temporary, $decisionPath)
  } catch {
    if (-not (Test-Path -LiteralPath $decisionPath)) { throw }
  } finally {
    Remove-Item -LiteralPath $temporary -Force -ErrorAction SilentlyContinue
  }
}

function Test-Committed {
  $unreadable = 0
  while ($true) {
    $parentGone = -not (Test-ParentRunning)
    $expired = [DateTimeOffset]::UtcNow.ToUnixTimeMilliseconds() -ge $HandoffDeadlineMs
    if (-not (Test-Path -LiteralPath $decisionPath) -and ($expired -or $parentGone)) { Publish-Cancellation }
    if (Test-Path -LiteralPath $decisionPath) {
      $decision = $null
      try {
        $decision = [System.IO.File]::ReadAllText($decisionPath) | ConvertFrom-Json
      } catch {
        # A scanner may hold the new file, and an application that has committed itself is about to end.
        $unreadable += 1
        Start-Sleep -Milliseconds 25
        if ($unreadable -lt 200) { continue }
      }
      $commits = $null -ne $decision -and $decision.token -ceq $HandoffToken -and $decision.decision -ceq 'commit'
      # Nobody else could tell the next start that no installer is at work.
      if (-not $commits -and $parentGone) {
        Remove-Item -LiteralPath $StatusPath -Force -ErrorAction SilentlyContinue
      }
      return $commits
    }
    Start-Sleep -Milliseconds 25
  }
}

# By the process object, since its id may soon belong to another program.
function Wait-ParentExit($parent) {
  if ($null -eq $parent) { return }
  $limit = [DateTime]::UtcNow.AddSeconds(30)
  while (-not $parent.HasExited -and [DateTime]::UtcNow -lt $limit) { Start-Sleep -Milliseconds 250 }
  if ($parent.HasExited) { return }
  Write-Log "The application still runs; ending process $($parent.Id)"
  try { $parent.Kill() } catch { Write-Log "Ending it failed: $($_.Exception.Message)" }
  if (-not $parent.WaitForExit(10000)) { throw "The old main process $($parent.Id) did not exit" }
}

function Get-InstalledProcesses {
  foreach ($process in Get-Process) {
    $file = $null
    try { $file = [System.IO.Path]::GetFullPath($process.Path) } catch { }
    if ($file -and $file.StartsWith($installPrefix, [StringComparison]::OrdinalIgnoreCase)) { $process }
  }
}

function Stop-InstalledProcesses {
  $limit = [DateTime]::UtcNow.AddSeconds(10)
  while ($true) {
    $remaining = @(Get-InstalledProcesses)
    if ($remaining.Count -eq 0) { return }
    if ([DateTime]::UtcNow -ge $limit) {
      throw "These processes of the old version did not exit: $(($remaining | ForEach-Object { $_.Id }) -join ', ')"
    }
    foreach ($process in $remaining) { Stop-Process -Id $process.Id -Force -ErrorAction SilentlyContinue }
    Start-Sleep -Milliseconds 250
  }
}

function Invoke-Installer {
  Remove-Item -LiteralPath $installerErrorPath -Force -ErrorAction SilentlyContinue
  $env:CORVANE_UPDATE_ERROR_PATH = $installerErrorPath
  # The installer takes all that follows /D= for the folder, blanks included, so nothing is quoted.
  $process = Start-Process -FilePath $Installer -ArgumentList "/UPDATE /D=$installRoot" -WorkingDirectory $updateRoot -PassThru
  $handle = $process.Handle
  Write-Log "Installer started with process $($process.Id)"
  while (-not $process.WaitForExit(1000)) {
    try { [System.IO.File]::SetLastWriteTimeUtc($StatusPath, [DateTime]::UtcNow) } catch { }
  }
  $exitCode = $process.ExitCode
  Remove-Item Env:CORVANE_UPDATE_ERROR_PATH -ErrorAction SilentlyContinue
  Write-Log "Installer exited with code $exitCode"
  if ($exitCode -eq 0) { return }
  $detail = ''
  try { $detail = ([System.IO.File]::ReadAllText($installerErrorPath) -replace '[\r\n]+', ' ').Trim() } catch { }
  if ($detail.Length -gt 2000) { $detail = $detail.Substring(0, 2000) }
  throw "The installer exited with code $exitCode $detail".Trim()
}

function Test-Installation {
  Remove-Item -LiteralPath $installerErrorPath -Force -ErrorAction SilentlyContinue
  if (-not (Test-Path -LiteralPath $DesktopExecutable -PathType Leaf)) { throw 'The installed application is missing' }
  $verifierFolder = Join-Path $installRoot 'resources\cli-install'
  $verifier = Join-Path $verifierFolder 'verify-install.ps1'
  if (-not (Test-Path -LiteralPath $verifier -PathType Leaf)) {
    throw 'The installed application lacks its integrity verifier'
  }
  $options = @{ DesktopRoot = $installRoot; ExpectedVersion = $ExpectedVersion }
  $runsAlone = Test-Path -LiteralPath (Join-Path $verifierFolder 'run-verify-install.ps1') -PathType Leaf
  if ($VerifySharedCli -eq 'true' -and -not $runsAlone) {
    $options.SharedCliRoot = Join-Path $env:LOCALAPPDATA 'Corvane'
    $options.VerifySharedCli = $true
  }
  & $verifier @options | Out-Null
}

function Start-Desktop {
  $failure = ''
  for ($attempt = 1; $attempt -le 5; $attempt += 1) {
    Write-Log "Starting the application, attempt $attempt"
    try {
      $process = Start-Process -FilePath $DesktopExecutable -ArgumentList "${DESKTOP_UPDATE_ATTEMPT_ARG}$AttemptId" -WorkingDirectory $installRoot -PassThru
      $handle = $process.Handle
      if (-not $process.WaitForExit(750)) {
        Write-Log "The application runs with process $($process.Id)"
        return
      }
      $failure = "it exited too early with code $($process.ExitCode)"
    } catch {
      $failure = "$($_.Exception.Message) ($($_.Exception.HResult))"
    }
    Write-Log "Attempt $attempt failed: $failure"
    Start-Sleep -Milliseconds 750
  }
  throw "The update is installed, but the application did not start again: $failure"
}

try {
  [Console]::Out.WriteLine("$(Get-Time) helper-started")
  Set-Location -LiteralPath $updateRoot
  Write-Log "Handing over from version $PreviousVersion to $ExpectedVersion, application process $ParentProcessId"
  foreach ($file in $Installer, $DesktopExecutable) {
    if (-not (Test-Path -LiteralPath $file -PathType Leaf)) { throw 'The installer or the application is missing' }
  }
  $parent = Get-Process -Id $ParentProcessId -ErrorAction SilentlyContinue
  if ($null -ne $parent) { $parentHandle = $parent.Handle }
  $handoff = [ordered]@{ schema = '${WINDOWS_HANDOFF_SCHEMA}'; token = $HandoffToken } | ConvertTo-Json -Compress
  [System.IO.File]::WriteAllText($HandoffPath + '.tmp', $handoff, $utf8)
  [System.IO.File]::Move($HandoffPath + '.tmp', $HandoffPath)
  [Console]::Out.WriteLine("$(Get-Time) helper-ready")
  if (-not (Test-Committed)) { throw 'The hand-off was cancelled; the current application keeps running' }
  $committed = $true
  Write-Log 'The application has committed the hand-off'

  $phase = 'wait-parent'
  Wait-ParentExit $parent
  $phase = 'stop-old-processes'
  Stop-InstalledProcesses
  $phase = 'installer'
  Invoke-Installer
  $phase = 'verify-install'
  Test-Installation
  Write-InstallStatus 'succeeded'
  $installSucceeded = $true
  $phase = 'restart'
  Start-Desktop
  $restartSucceeded = $true
} catch {
  Write-Log $_.Exception.Message
  if ($committed -and -not $installSucceeded) {
    try { Write-InstallStatus 'failed' } catch { Write-Log "The status was not written: $($_.Exception.Message)" }
  }
}

Remove-Item -LiteralPath $HandoffPath -Force -ErrorAction SilentlyContinue
if ($committed -and -not $restartSucceeded -and (Test-Path -LiteralPath $DesktopExecutable -PathType Leaf)) {
  $phase = 'recovery'
  try {
    Start-Desktop
    $restartSucceeded = $true
  } catch {
    Write-Log $_.Exception.Message
  }
}
Remove-Item -LiteralPath $PSCommandPath -Force -ErrorAction SilentlyContinue
Remove-Item Env:CORVANE_UPDATE_ERROR_PATH -ErrorAction SilentlyContinue
$phase = 'helper-exit'
Write-Log "installed=$installSucceeded restarted=$restartSucceeded"
if ($installSucceeded -and $restartSucceeded) { exit 0 }
exit 1
`;
