/*
 * Runs short shell scripts through commandRunner and checks the URLs it presents, the code for
 * each way to fail, and that the tool's process is gone afterwards. The scripts need /bin/sh and
 * get PATH as their one inherited variable.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, test, vi } from "vitest";
import { commandRunner, managedAuthorizationUrls, type CommandOptions } from "./command.ts";

const PAGE = "https://accounts.feishu.cn/device";
const run = (script: string, options?: CommandOptions) =>
  commandRunner({ PATH: process.env["PATH"] })("/bin/sh", ["-c", script], options);

function isRunning(pid: number): boolean {
  try {
    // Signal 0 sends nothing and throws if there is no such process.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

// The cases cover terminal sequences around an address, the complete address winning over the base
// page, and the fall back to the whole text when the named field is not accepted.
test.each([
  [`Open \u001b[4m${PAGE}?a=1\u001b[0m or https://evil.example/`, [`${PAGE}?a=1`]],
  [JSON.stringify({ verification_uri: PAGE, verification_uri_complete: `${PAGE}?a=1` }), [`${PAGE}?a=1`]],
  [JSON.stringify({ verification_url: "https://evil.example/", help: PAGE }), [PAGE]],
])("finds the authorisation URLs of %j", (line, expected) => {
  expect(managedAuthorizationUrls(line)).toEqual(expected);
});

test("a URL is presented once, also when it arrives in pieces, and before the command settles", async () => {
  const presented: string[] = [];
  // Takes as long as another command, so the last entry is missing if the runner settles without
  // waiting for its callbacks.
  const onUrl = (url: string) => run("true").then(() => void presented.push(url));
  // The character's three bytes come in two writes, so they must be decoded across chunks.
  // Standard error repeats the first URL and ends without a line break, so the last one is found
  // at the end of the stream.
  const script = `printf '${PAGE}?q=\\347'; sleep 0.05; printf '\\211\\233\\n'; printf '${PAGE}?q=牛\\n${PAGE}' >&2`;
  expect(await run(script, { onUrl })).toBe(`${PAGE}?q=牛\n`);
  expect(presented).toEqual([`${PAGE}?q=牛`, PAGE]);
});

// The endless output goes to standard error, which counts towards the limit too.
test.each([
  ["exit 2", {}, "AUTH_REQUIRED"],
  ["yes >&2", {}, "INSTALL_FAILED"],
  ["sleep 100", { timeoutMs: 20 }, "INSTALL_TIMEOUT"],
  ["true", { signal: AbortSignal.abort() }, "INSTALL_INTERRUPTED"],
  [`echo ${PAGE}; sleep 100`, { onUrl: () => Promise.reject(new Error(PAGE)) }, "AUTHORIZATION_OPEN_FAILED"],
])("%s fails with a code", async (script, options, code) => {
  await expect(run(script, options)).rejects.toThrow(new Error(`RUDUZOROR_MCP_${code}`));
});

test("a tool that waits for a sign-in ends with the application, even if that is killed", async () => {
  const script = `const { commandRunner } = await import(${JSON.stringify(import.meta.resolve("./command.ts"))});
    commandRunner({ PATH: process.env.PATH })("/bin/sh", ["-c", "echo ${PAGE}?$$; sleep 100"], {
      onUrl: async (url) => console.log(url),
    });`;
  const host = spawn(process.execPath, ["--input-type=module", "-e", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const [line] = await once(host.stdout, "data");
  const tool = Number(String(line).split("?")[1]);
  // Throws if the tool is not running, so the poll below cannot succeed for one that never
  // started.
  process.kill(tool, 0);
  // SIGKILL leaves the host no chance to clean up, so the tool's end cannot depend on the host's
  // own handlers.
  host.kill("SIGKILL");
  await expect.poll(() => isRunning(tool)).toBe(false);
});

test("a cancelled tool that ignores the request is killed", async () => {
  const controller = new AbortController();
  const onUrl = vi.fn(async (_url: string) => controller.abort());
  const running = run(`trap '' TERM; echo ${PAGE}?$$; sleep 100`, { onUrl, signal: controller.signal });
  await expect(running).rejects.toThrow("RUDUZOROR_MCP_INSTALL_INTERRUPTED");
  // Checked without polling: the tool must be gone by the time the runner rejects.
  expect(() => process.kill(Number(onUrl.mock.calls[0]![0].split("?")[1]), 0)).toThrow("ESRCH");
});
