/*
 * Checks that PowerShell scripts reach the program unaltered, that quoted text stays inside its
 * literal, and that the executable is found from the system's variables. The parser check runs on
 * generated scripts without needing their output.
 */
import { once } from "node:events";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { powerShellErrors, standInPowerShell } from "../testing/powerShell.ts";
import {
  powerShellLiteral,
  resolveWindowsPowerShellExecutable,
  runPowerShell,
  startPowerShell,
} from "./powerShell.ts";

test("a name can neither end its literal nor break the script", async () => {
  const script = `$name = ${powerShellLiteral("O’Brien's; calc ‘x‚ ‛$(calc)`")}\nWrite-Output $name`;
  // PowerShell lets typographic quotes close a literal too, so each is doubled like the straight
  // one; `$(calc)` stays plain text.
  expect(script).toContain("'O’’Brien''s; calc ‘‘x‚‚ ‛‛$(calc)`'");
  expect(await powerShellErrors(script)).toEqual([]);
  // Shows that the checker does report errors, without which the empty list above would prove
  // nothing.
  expect(await powerShellErrors("Write-Output (1\nfoo { }\n}")).not.toEqual([]);
});

test.each([
  [{ SystemRoot: "C:\\Windows" }, "C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe"],
  [{ SystemRoot: " ", WINDIR: "D:\\W" }, "D:\\W\\System32\\WindowsPowerShell\\v1.0\\powershell.exe"],
  [{ WINDIR: "Windows" }, "powershell.exe"],
])("the system's own PowerShell is found (%#)", (environment, executable) => {
  expect(resolveWindowsPowerShellExecutable(environment)).toBe(executable);
});

test.skipIf(process.platform === "win32")("a script arrives as it was written", async () => {
  await standInPowerShell("process.stdout.write(script)");
  const script = `Write-Output "密 'a' $env:USERNAME"\nexit 0`;
  expect(await runPowerShell(script, { timeoutMs: 30_000 })).toBe(script);
  const child = startPowerShell(script, { stdio: ["ignore", "pipe", "inherit"] });
  const [printed] = await Promise.all([text(child.stdout!), once(child, "close")]);
  expect(printed).toBe(script);
});
