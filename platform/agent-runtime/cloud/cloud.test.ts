/*
 * Plays whole agent turns against a scripted model and a test sandbox, and checks what the model
 * is told, what the user is asked and which files are attached. One helper connects sandbox, model
 * and runtime, and its answer callback takes the part of the desktop host. The model's replies are
 * used up in order across all prompts of a conversation, so a script must match the number of
 * requests that its prompts cause. Prompts share one session and one sandbox, and have to be
 * awaited in turn. Tool results are read from the model's last request, whereas attachments add up
 * over all turns.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { CORVANE_DELIVER_CLOUD_ATTACHMENTS_METHOD } from "@corvane/client-sdk/cloud/sandbox.ts";
import {
  CORVANE_INSTALL_PERSONAL_SKILL_METHOD,
  CORVANE_LIST_PERSONAL_SKILLS_METHOD,
  CORVANE_PREVIEW_SKILL_METHOD,
} from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { sampleDocument, samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { CORVANE_RUN_AGENT_METHOD } from "@corvane/client-sdk/workbench/delegates.ts";
import { expect, test } from "vitest";
import { startSandbox } from "../../../src/host/cloud/testing/sandbox.ts";
import { startModel, streamReply, type Reply } from "../testing/model.ts";
import { startRuntime, temporaryFolder } from "../testing/runtime.ts";
import { sandboxAttachmentPath } from "./attachments.ts";

/**
 * Starts everything for one conversation and returns the means to drive and observe it. The option
 * id answers every permission request, and by default refuses. The environment goes to the
 * runtime's process, apart from the one passed with the session.
 */
async function startCloudConversation(
  replies: readonly Reply[],
  optionId = "reject_once",
  environment: NodeJS.ProcessEnv = {},
) {
  const [{ openTask, folder, desktop }, model, cwd, home] = await Promise.all([
    startSandbox(),
    startModel(replies),
    temporaryFolder(),
    temporaryFolder(),
  ]);
  const handle = await openTask();
  const asked: unknown[] = [];
  const image = path.join(folder, "generated");
  // Three bytes stand for each generated picture, which is the size that listings and attachments
  // show later.
  await writeFile(image, Uint8Array.of(0x89, 0, 0xff));
  const runtime = await startRuntime({
    environment,
    async answer(method, params) {
      // The sandbox's handle fetches the named files into the local folder, and the runtime gets
      // back what the handle says of them.
      if (method === CORVANE_DELIVER_CLOUD_ATTACHMENTS_METHOD)
        return { deliveredFiles: await handle.deliverAttachments(cwd, params.paths as string[]) };
      if (method === CORVANE_PREVIEW_SKILL_METHOD) {
        // Reads from the local folder, so this succeeds only if the runtime has brought the skill
        // over from the sandbox beforehand.
        const file = path.join(cwd, params.source as string, "parts/name.txt");
        return { preview: await readFile(file, "utf8"), name: "draft", contents: {} };
      }
      if (method === CORVANE_LIST_PERSONAL_SKILLS_METHOD) return { skills: [] };
      // Uses the preview as the skill's name, so the file's text can be recognised in the tool's
      // result.
      if (method === CORVANE_INSTALL_PERSONAL_SKILL_METHOD) return { name: params.preview };
      if (method === CORVANE_RUN_AGENT_METHOD) {
        // The other agent writes to the local folder and not to the sandbox, as one with a folder
        // of its own does.
        await writeFile(path.join(cwd, "notes.md"), "Made elsewhere");
        return { attemptId: randomUUID(), output: "Written.", files: ["notes.md"] };
      }
      if (method.endsWith("generate_media")) return { id: "job", status: "SUCCEEDED", path: image };
      // Whatever wasn't handled above is taken for a permission request, and its title is kept for
      // the test to look at.
      asked.push(valueAt(params, "toolCall", "title"));
      return { outcome: { outcome: "selected", optionId } };
    },
  });
  // Without the first of these, the runtime would attach no files at the end of a turn.
  const corvane = {
    cloudAttachmentDelivery: { version: 1 },
    mediaTools: { version: 1 },
    personalSkillLibrary: { version: 1 },
  };
  await runtime.call("initialize", { protocolVersion: 1, clientCapabilities: { _meta: { corvane } } });
  const runtimeEnvironment = {
    ...model.environment,
    CORVANE_SESSION_HOME: home,
    CORVANE_WORKBENCH_EXECUTION_LOCATION: "cloud",
    CORVANE_WORKBENCH_CLOUD_DIRECTORY: handle.workingDirectory,
  };
  const open = (mcpServers: object[]) =>
    runtime.call("session/new", { cwd, mcpServers, _meta: { corvane: { runtimeEnvironment } } });
  // A session that is to run in the cloud must be refused when no sandbox server comes with it.
  await expect(open([])).rejects.toThrow();
  const { sessionId } = await open([handle.server]);
  return {
    desktop,
    handle,
    cwd,
    asked,
    prompt: (...links: object[]) =>
      runtime.call("session/prompt", {
        sessionId,
        prompt: [{ type: "text", text: "Go" }, ...links],
        _meta: { corvane: { requester: { locale: "en-US" } } },
      }),
    ask: (delegate: object) =>
      runtime.call("session/prompt", {
        sessionId,
        prompt: [{ type: "text", text: "Write the notes" }],
        _meta: { corvane: { delegates: [delegate], requester: { locale: "en-US" } } },
      }),
    // A request carries the conversation so far, so this includes the results of earlier prompts.
    // It is undefined while the model hasn't been asked.
    results: () =>
      model.requests
        .at(-1)
        ?.messages.filter(({ role }) => role === "tool")
        .map(({ content }) => content),
    said: () => runtime.said(),
    heard: () => JSON.stringify(model.requests.at(-1)?.messages),
    // Looks through the updates of all turns, so a second prompt adds to what the first has
    // attached.
    attached: () =>
      runtime.updates.flatMap((update) =>
        valueAt(update, "content", "type") === "resource_link" ? [update.content] : [],
      ),
  };
}

// The picture's second name shows that generating to a taken path keeps the first file, and the
// missing "refused" in the listing shows that the command never ran.
test("tools work in the sandbox only, commands need permission, and what was written comes home", async () => {
  const source = path.join(await temporaryFolder(), "notes.txt");
  await writeFile(source, "buy milk\n");
  const attachment = { name: "notes.txt", uri: pathToFileURL(source).href };
  // The same function gives the runtime its path, so the script can name the copy before it
  // exists.
  const notes = sandboxAttachmentPath(attachment);
  const { prompt, results, attached, asked, cwd } = await startCloudConversation([
    { tool: "edit_file", input: { path: notes, old: "milk", new: "tea" } },
    { tool: "read_file", input: { path: notes } },
    { tool: "read_file", input: { path: source } },
    { tool: "run_command", input: { command: "touch refused" } },
    { tool: "generate_image", input: { prompt: "A cat", path: "cat.png" } },
    { tool: "generate_image", input: { prompt: "A cat", path: "cat.png" } },
    { tool: "run_command", input: { command: "ls -l" } },
    "Done.",
  ]);
  await prompt({ type: "resource_link", ...attachment });
  // Leaves out the result of the edit, which shows in the line read after it. Reading by the
  // original's local path fails, although that file exists.
  expect(results()?.slice(1)).toEqual([
    "1\tbuy tea",
    "Failed: The path must lie inside the working folder.",
    expect.stringContaining("didn't allow"),
    "The image is saved as cat.png.",
    "The image is saved as cat-2.png.",
    "attachments/\ncat-2.png  3 bytes\ncat.png  3 bytes",
  ]);
  // A single request means that listing the files ran without asking.
  expect(asked).toEqual([expect.stringContaining("touch refused")]);
  expect(attached()).toMatchObject([
    { name: "notes.txt" },
    { name: "cat.png", size: 3 },
    { name: "cat-2.png" },
  ]);
  // None of the delivered files may lie openly in the local folder.
  expect(await readdir(cwd)).toEqual([".corvane-agentic"]);
});

test("of an attached file that was corrected, the agent hears, or gets it with the message that is tried again", async () => {
  const source = path.join(await temporaryFolder(), "prices.csv");
  await writeFile(source, "1000");
  const attachment = { name: "prices.csv", uri: pathToFileURL(source).href };
  const read = { tool: "read_file", input: { path: sandboxAttachmentPath(attachment) } };
  // The first prompt uses two replies, the second one, the third two and the fourth one.
  const { prompt, results, heard } = await startCloudConversation([read, "1000", "Old", read, "1200", "Yes"]);
  await prompt({ type: "resource_link", ...attachment });
  // Changes the original only after its copy was made, so the sandbox still holds 1000.
  await writeFile(source, "1200");
  await prompt();
  expect(heard()).toMatch(/copies in the sandbox lack that.*prices\.csv/);
  await prompt({ type: "resource_link", ...attachment });
  expect(results()?.at(-1)).toContain("1200");
  await prompt();
  // The history still contains the earlier note, so exactly one match means that the last prompt,
  // sent after the new copy, added none.
  expect(heard().match(/copies in the sandbox lack that/g)).toHaveLength(1);
});

test("what an agent in a folder of its own has made can be read in the sandbox", async () => {
  // The message to the delegate takes no reply from the script. Both replies serve the prompt
  // after it.
  const { ask, prompt, results } = await startCloudConversation([
    (response, _request, { messages }) => {
      const told = messages.map(({ content }) => content).join();
      // Takes the first path that the runtime names to the model, as the place of the copy isn't
      // known beforehand.
      const [, copy = ""] = /working folder: \["([^"]+)"/.exec(told) ?? [];
      streamReply(response, { tool: "read_file", input: { path: copy } });
    },
    "Read.",
  ]);
  await ask({ id: "w", name: "Writer", workerKind: "AGENT" });
  await prompt();
  expect(results()).toEqual(["1\tMade elsewhere"]);
});

test("a document that was sent is changed in the sandbox, and comes home as one", async () => {
  const source = path.join(await temporaryFolder(), "report.docx");
  await writeFile(source, await sampleDocument());
  const attachment = { name: "report.docx", uri: pathToFileURL(source).href };
  const report = sandboxAttachmentPath(attachment);
  // Builds a small archive under the given name, with far less in it than the document that was
  // sent.
  const make = (file: string) => ({
    tool: "run_script",
    input: { files: [report], code: `out["${file}"] = zip.zipSync({ a: zip.strToU8("Report") });` },
  });
  // The edit goes through, but replacing the document by a script is refused, even under a name
  // that differs in case and folder. The agent's own other.docx may be replaced freely.
  const { prompt, results, attached } = await startCloudConversation([
    { tool: "edit_file", input: { path: report, old: "| 华东 | 4890 |", new: "| 华东 | 5000 |" } },
    { tool: "read_file", input: { path: report } },
    make(report),
    make("Report.docx"),
    make("other.docx"),
    make("other.docx"),
    "Done.",
  ]);
  await prompt({ type: "resource_link", ...attachment });
  expect(results()).toEqual([
    expect.stringContaining("report.docx is changed in 1 place"),
    expect.stringContaining("| 华东 | 5000 |"),
    expect.stringMatching(/report\.docx exists, and has more in it .* edit_file/),
    expect.stringMatching(/report\.docx that was sent to you has more in it .* edit_file/),
    "other.docx is written.",
    "other.docx is written.",
  ]);
  // Though other.docx was written twice, it is attached once.
  expect(attached()).toMatchObject([{ name: "report.docx" }, { name: "other.docx" }]);
});

test("Word, Excel and PDF files are made in the sandbox, and replace only what the agent has read", async () => {
  // Answers every request with the same PDF, so no real printing is needed. Port 0 lets the system
  // choose a free port, which is known only after the server listens.
  await using printer = createServer((_, response) => response.end(samplePdf("9 EUR"))).listen(
    0,
    "127.0.0.1",
  );
  await once(printer, "listening");
  const environment = {
    CORVANE_DOCUMENT_PRINT_ENDPOINT: `http://127.0.0.1:${(printer.address() as AddressInfo).port}`,
  };
  const sent = path.join(await temporaryFolder(), "report.docx");
  await writeFile(sent, await sampleDocument());
  const write = (file: string) => ({ tool: "write_document", input: { path: file, content: "9 EUR" } });
  const print = (file: string) => ({ tool: "export_pdf", input: { source: "page.html", path: file } });
  const read = (file: string) => ({ tool: "read_file", input: { path: file } });
  // Copies made by a command have contents the agent once wrote, but under paths it hasn't read,
  // so they are guarded like files of others.
  const command = "cp offer.docx old.docx; cp offer.pdf old.pdf; echo %PDF-1.4 > theirs.pdf";
  // Replacing offer.docx and offer.pdf needs no reading, as the agent made them with its tools.
  // The old ones are refused at first and accepted after a read.
  const { prompt, results, attached } = await startCloudConversation(
    [
      { tool: "write_file", input: { path: "page.html", content: "<p>9 EUR</p>" } },
      write("offer.docx"),
      write("prices.xlsx"),
      print("offer.pdf"),
      write("offer.docx"),
      print("offer.pdf"),
      write("report.docx"),
      { tool: "run_command", input: { command } },
      write("old.docx"),
      print("old.pdf"),
      print("theirs.pdf"),
      read("old.docx"),
      write("old.docx"),
      read("old.pdf"),
      print("old.pdf"),
      "Done.",
    ],
    "allow_once",
    environment,
  );
  await prompt({ type: "resource_link", name: "report.docx", uri: pathToFileURL(sent).href });
  // Skips the result of writing the page. The command's own output doesn't matter here.
  expect(results()?.slice(1)).toEqual([
    "offer.docx is written.",
    "prices.xlsx is written.",
    "offer.pdf is written.",
    "offer.docx is written.",
    "offer.pdf is written.",
    expect.stringMatching(/report\.docx that was sent to you has more in it .* edit_file/),
    expect.anything(),
    expect.stringContaining("you haven't read it as it is now"),
    expect.stringContaining("you haven't read it as it is now"),
    expect.stringMatching(/theirs\.pdf exists, and has more in it .* Read it to its end/),
    expect.stringContaining("9 EUR"),
    "old.docx is written.",
    expect.stringContaining("9 EUR"),
    "old.pdf is written.",
  ]);
  // Checks only that these three are among the attachments, since the command's files may come
  // along.
  expect(attached()).toEqual(
    expect.arrayContaining(
      ["offer.docx", "prices.xlsx", "offer.pdf"].map((name) => expect.objectContaining({ name })),
    ),
  );
});

test("a script works on the sandbox's files, and its results come home", async () => {
  const run = (code: string, ...files: string[]) => ({ tool: "run_script", input: { code, files } });
  // In the first script, 1.10 and 2.20 add up to slightly more than 3.3 in floating point, and
  // toFixed(2) makes that 3.30. The second replaces files the agent made itself, while the third
  // meets one that a command wrote and is refused.
  const { prompt, results, attached, asked } = await startCloudConversation(
    [
      { tool: "write_file", input: { path: "prices.csv", content: "1.10\n2.20\n" } },
      run(
        `const sum = text("prices.csv").trim().split("\\n").map(Number).reduce((one, other) => one + other);
       out["sums/sum.zip"] = zip.zipSync({ "sum.txt": zip.strToU8(sum.toFixed(2)) });
       console.log(sum.toFixed(2));`,
        "prices.csv",
      ),
      run(`out["sums/sum.zip"] = "0"; out["prices.csv"] = "0";`),
      { tool: "run_command", input: { command: "echo 5 > theirs.csv" } },
      run(`out["theirs.csv"] = "0";`),
      "Done.",
    ],
    "allow_once",
  );
  await prompt();
  expect(results()).toEqual([
    "prices.csv is written.",
    "3.30\nsums/sum.zip is written.",
    "sums/sum.zip is written.\nprices.csv is written.",
    expect.anything(),
    expect.stringContaining("theirs.csv exists"),
  ]);
  // Only the command needed permission; the three scripts ran without it.
  expect(asked).toEqual([expect.stringContaining("theirs.csv")]);
  // The archive is attached under its bare name, without the folder sums.
  expect(attached()).toMatchObject([{ name: "prices.csv" }, { name: "sum.zip" }, { name: "theirs.csv" }]);
});

test("of a long file that an agent has begun to read, nothing is lost by writing it anew", async () => {
  const source = path.join(await temporaryFolder(), "customers.csv");
  // At 2500 lines the file is longer than one read returns, so the first write must be refused.
  const content = Array.from({ length: 2500 }, (_, index) => `customer ${index}\n`).join("");
  await writeFile(source, content);
  const attachment = { name: "customers.csv", uri: pathToFileURL(source).href };
  const customers = { path: sandboxAttachmentPath(attachment) };
  const write = { tool: "write_file", input: { ...customers, content: "customer 0\ncustomer 1\n" } };
  const look = { tool: "read_file", input: { ...customers, lines: 1 } };
  const { prompt, results } = await startCloudConversation([
    { tool: "read_file", input: customers },
    write,
    { tool: "read_file", input: { ...customers, from: 2001 } },
    write,
    look,
    write,
    { tool: "edit_file", input: { ...customers, old: "customer 1", new: "customer 2" } },
    look,
    write,
    "Done.",
  ]);
  await prompt({ type: "resource_link", ...attachment });
  expect(results()?.[1]).toContain("only a part of");
  // These are the places of the three later writes among the results, counted from 0.
  for (const call of [3, 5, 8]) expect(results()?.[call]).toContain("is written");
});

test("all results left in the sandbox by an outage are delivered with the next answer", async () => {
  const names = Array.from({ length: 25 }, (_, index) => `report-${index}.md`);
  const { prompt, attached, desktop } = await startCloudConversation([
    ...names.map((name) => ({ tool: "write_file", input: { path: name, content: "Report" } })),
    "Done.",
    "Still here.",
  ]);
  // A failed connection isn't among the failures that trying again can't help, so each name is
  // kept for the next turn.
  desktop.network = () => Promise.reject(new TypeError("fetch failed"));
  await prompt();
  expect(attached()).toEqual([]);
  desktop.network = (_, send) => send();
  // This turn writes nothing itself, so all 25 attachments come from the one before, in the order
  // they were written.
  await prompt();
  expect(attached()).toMatchObject(names.map((name) => ({ name })));
});

test("of more files than an answer takes, it says how many are missing", async () => {
  // Writes 1.md to 103.md, three more than are attached to one answer.
  const command = "for file in $(seq 103); do echo Hello > $file.md; done";
  const { prompt, attached, said } = await startCloudConversation(
    [{ tool: "run_command", input: { command } }, "Done."],
    "allow_once",
  );
  await prompt();
  expect(attached()).toHaveLength(100);
  // Counts the files that were left out before delivery as well: 100 delivered, plus 103 written,
  // minus the 100 tried, makes 103.
  expect(said()).toMatch(/\n\n100 of 103 files; the rest is missing here$/);
});

test("a skill that was written in the sandbox is installed from a copy that doesn't stay", async () => {
  const { prompt, results, cwd } = await startCloudConversation(
    [
      { tool: "write_file", input: { path: "draft/parts/name.txt", content: "sum" } },
      { tool: "skill_install", input: { source: "draft" } },
      "Done.",
    ],
    "allow_once",
  );
  await prompt();
  // The name is the text of the file in the skill's subfolder, which proves that nested files were
  // copied too.
  expect(results()?.at(-1)).toBe("Installed as personal:sum.");
  // The copy that the preview was read from is gone again after the turn.
  expect(await readdir(cwd)).toEqual([".corvane-agentic"]);
});

test("an agent chooses which files to deliver, and is notified when its lease has ended", async () => {
  const { prompt, results, attached, handle } = await startCloudConversation([
    { tool: "write_file", input: { path: "draft.md", content: "draft" } },
    { tool: "write_file", input: { path: "final.md", content: "final" } },
    { tool: "deliver_files", input: { paths: ["final.md"] } },
    "Done.",
    { tool: "list_files", input: {} },
    "It is gone.",
  ]);
  await prompt();
  // Handing over one file by the tool turns off the automatic delivery for that turn, so draft.md
  // is left out.
  expect(attached()).toMatchObject([{ name: "final.md" }]);
  // Ends the lease between the prompts, so that the next tool call finds no sandbox and the model
  // is told so.
  await handle.close();
  await prompt();
  expect(results()?.at(-1)).toContain("The cloud sandbox can't be reached");
});
