import { once } from "node:events";
import { existsSync } from "node:fs";
import { appendFile, readFile, symlink, utimes, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { presentationOf, samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { workbookFromMarkdown } from "@corvane/office/make/workbook.ts";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, onTestFinished, test } from "vitest";
import { CLOSED_REMARK, makeClosedFolder } from "../../testing/closedFolder.ts";
import { temporaryFolder } from "../../testing/runtime.ts";
import { READ_FILES_MEMORY } from "./readFiles.ts";
import { withCursorFirst } from "./services.ts";

/** Through the official client, which checks every response. */
async function connect(id: string, env: Record<string, string>) {
  const client = new Client({ name: "test", version: "1" });
  const args = [path.join(import.meta.dirname, "main.ts"), id, "stdio"];
  await client.connect(new StdioClientTransport({ command: process.execPath, args, env }));
  onTestFinished(() => client.close());
  expect((await client.listTools()).tools).not.toEqual([]);
  return async (name: string, input: Record<string, unknown> = {}) => {
    const result = await client.callTool({ name, arguments: input });
    const text = String(valueAt(result, "content", 0, "text"));
    if (result.isError) throw new Error(text);
    return text;
  };
}

test("the file server stays inside its folder", async () => {
  const [root, outside] = await Promise.all([temporaryFolder(), temporaryFolder()]);
  await writeFile(path.join(outside, "private.txt"), "milk");
  await symlink(outside, path.join(root, "link"));
  await symlink(path.join(outside, "new.txt"), path.join(root, "dangling"));
  const call = await connect("filesystem-mcp-server", { ROOT_DIRECTORY: root });
  await call("write_file", { path: "notes/a.md", content: "Buy\nMilk" });
  expect(await call("read_file", { path: "notes/a.md" })).toBe("Buy\nMilk");
  expect(await call("search_files", { query: "milk" })).toBe("notes/a.md:2: Milk");
  await call("write_file", { path: "notes/b.md", content: "Ask Karl  **Weber**" });
  expect(await call("search_files", { query: "karl weber" })).toBe("notes/b.md:1: Ask Karl  **Weber**");
  await call("write_file", { path: "mail.eml", content: "Subject: =?utf-8?Q?Caf=C3=A9?=\n\n" });
  expect(await call("search_files", { query: "café" })).toBe("mail.eml:1: Subject: Café");
  await writeFile(path.join(root, "prices.xlsx"), "milk");
  await writeFile(path.join(root, "receipt.png"), "\0");
  await writeFile(path.join(root, "long.log"), Buffer.alloc(11 << 20, "milk\n"));
  expect(await call("search_files", { query: "juice" })).toMatch(
    /^Nothing found\.\n\(Pictures, .*: receipt\.png\)\n\(Not searched, .*: long\.log, prices\.xlsx\)$/,
  );
  await makeClosedFolder(root);
  expect((await call("search_files", { query: "weber" })).split("\n")).toEqual([
    "notes/b.md:1: Ask Karl  **Weber**",
    expect.stringMatching(CLOSED_REMARK),
    expect.stringContaining("receipt.png"),
    expect.stringContaining("long.log"),
  ]);
  const rows = Array.from({ length: 300 }, (_, at) => `${"wide ".repeat(60)}open ${at}`);
  await call("write_file", { path: "b.csv", content: rows.join("\n") });
  expect(await call("search_files", { query: "open" })).toContain(
    rows.map((row, at) => `b.csv:${at + 1}: ${row}`).join("\n"),
  );
  for (const file of ["link/private.txt", path.join(outside, "private.txt"), "../x"])
    await expect(call("read_file", { path: file })).rejects.toThrow("outside");
  await expect(call("write_file", { path: "dangling", content: "" })).rejects.toThrow();
  expect(existsSync(path.join(outside, "new.txt"))).toBe(false);
});

test("a list of too many files gives those that were changed last", async () => {
  const root = await temporaryFolder();
  const call = await connect("filesystem-mcp-server", { ROOT_DIRECTORY: root });
  for (let index = 0; index < 1_002; index += 1) {
    await writeFile(path.join(root, `${index}`), "");
    await utimes(path.join(root, `${index}`), 1, index === 500 ? 2 : 1);
  }
  const [note, first, ...others] = (await call("list_directory")).split("\n");
  expect([note, first, others.length]).toEqual([expect.stringContaining("1,000 of 1,002"), "500", 999]);
});

test("tables read back as they were written", async () => {
  const env = { ROOT_DIRECTORY: await temporaryFolder() };
  const [csv, excel] = await Promise.all([connect("csv-mcp-server", env), connect("excel-mcp-server", env)]);
  const rows = [
    ["name", "note"],
    ['say "hi", twice', "two\nlines"],
    ["last", ""],
  ];
  await csv("write_csv", { path: "a.csv", rows });
  expect(JSON.parse(await csv("read_csv", { path: "a.csv" }))).toEqual({
    header: rows[0],
    rowCount: 2,
    rows: rows.slice(1),
  });
  expect(JSON.parse(await csv("read_csv", { path: "a.csv", limit: 1 }))).toMatchObject({ hasMore: true });
  // Of a German Excel, and of one in Chinese that takes an unmarked file for an older encoding.
  await writeFile(
    path.join(env.ROOT_DIRECTORY, "b.csv"),
    Buffer.from("Gr\xf6\xdfe;Preis\r\n1;2,50\r\n", "latin1"),
  );
  expect(JSON.parse(await csv("read_csv", { path: "b.csv" }))).toMatchObject({
    header: ["Größe", "Preis"],
    rows: [["1", "2,50"]],
  });
  await csv("write_csv", { path: "c.csv", rows: [["茶"]] });
  expect(await readFile(path.join(env.ROOT_DIRECTORY, "c.csv"), "utf8")).toBe("\uFEFF茶\r\n");
  await excel("write_workbook", { path: "a.xlsx", rows });
  expect(await excel("read_workbook", { path: "a.xlsx" })).toContain('say "hi", twice');
});

test("what an agent hasn't read, or not as it is now, isn't lost when it writes the rest anew", async () => {
  const root = await temporaryFolder();
  const [csv, excel, files] = await Promise.all(
    ["csv", "excel", "filesystem"].map((kind) => connect(`${kind}-mcp-server`, { ROOT_DIRECTORY: root })),
  );
  if (!csv || !excel || !files) return expect.unreachable();
  const rows = Array.from({ length: 301 }, (_, at) => [`customer ${at}`]);
  await csv("write_csv", { path: "a.csv", rows });
  await csv("read_csv", { path: "a.csv" });
  await expect(csv("write_csv", { path: "a.csv", rows: rows.slice(0, 201) })).rejects.toThrow("a part of");
  await csv("read_csv", { path: "a.csv", from: 201 });
  await csv("write_csv", { path: "a.csv", rows });
  await writeFile(path.join(root, "a.csv"), "typed by the user");
  await expect(csv("write_csv", { path: "a.csv", rows })).rejects.toThrow("meanwhile");

  // An agent sees only the first of such rows.
  const wide = rows.slice(0, 101).map((row) => [...row, "wide ".repeat(200)]);
  await csv("write_csv", { path: "b.csv", rows: wide });
  await csv("read_csv", { path: "b.csv" });
  await expect(csv("write_csv", { path: "b.csv", rows: wide })).rejects.toThrow("row or page 57 on");
  // Nor does it know what comes to a file after that.
  await appendFile(path.join(root, "b.csv"), "typed by the user\n");
  await expect(csv("write_csv", { path: "b.csv", rows: wide })).rejects.toThrow("row or page 1 on");
  for (const from of [1, 50]) await csv("read_csv", { path: "b.csv", from, limit: 55 });
  for (const _ of "ab") await csv("write_csv", { path: "b.csv", rows: wide });

  await files("write_file", { path: "a.txt", content: "long\n".repeat(10_000) });
  await files("read_file", { path: "a.txt" });
  await expect(files("write_file", { path: "a.txt", content: "short" })).rejects.toThrow("a part of");

  const { bytes } = await workbookFromMarkdown("# Rent\n1200\n# Salaries\n4000");
  await writeFile(path.join(root, "a.xlsx"), bytes);
  await expect(excel("write_workbook", { path: "a.xlsx", rows: [["1300"]] })).rejects.toThrow("Salaries");
  for (const value of ["1300", "1400"]) await excel("write_workbook", { path: "b.xlsx", rows: [[value]] });
});

test("what an agent has read counts also when its conversation goes on after a restart", async () => {
  const root = await temporaryFolder();
  const start = () =>
    connect("csv-mcp-server", { ROOT_DIRECTORY: root, [READ_FILES_MEMORY]: path.join(root, "new/memory") });
  const rows = [["1200"]];
  const yesterday = await start();
  await yesterday("write_csv", { path: "a.csv", rows });
  await yesterday("read_csv", { path: "a.csv" });
  await yesterday("write_csv", { path: "a.csv", rows });
  const today = await start();
  await today("write_csv", { path: "a.csv", rows });
  await writeFile(path.join(root, "a.csv"), "typed by the user");
  await expect((await start())("write_csv", { path: "a.csv", rows })).rejects.toThrow("meanwhile");
});

test.each([
  ["pdf-mcp-server", "read_pdf", "a.pdf", "a.md"],
  ["powerpoint-mcp-server", "read_presentation", "a.pptx", "a.pdf"],
  ["mcp-server-office-parser", "read_document", "a.pptx", "cut.docx"],
  ["mcp-server-markdown-docs", "read_document", "a.md", "a.pdf"],
])("%s reads its own kind of document, and refuses another", async (id, tool, readable, refused) => {
  const root = await temporaryFolder();
  const files = {
    "a.md": "# Harvest",
    "a.pdf": samplePdf("Harvest"),
    "a.pptx": await presentationOf("<a:p><a:t>Harvest</a:t></a:p>"),
    "cut.docx": "PK",
  };
  for (const [name, content] of Object.entries(files)) await writeFile(path.join(root, name), content);
  const call = await connect(id, { ROOT_DIRECTORY: root });
  expect(await call(tool, { path: readable })).toContain("Harvest");
  await expect(call(tool, { path: refused })).rejects.toThrow(/reads only|damaged|not a Markdown/);
});

test("a stand-in says that its result is sample data", async () => {
  const call = await connect("email-mcp-server", {});
  expect(await call("search_mail", { query: "invoice" })).toContain("SAMPLE DATA");
});

test("a query changes nothing, a failed change is undone, and no other file is reached", async () => {
  const folder = await temporaryFolder();
  const call = await connect("mcp-server-sql-lite", { DATABASE_PATH: path.join(folder, "a.db") });
  await call("execute", { sql: "CREATE TABLE t (n); INSERT INTO t VALUES (9007199254740993)" });
  await expect(call("query", { sql: "DELETE FROM t" })).rejects.toThrow("readonly");
  await expect(call("execute", { sql: "DELETE FROM t; SELECT nothing" })).rejects.toThrow();
  await expect(call("query", { sql: `VACUUM INTO '${folder}/copy.db'` })).rejects.toThrow();
  expect(existsSync(path.join(folder, "copy.db"))).toBe(false);
  expect(JSON.parse(await call("query", { sql: "SELECT n FROM t" })).rows).toEqual([
    { n: "9007199254740993" },
  ]);
  const numbers = "WITH RECURSIVE many(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM many LIMIT 501)";
  // Before the rows, since an agent may see only the first of them.
  expect(await call("query", { sql: `${numbers} SELECT n FROM many` })).toMatch(/^\{"hasMore":true,/);
});

test("a service is called with the connector's token, a part of a list isn't taken for all of it, and a refusal is an error", async () => {
  const service = createServer(({ url = "", method, headers }, response) =>
    response
      .writeHead(method === "GET" ? 200 : 403, {
        "x-next-page": url.endsWith("=1") ? "2" : "",
        "x-total": "31",
      })
      .end(`${headers.authorization} ${url}`),
  ).listen(0, "127.0.0.1");
  onTestFinished(() => void service.close());
  await once(service, "listening");
  const BASE_URL = `http://127.0.0.1:${(service.address() as AddressInfo).port}/`;
  const call = await connect("gitlab-mcp-server", { BASE_URL, ACCESS_TOKEN: "t" });
  expect(await call("list_issues", { project: "a/b" })).toMatch(/part of the list, of 31 .* page 2/);
  expect(await call("list_issues", { project: "a/b", page: 2 })).toBe(
    "Bearer t /api/v4/projects/a%2Fb/issues?state=opened&page=2",
  );
  await expect(call("create_issue", { project: "a/b", title: "x" })).rejects.toThrow("403");
});

test("a list of Notion's that goes on says so before its entries", () => {
  const page = '{"object":"list","results":[{"id":"a"}],"next_cursor":"b","has_more":true}';
  expect(withCursorFirst(page)).toBe(
    '{"has_more":true,"next_cursor":"b","object":"list","results":[{"id":"a"}]}',
  );
  const last = page.replace('"b"', "null").replace("true", "false");
  expect(withCursorFirst(last)).toBe(last);
});
