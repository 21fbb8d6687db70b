/*
 * Checks what redaction masks within a line, and that cutting a long log does not expose part of a
 * secret.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { readRedactedLog, redactDesktopHostLogs } from "./logs.ts";

// The first row has two masks because the bearer rule hides the token and the general rule then
// hides the word `Bearer` after the key.
test.each([
  ["Authorization: Bearer abc.d==", "Authorization: [已脱敏] [已脱敏]"],
  ["authorization: Basic YW5u next", "authorization: [已脱敏] [已脱敏] next"],
  ["GET /x?access_token=abc&page=2", "GET /x?access_token=[已脱敏]&page=2"],
  ['{"apiKey":"abc","password": "a \\"b c","id":7}', '{"apiKey":[已脱敏],"password": [已脱敏],"id":7}'],
])("%s is redacted", (line, expected) => {
  expect(redactDesktopHostLogs(line)).toBe(expected);
});

test("the tail of a long log never shows the rest of a secret that the cut went through", async () => {
  const file = path.join(await temporaryFolder(), "worker.log");
  expect(await readRedactedLog(file)).toBe("");
  // The last 131,072 characters would begin with 49 of the `S`, their key cut off.
  await writeFile(file, `${"日志\n".repeat(200_000)}token=${"S".repeat(100)}\n${"x".repeat(131_022)}`);
  const log = await readRedactedLog(file);
  expect(log).toHaveLength(131_072);
  expect(log).not.toContain("S");
});
