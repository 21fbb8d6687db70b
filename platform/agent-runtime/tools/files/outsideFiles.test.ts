import { mkdir, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { askedText, permit, startConversation } from "../../testing/conversation.ts";
import { temporaryFolder } from "../../testing/runtime.ts";

const read = (file: string) => ({ tool: "read_file", input: { path: file } });
const write = (file: string) => ({ tool: "write_file", input: { path: file, content: "Dear Ann" } });

/** A folder with two receipts, and a letter and a key beside it. */
async function makeFiles() {
  const outside = await temporaryFolder();
  const receipts = path.join(outside, "My receipts");
  await mkdir(receipts);
  const files = ["1.txt", "2.txt", "../letter.txt"].map((name) => path.join(receipts, name));
  await Promise.all(files.map((file) => writeFile(file, path.basename(file))));
  return { outside, receipts, files };
}

type Chat = Awaited<ReturnType<typeof startConversation>>;

const cardsOf = ({ runtime }: Chat): string[] => runtime.requests.map(({ params }) => askedText(params));

test("a folder that people have typed is read without a question, and what lies beside it isn't", async () => {
  const { outside, receipts, files } = await makeFiles();
  await symlink(path.join(outside, "letter.txt"), path.join(receipts, "link.txt"));
  const chat = await startConversation(
    [[...files.map(read), read(path.join(receipts, "link.txt"))], "Done.", files.map(read), "Done."],
    { answer: permit("reject_once") },
  );
  await chat.prompt(`把${receipts}里的收据做成表格`, { userText: `把${receipts}里的收据做成表格` });
  const refused = expect.stringContaining("didn't allow");
  const results = [expect.stringContaining("1.txt"), expect.stringContaining("2.txt"), refused];
  expect(chat.toolResults()).toEqual([...results, refused]);
  // Whatever only the client has added opens nothing.
  await chat.prompt(`Now the letter ${outside}/letter.txt`, { userText: "Now the letter" });
  expect(chat.toolResults().slice(4)).toEqual(results);
});

test("one question covers a folder's files, and one the new files there, until the user writes again", async () => {
  const { outside, receipts, files } = await makeFiles();
  const folder = path.join(outside, "letters");
  const [first, second, tasks] = ["a.txt", "b.txt", ".vscode/tasks.json"].map((name) =>
    path.join(folder, name),
  );
  const letters = [first ?? "", second ?? ""];
  const chat = await startConversation(
    [
      files.slice(0, 2).map(read),
      [...letters.map(write), ...letters.map(read), write(first ?? ""), write(tasks ?? "")],
      "Done.",
      [...files.slice(0, 2).map(read), write(path.join(folder, "c.txt"))],
      "Done.",
      [...files.slice(0, 2).map(read), write(path.join(folder, "d.txt")), write(path.join(folder, "e.txt"))],
      "Done.",
    ],
    { answer: permit("allow_once") },
  );
  await chat.prompt("Answer the letters", { requester: { locale: "en-US" } });
  const reading = `Read files in ${receipts} (outside the working folder)?\nCovers all files in ${receipts}`;
  expect(cardsOf(chat)).toEqual([
    expect.stringContaining(reading),
    expect.stringContaining(`Also covers further new files in ${folder}`),
    expect.not.stringContaining("covers"),
    expect.not.stringContaining("covers"),
  ]);
  chat.runtime.requests.length = 0;
  await chat.prompt("Once more");
  expect(cardsOf(chat)).toHaveLength(2);
  chat.runtime.requests.length = 0;
  await chat.prompt("And again", { approval: "always" });
  expect(cardsOf(chat)).toHaveLength(3);
});

test("nobody is asked whether a file may be replaced that the agent hasn't read, or a passage that isn't there", async () => {
  const { files } = await makeFiles();
  const [first = ""] = files;
  const copy = { tool: "copy_file", input: { source: "new.txt", path: first } };
  const edit = { tool: "edit_file", input: { path: first, old: "Ida", new: "Ann" } };
  const replies = [[write(first), copy], [read(first), edit], write(first), "Done."];
  const chat = await startConversation(replies, { answer: permit("allow_once") });
  await writeFile(path.join(chat.cwd, "new.txt"), "new");
  await chat.prompt("Answer the letters", { requester: { locale: "en-US" } });
  const refused = expect.stringContaining("haven't read all of it");
  expect(chat.toolResults().slice(0, 2)).toEqual([refused, refused]);
  expect(chat.toolResults()[3]).toContain("is not in");
  expect(cardsOf(chat).map((card) => card.split(" ")[0])).toEqual(["Read", "Write"]);
});

test("what only a file names is asked about on its own; where others may have written, one question stays", async () => {
  const { outside, receipts, files } = await makeFiles();
  const [first = "", second = "", letter = ""] = files;
  await writeFile(first, `See ${letter}`);
  const other = path.join(outside, "other.txt");
  await writeFile(other, "");
  const chat = await startConversation([[read(first), read(second)], [read(letter), read(other)], "Done."], {
    answer: permit("allow_once"),
  });
  const text = `Make a table of "${receipts}", please`;
  await chat.prompt(text, { userText: text, assistantConversation: true, requester: { locale: "en-US" } });
  expect(cardsOf(chat)).toEqual([
    expect.stringContaining(`Covers all files in ${receipts}`),
    expect.stringContaining(`Read ${letter} `),
    expect.stringContaining(`Covers all files in ${outside}`),
  ]);
});
