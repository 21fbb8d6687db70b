/*
 * Checks that code which looks like it holds secrets stays unchanged on its way through streaming,
 * storage, the clipboard, a shared page and the file itself. The scripted model reads the file,
 * edits it twice and then streams an answer, while the test changes the file between the two edits
 * as its user would. The application is then killed and started again, so the later checks work on
 * what was stored.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
  type Reply,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { sessionRoute } from "./support/transcript.ts";
import { connectProvider, openWorkbenchFolder } from "./support/workbench.ts";

/**
 * In double quotes, so `${token}` stays as literal text in the sample.
 */
const CODE =
  "export function login(password: string, email) {\n  const token = parse(x);\n  send(`Bearer ${token}`);\n}\n";
const TYPED = `${CODE.replace("parse(x)", "parse(email)")}// Typed by Ann\n`;
/**
 * `replace` with a string changes just the first match. That is the parameter, so `email)` becomes
 * `email: string)` there, while `parse(email)` further down stays as it is.
 */
const MENDED = TYPED.replace("email)", "email: string)");

test("code about secrets is read, copied and shared as written, and so is what its user types meanwhile", async () => {
  await using app = await startSignedInApplication();
  const log = () => app.page.getByRole("log");
  const answer: Reply = async (response) => {
    response.writeHead(200, streamHeaders);
    let text = "";
    // Each piece ends like a secret's name begins, and is seen before the next has come.
    for (const piece of ["It is mended, see the pass", "word below: a bas", "ic check of the tok"]) {
      text += piece;
      response.write(words(piece));
      // The next piece isn't sent until this text is on the page, so text that was held back would
      // stop the test here.
      await log().getByText(text, { exact: true }).waitFor();
    }
    const rest = `en.\n\n\`\`\`ts\n${MENDED}\`\`\``;
    // `[^]` matches line breaks too, so the rest is cut every five characters, through words and
    // code alike.
    for (const piece of rest.match(/[^]{1,5}/g) ?? []) response.write(words(piece));
    response.end(END_OF_ANSWER);
  };
  const replies: Reply[] = [
    { tool: "read_file", input: { path: "login.ts" } },
    { tool: "edit_file", input: { path: "login.ts", old: "parse(x)", new: "parse(email)" } },
    { tool: "edit_file", input: { path: "login.ts", old: "email) {", new: "email: string) {" } },
    answer,
  ];
  let file = "";
  using provider = await startScriptedProvider(async ({ stream }) => {
    // Requests that aren't streamed get a fixed word and must not use up the queue, whose length
    // tells the step below where the turn is.
    if (stream === false) return "Login";
    // Four replies are queued. Two are left when the third request comes, so the file has been
    // read and edited once. The user's line lands there, just before the second edit is given out.
    if (replies.length === 2) await writeFile(file, TYPED);
    return replies.shift() ?? "";
  });
  await connectProvider(app, provider);
  const { folder, run, untilState } = await openWorkbenchFolder(app);
  file = path.join(folder.directory, "login.ts");
  await writeFile(file, CODE);
  const { id } = await run(`Mend this:\n${CODE}`);
  await app.open(sessionRoute(id));
  await untilState(id, "completed");

  // A kill leaves no time for saving on the way out.
  await app.quit("SIGKILL");
  await app.restart();
  await app.open(sessionRoute(id));
  const { page } = app;
  await log().getByText("// Typed by Ann").waitFor();
  await log().locator("[data-slot=code-block]").getByRole("button", { name: "复制" }).click();
  await expect.poll(() => page.evaluate("navigator.clipboard.readText()")).toBe(MENDED.trim());
  await page.getByRole("button", { name: /^分享/ }).click();
  await page.getByRole("button", { name: "创建链接" }).click();
  const shared = await (await fetch(await page.getByText(/\/share\?shareid=/).innerText())).text();
  // Tags are removed because markup within a line of code would break up the text that is looked
  // for.
  const asText = shared.replace(/<[^>]*>/g, "");
  for (const line of [...CODE.trim().split("\n"), ...MENDED.trim().split("\n")])
    expect(asText).toContain(line);

  expect(await readFile(file, "utf8")).toBe(MENDED);
  const results = provider.requests.at(-1)?.messages.filter(({ role }) => role === "tool") ?? [];
  const kept = results.flatMap(({ content }) => / is kept as (.+)$/.exec(content)?.[1] ?? []);
  // There is one kept copy per edit, in order, with the content from just before it. The second
  // copy has the user's line, so it was taken from the file and not from what the agent
  // remembered.
  expect(await Promise.all(kept.map((each) => readFile(each, "utf8")))).toEqual([CODE, TYPED]);
});
