/*
 * Runs the wiki service on real temporary folders, while dialogs, identity, downloads and cloud
 * pages are mocked. Nearly every test starts with openWiki, changes files on disk or the objects
 * it returns, calls the service and then looks at the disk again. Most calls need the id of an
 * open folder, so open() comes first. The index follows the disk with a delay, which is why tests
 * that depend on it wait. The last test needs no service and checks the location rules for several
 * platforms.
 */
import { chmod, mkdir, readdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { WIKI_READ_CHUNK_CHARS } from "@corvane/client-sdk/personalWiki/agentTools.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { createPersonalWikiService, type PersonalWikiOptions } from "../../main/personalWiki/service.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { createExternalMarkdownDocuments } from "./externalDocuments.ts";
import { PersonalWikiIndexes } from "./index/indexes.ts";
import { requireWikiLocation, usableDirectory } from "./repository/locations.ts";
import { createRepositoryPort } from "./repository/port.ts";
import { JsonDesktopPersonalWikiRepositoryStore } from "./repositoryStore.ts";
import { syncMarkdownVault } from "./vault.ts";
import { withDownload } from "./withDownload.ts";

const actorId = "0193f6d2-0000-7000-8000-00000000000a";
const workspaceId = "0193f6d2-0000-7000-8000-00000000000b";
const rules = { platform: process.platform, environment: {} };
const page = {
  status: "READY",
  mediaType: "text/plain",
  fileId: "f",
  sourceName: "a.txt",
  updatedAt: "2026",
};

/**
 * Builds a service with its own folder, registry and indexes, so that tests share nothing. The
 * returned objects are live: a test changes chosen, state or a mock, and the next call of the
 * service sees it.
 */
async function openWiki() {
  const folder = await temporaryFolder();
  const root = path.join(folder, "notes");
  await mkdir(root);
  // The dialog reads the path when it is called, so a test that sets another one opens a second
  // folder with the same service.
  const chosen = { path: root };
  const indexes = new PersonalWikiIndexes(path.join(folder, "indexes"), (root) =>
    usableDirectory(root, rules),
  );
  // Closes the indexes even when an expectation of the test has failed.
  onTestFinished(() => indexes.close());
  const shown = vi.fn(async () => undefined);
  // Collects what the desktop was asked to open or reveal, in order, and starts nothing.
  const given: string[] = [];
  const state = {
    authenticated: true,
    actorId,
    currentWorkspaceId: workspaceId,
    locale: "en-US",
    workspaces: [{ id: workspaceId, tenantId: workspaceId, role: "MEMBER" }],
  };
  // Without a response of its own, a test gets a 404 and thus the case of a file that cannot be
  // had.
  const download = vi.fn(async () => new Response(null, { status: 404 }));
  const pages = vi.fn(async () => ({ pages: [] as object[] }));
  const options = {
    client: { getPersonalWikiSnapshotV1: pages },
    identity: {
      // Gives out the same object each time, so a change to state.actorId is a change of account
      // for the service, even in the middle of a call.
      status: async () => state,
      localStatus: async () => state,
      localSessionIdentity: async () => ({ actorId: state.actorId, sessionId: "s" }),
      // Stays with the first account, whatever becomes of state.
      requireSession: async () => ({ actorId, sessionId: "s", accessToken: "t" }),
    },
    store: new JsonDesktopPersonalWikiRepositoryStore(path.join(folder, "registry")),
    port: createRepositoryPort({
      shell: {
        application: { platform: "linux" },
        dialogs: { open: async () => [chosen.path] },
        opener: {
          // Removes the entry for good, so that a deletion can be seen in the folder without a
          // desktop's trash.
          trashPath: (file: string) => rm(file, { recursive: true }),
          openPath: async (file: string) => void given.push(`opened ${path.basename(file)}`),
          revealPath: async (file: string) => void given.push(`revealed ${path.basename(file)}`),
        },
      } as never,
      rules,
      indexes,
      convertOffice: async () => ({ converter: "CORVANE", markdown: "Revenue" }),
      // No test here is meant to get as far as a preview; one that does gets this error.
      previewDocument: async () => {
        throw new Error("unexpected");
      },
    }),
    external: createExternalMarkdownDocuments({ open: shown, reportUnsavedText: async () => {} }),
    // Joins without a check, which leaves the refusal of a missing source file to the code that
    // reads it.
    resolveResource: async ({ directory, path: file }: { directory: string; path: string }) =>
      path.join(directory, file),
    withWorkspaceFile: async (_workspace: string, _file: string, name: string, use: never) =>
      withDownload(await download(), name, use),
    // Writes the vault even for an empty snapshot, so that files of earlier pages go, but names no
    // folder then: with no pages there is nothing to search.
    syncVault: async (_actor: string, _workspace: string, snapshot: { pages: readonly unknown[] }) => {
      const vault = path.join(folder, "vault");
      await syncMarkdownVault(vault, snapshot as never);
      return snapshot.pages.length > 0 ? vault : undefined;
    },
  } as unknown as PersonalWikiOptions;
  const wiki = createPersonalWikiService(options);
  // A folder that was just opened is the active one, so its id is read from there.
  const open = async () => (await wiki.openRepository(workspaceId)).activeRepositoryId as string;
  const at = (name: string) => path.join(root, name);
  return { wiki, folder, root, at, open, chosen, pages, shown, given, options, state, download };
}

test("a folder is opened, listed, renamed and removed; its files stay", async () => {
  const { wiki, root, at, open, chosen, folder, options } = await openWiki();
  const id = await open();
  const created = await wiki.createRepositoryEntry(workspaceId, id, {
    kind: "MARKDOWN",
    name: "Untitled",
    parentPath: "",
  });
  const again = () =>
    wiki.createRepositoryEntry(workspaceId, id, { kind: "MARKDOWN", name: "Untitled.md", parentPath: "" });
  // The extension is added where it is missing, so both spellings ask for Untitled.md; the second
  // and third call find it taken and count on to 1 and 2.
  expect([created.path, (await again()).path, (await again()).path]).toEqual([
    "Untitled.md",
    "Untitled 1.md",
    "Untitled 2.md",
  ]);
  // The heading follows the name that the file got, number included, not the one that was asked
  // for.
  expect(await readFile(at("Untitled 2.md"), "utf8")).toBe("# Untitled 2\n\n");
  // Renaming does not count on as creating does: a name that is taken is an error, and both files
  // stay as they are.
  await expect(
    wiki.renameRepositoryEntry(workspaceId, id, "Untitled 1.md", "MARKDOWN", "Untitled"),
  ).rejects.toThrow("ENTRY_EXISTS");
  await wiki.renameRepositoryEntry(workspaceId, id, "Untitled 1.md", "MARKDOWN", "计划");
  await wiki.deleteRepositoryEntry(workspaceId, id, "Untitled 2.md", "MARKDOWN");
  const listed = await wiki.queryRepository(workspaceId, id, { kind: "entries" });
  expect(listed.entries.map(({ path: entry }) => entry)).toEqual(["Untitled.md", "计划.md"]);

  chosen.path = path.join(folder, "second");
  await mkdir(chosen.path);
  // Both calls change the same stored list at once. If one wrote back a list that it had read
  // before the other's change, the second folder would be lost or the first would come back.
  const [second] = await Promise.all([open(), wiki.removeRepository(workspaceId, id)]);
  const { repositories, activeRepositoryId } = await wiki.localSnapshot(workspaceId);
  expect([repositories.map((each) => each.id), activeRepositoryId]).toEqual([[second], second]);
  // The bookmark is kept in the store for the host and is not part of what a snapshot shows.
  expect(Object.keys(repositories[0] ?? {})).not.toContain("bookmark");
  // Removal takes the folder off the list only; Untitled.md and 计划.md are still on disk.
  expect(await readdir(root)).toHaveLength(2);
  // A listed folder that has gone from the disk cannot be selected.
  await rm(chosen.path, { recursive: true });
  await expect(wiki.selectRepository(workspaceId, second)).rejects.toThrow("REPOSITORY_UNAVAILABLE");
  chosen.path = root;
  // The same folder gets its former id again, although it was off the list in between.
  expect(await open()).toBe(id);
  // A record that is not whole JSON is an error. Taken for an empty list, it would be overwritten
  // by the next save, and the member's folders would be forgotten.
  await writeFile(path.join(folder, "registry", actorId, `${workspaceId}.json`), "{");
  await expect(options.store.load(actorId, workspaceId)).rejects.toThrow("STATE_INVALID");
});

test("a new note is named after its title, unless a link leads to it", async () => {
  const { wiki, at, open } = await openWiki();
  // Takes the name that the first title leads to, so that the new note has to count on.
  await writeFile(at("Plan B- now.md"), "taken");
  // A link by name to a note that does not exist yet; renaming that note later would break it.
  await writeFile(at("Linking.md"), "[[Untitled 1]]");
  const id = await open();
  const name = async (file: string, text: string) => {
    await writeFile(at(file), text);
    // The file was written past the service, so the index learns of it later. The naming waits
    // until the index is ready and holds the file, or it would be judged on old data.
    await vi.waitFor(async () => {
      const found = await wiki.queryRepository(workspaceId, id, { kind: "entry", path: file });
      expect([found.index.state, found.entries.length]).toEqual(["READY", 1]);
    });
    return (await wiki.nameRepositoryDocument(workspaceId, id, file)).path;
  };
  // The emphasis marks go and the colon becomes a hyphen, which gives "Plan B- now"; that is
  // taken, so a 2 follows. The text itself stays as it was.
  expect(await name("Untitled.md", "# **Plan** B: now\n\nText")).toBe("Plan B- now 2.md");
  expect(await readFile(at("Plan B- now 2.md"), "utf8")).toBe("# **Plan** B: now\n\nText");
  // Linking.md leads to this name, so it stays in spite of the title.
  expect(await name("Untitled 1.md", "# Linked\n")).toBe("Untitled 1.md");
  // The title gives the name that the file has already, which must not count as taken and lead to
  // a 2.
  expect(await name("未命名.md", "# 未命名\n")).toBe("未命名.md");
  // This name is not one that a new note gets by itself, so the title does not replace it.
  expect(await name("Chosen.md", "# Other\n")).toBe("Chosen.md");
});

test("nothing outside the folder can be read or written, through links either", async () => {
  const { wiki, at, open, folder } = await openWiki();
  const id = await open();
  await writeFile(path.join(folder, "secret.md"), "secret");
  await symlink(path.join(folder, "secret.md"), at("link.md"));
  // A link to the parent folder: out/secret.md looks like a path inside the wiki, and only its
  // real path shows that it is not.
  await symlink(folder, at("out"));
  for (const outside of ["link.md", "out/secret.md"]) {
    await expect(wiki.readRepositoryDocument(workspaceId, id, outside)).rejects.toThrow("SCOPE_DENIED");
    await expect(
      wiki.saveRepositoryDocument(workspaceId, id, outside, "x", new Date().toISOString()),
    ).rejects.toThrow("SCOPE_DENIED");
    await expect(wiki.deleteRepositoryEntry(workspaceId, id, outside, "MARKDOWN")).rejects.toThrow(
      "SCOPE_DENIED",
    );
  }
  // Leads out by dots, by an absolute path, through the link, and by dots that first go down.
  // Either code will do, since it depends on the path which check refuses it first.
  for (const parentPath of ["../", "/tmp", "out", "a/../.."]) {
    const entry = { kind: "MARKDOWN", name: "x", parentPath } as const;
    await expect(wiki.createRepositoryEntry(workspaceId, id, entry)).rejects.toThrow(
      /SCOPE_DENIED|PATH_INVALID/,
    );
  }
  // The original of an office file is put into _attachments. With a link in its place, the copy
  // would land outside the wiki, so the link is refused here too.
  await symlink(folder, at("_attachments"));
  await writeFile(path.join(folder, "Q3.docx"), "office");
  const file = {
    directory: folder,
    directoryBookmark: "b",
    path: "Q3.docx",
    parentPath: "",
    name: "Q3.docx",
  };
  await expect(wiki.addFileToRepository(workspaceId, id, file)).rejects.toThrow("SCOPE_DENIED");
  // The refused save and deletion have left the file outside as it was.
  expect(await readFile(path.join(folder, "secret.md"), "utf8")).toBe("secret");
});

test("a click on a file opens it with its application, and starts no program", async () => {
  const { wiki, at, open, given } = await openWiki();
  const id = await open();
  // Has no extension, just like LICENSE; the execute permission alone tells the two apart.
  await writeFile(at("tool"), "", { mode: 0o755 });
  // The upper case and the harmless-looking .pdf in the middle must not hide that the last
  // extension is one of a program.
  const files = ["plan.xmind", "LICENSE", "Invoice.pdf.DESKTOP", "setup.exe", "tool"];
  for (const file of files) {
    if (file !== "tool") await writeFile(at(file), "");
    await wiki.openRepositoryEntry(workspaceId, id, file);
  }
  // Files that could start something are shown in their folder instead of being opened.
  expect(given).toEqual([
    "opened plan.xmind",
    "opened LICENSE",
    "revealed Invoice.pdf.DESKTOP",
    "revealed setup.exe",
    "revealed tool",
  ]);
});

test("names with blanks or a backslash reach their own file", async () => {
  const { wiki, at, root, open } = await openWiki();
  const id = await open();
  await mkdir(at("a"));
  // The third name begins with an ideographic space, which trim() removes too. If paths were
  // trimmed, the first three names would all lead to a.md.
  const names = ["a.md", " a.md", "\u3000a.md", "a/b.md"];
  // On Windows the backslash separates folders, so such a name cannot exist there. Elsewhere it is
  // a plain character, and turning it into a slash would lead to a/b.md.
  if (process.platform !== "win32") names.push("a\\b.md");
  // Each file holds its own name, so a mix-up shows in the text that is read.
  for (const name of names) await writeFile(at(name), name);
  for (const name of names) {
    const { bodyMarkdown, modifiedAt } = await wiki.readRepositoryDocument(workspaceId, id, name);
    expect(bodyMarkdown).toBe(name);
    await wiki.saveRepositoryDocument(workspaceId, id, name, `${name}, saved`, modifiedAt);
    expect(await readFile(at(name), "utf8")).toBe(`${name}, saved`);
  }
  await wiki.deleteRepositoryEntry(workspaceId, id, " a.md", "MARKDOWN");
  // The old path is taken as it stands, while the new name is trimmed and gets its extension: " c
  // " becomes c.md.
  await wiki.renameRepositoryEntry(workspaceId, id, "\u3000a.md", "MARKDOWN", " c ");
  expect((await readdir(root)).filter((name) => name !== "a\\b.md").toSorted()).toEqual([
    "a",
    "a.md",
    "c.md",
  ]);
});

test("a copy holds the user's text unchanged; an agent's note has its title below the properties", async () => {
  const { wiki, at, root, open } = await openWiki();
  const id = await open();
  const bodyMarkdown = "---\ntags: [a]\n---\n\n# My own words\n\nText  \n\n";
  // The parent folder does not exist, and the copy goes to the top of the wiki instead of failing.
  const note = { title: "Plan (mine)", parentPath: "gone/too", bodyMarkdown };
  const { path: copy } = await wiki.saveRepositoryDocumentCopy(workspaceId, id, note);
  // Even the blanks and empty lines at the end are kept, unlike in the replies below.
  expect([copy, await readFile(at(copy), "utf8")]).toEqual(["Plan (mine).md", bodyMarkdown]);
  const outside = await wiki.authorizeExternalMarkdown(at(copy));
  // The copy is put beside the document that the id stands for, here in the wiki's own folder.
  await wiki.saveExternalMarkdownCopy(outside, "Copy", bodyMarkdown);
  expect(await readFile(at("Copy.md"), "utf8")).toBe(bodyMarkdown);

  // The first text opens with properties, which have to stay at the top to be read as such, so the
  // title goes below them. In the second, an empty line follows the dashes: they are a rule, not
  // properties, and the title goes first. Blanks at the end shrink to one line break.
  for (const [text, expected] of [
    [bodyMarkdown, "---\ntags: [a]\n---\n\n# Reply\n\n# My own words\n\nText\n"],
    ["---\n\nAfter a line\n\n---\n", "# Reply\n\n---\n\nAfter a line\n\n---\n"],
  ] as const) {
    const reply = { title: "Reply", parentPath: "", bodyMarkdown: text };
    const added = await wiki.addReplyToRepository(workspaceId, id, reply);
    expect(await readFile(at(added.path), "utf8")).toBe(expected);
  }
  // Two copies and two replies: the second reply has the same title and still gets a file of its
  // own.
  expect(await readdir(root)).toHaveLength(4);
});

test("a save overwrites no other change, and works for the longest names", async () => {
  const { wiki, at, root, open } = await openWiki();
  const id = await open();
  // The sign takes three bytes in UTF-8, so the name has 84 × 3 + 3 = 255 bytes, the most that
  // common file systems allow. A temporary file named after it with something added could not be
  // created.
  const name = `${"记".repeat(84)}.md`;
  await writeFile(at(name), "# One\r\n");
  await chmod(at(name), 0o640);
  // The permissions are compared after the save, since a file that replaces another does not take
  // them over by itself.
  const { mode } = await stat(at(name));
  const read = await wiki.readRepositoryDocument(workspaceId, id, name);
  const save = (text: string, version: string) =>
    wiki.saveRepositoryDocument(workspaceId, id, name, text, version);
  // Line breaks are saved as \n, and the title comes from the new text.
  const saved = await save("# Two\r\nlines", read.modifiedAt);
  expect([saved.title, await readFile(at(name), "utf8"), (await stat(at(name))).mode]).toEqual([
    "Two",
    "# Two\nlines",
    mode,
  ]);
  // With a character that others' damaged texts bring along.
  const marked = "\uFEFF# 计划 \uFFFD";
  await writeFile(at("marked.md"), marked);
  const { modifiedAt: markedAt, bodyMarkdown } = await wiki.readRepositoryDocument(
    workspaceId,
    id,
    "marked.md",
  );
  await wiki.saveRepositoryDocument(workspaceId, id, "marked.md", `${bodyMarkdown}!`, markedAt);
  // The byte order mark outlives reading and saving, and a real U+FFFD in the file is not mistaken
  // for the trace of broken bytes.
  expect(await readFile(at("marked.md"), "utf8")).toBe(`${marked}!`);
  await rm(at("marked.md"));
  // As soon as the save has returned, and with a text of the same length.
  await writeFile(at(name), "# Six\nlines");
  await expect(save("mine", saved.modifiedAt)).rejects.toThrow("VERSION_CONFLICT");
  const { modifiedAt } = await wiki.readRepositoryDocument(workspaceId, id, name);
  // Three saves start from the same version. The first to get through changes it, so the other two
  // must fail; if checking and writing were not done as one step, several could succeed.
  const results = await Promise.allSettled(["a", "b", "c"].map((text) => save(text, modifiedAt)));
  expect(results.map(({ status }) => status).toSorted()).toEqual(["fulfilled", "rejected", "rejected"]);
  // The version is out of date by now as well, so the code shows that the size is checked first.
  await expect(save("x".repeat(17 * 1024 * 1024), modifiedAt)).rejects.toThrow("FILE_TOO_LARGE");
  // Neither the refused saves nor the successful ones leave a temporary file behind.
  expect(await readdir(root)).toEqual([name]);
});

test("replies keep their attachments beside them, and office files their original", async () => {
  const { wiki, at, root, open, folder } = await openWiki();
  const id = await open();
  await writeFile(path.join(folder, "r.pdf"), "pdf");
  const file = { directory: folder, directoryBookmark: "b", path: "r.pdf" };
  // The first heading gives way to the title. The question mark stays in the heading but becomes a
  // hyphen in the file name, and the brackets of the attachment's name are escaped so that they do
  // not end the link text.
  const reply = {
    parentPath: "",
    title: "Plan?",
    bodyMarkdown: "# Old\n\nText\n\n",
    attachments: [{ ...file, name: "Plan [2].pdf", mediaType: "application/pdf" }],
    images: [{ ...file, name: "photo.png", mediaType: "image/png" }],
  };
  const note = await wiki.addReplyToRepository(workspaceId, id, reply);
  const [assets = ""] = (await readdir(root)).filter((name) => name.startsWith("_conversation"));
  expect([note.path, note.bodyMarkdown]).toEqual([
    "Plan-.md",
    `# Plan?\n\nText\n\n[Plan \\[2\\].pdf](<${assets}/file-1.pdf>)\n\n![photo.png](<${assets}/image-2.png>)\n`,
  ]);
  // One count runs through attachments and images, so the image is number 2. The files do not keep
  // their own names, which stand in the link text.
  expect(await readdir(at(assets))).toEqual(["file-1.pdf", "image-2.png"]);
  // The note's link to the attachment counts as a backlink once the index has caught up with the
  // disk.
  await vi.waitUntil(async () => {
    const found = await wiki.queryRepository(workspaceId, id, {
      kind: "entry",
      path: `${assets}/file-1.pdf`,
    });
    return found.backlinkCount === 1;
  });
  // The title is a device name on Windows, but what makes this reply fail is the attachment, whose
  // file does not exist.
  const missing = {
    ...reply,
    title: "CON",
    attachments: [{ ...file, path: "no", name: "a.txt", mediaType: "" }],
  };
  await expect(wiki.addReplyToRepository(workspaceId, id, missing)).rejects.toThrow(
    "SOURCE_FILE_UNAVAILABLE",
  );
  // The first note and its folder are still the only entries: a reply that fails leaves neither a
  // note nor a half-filled folder.
  expect(await readdir(root)).toHaveLength(2);

  await writeFile(path.join(folder, "Q3 Report.docx"), "office");
  const office = { ...file, path: "Q3 Report.docx", name: "Q3 Report.docx", parentPath: "" };
  expect(await wiki.addFileToRepository(workspaceId, id, office)).toEqual({ path: "Q3 Report.md" });
  // The note links to the original in _attachments, with the blank written as %20. The two blanks
  // at the end of the line are a Markdown line break.
  expect(await readFile(at("Q3 Report.md"), "utf8")).toContain("](_attachments/Q3%20Report.docx)  \n");
});

test("a Markdown file brings its pictures along, alone and with the answer that names it", async () => {
  const { wiki, at, root, open, folder } = await openWiki();
  const id = await open();
  await mkdir(path.join(folder, "out/img"), { recursive: true });
  await writeFile(path.join(folder, "out/img/May sales.png"), "May");
  await writeFile(path.join(folder, "out/secret.txt"), "mine");
  // Four things that must stay as written: a picture on the web, one that does not exist, a file
  // that is no picture, and a plain link to a picture.
  const others = "![](https://a.example/b.png) ![](no.png) ![](secret.txt) [May](img/May%20sales.png)";
  const text = (picture: string) => `# Sales\n\n![May](${picture})\n\n${others}\n`;
  // The path is percent-encoded and has a title after it. To find the file, the title has to be
  // split off and %20 read as a blank; the new link carries no title.
  await writeFile(path.join(folder, "out/Report.md"), text('img/May%20sales.png "In euros"'));
  const file = { directory: folder, directoryBookmark: "b", path: "out/Report.md", name: "Report.md" };
  await wiki.addFileToRepository(workspaceId, id, { ...file, parentPath: "" });
  const folders = async () => (await readdir(root)).filter((name) => name.startsWith("_conversation"));
  const [own = ""] = await folders();
  expect(await readFile(at("Report.md"), "utf8")).toBe(text(`<${own}/image-1.png>`));
  expect(await readFile(at(`${own}/image-1.png`), "utf8")).toBe("May");

  const attachments = [{ ...file, mediaType: "text/markdown" }];
  const reply = { parentPath: "", title: "Done", bodyMarkdown: "See there.", attachments };
  await wiki.addReplyToRepository(workspaceId, id, reply);
  // The reply gets a folder of its own and does not share the one made for the single file.
  const [archive = ""] = (await folders()).filter((name) => name !== own);
  expect(await readdir(at(archive))).toEqual(["file-1.md", "image-2.png"]);
  // Here the document lies in the same folder as its picture, so the link is the bare name,
  // without the folder that Report.md needs.
  expect(await readFile(at(`${archive}/file-1.md`), "utf8")).toBe(text("<image-2.png>"));
});

test("a workspace's file is saved under its own name, but not for another account", async () => {
  const { wiki, open, root, download, state } = await openWiki();
  await open();
  const save = () => wiki.favorite(workspaceId, workspaceId, "shown.txt", undefined);
  // The download still answers with 404.
  await expect(save()).rejects.toThrow("SOURCE_FILE_UNAVAILABLE");
  // The encoded form of the header carries names beyond ASCII. This name wins over shown.txt, the
  // one passed in.
  const headers = { "Content-Disposition": `attachment; filename*=UTF-8''${encodeURIComponent("数据.csv")}` };
  download.mockImplementation(async () => new Response("a,b", { headers }));
  expect([(await save()).path, (await save()).path]).toEqual(["数据.csv", "数据 2.csv"]);
  // The account changes while the download is under way. A check made before it would not notice,
  // and the file would land in the wiki of the member who has left.
  download.mockImplementation(async () => {
    state.actorId = workspaceId;
    return new Response("a,b");
  });
  await expect(save()).rejects.toThrow(/NOT_FOUND|SCOPE_DENIED/);
  // The two earlier files are there, and nothing was added for the other account.
  expect(await readdir(root)).toHaveLength(2);
});

test("outside documents lead no further than the folder that was opened", async () => {
  const { wiki, folder, shown } = await openWiki();
  const at = (name: string) => path.join(folder, name);
  await mkdir(at("notes/sub"));
  for (const name of ["notes/a.md", "notes/sub/b.md", "other.md"]) await writeFile(at(name), `# ${name}`);
  // The single byte 0xE4 is not valid UTF-8, so this file cannot be read as text without loss.
  await writeFile(at("notes/latin.md"), Uint8Array.of(0xe4));
  await symlink(at("other.md"), at("notes/link.md"));
  const id = await wiki.authorizeExternalMarkdown(at("notes/a.md"));
  // The same file gets the same id, so opening it twice does not make two documents.
  expect(await wiki.authorizeExternalMarkdown(at("notes/a.md"))).toBe(id);
  await wiki.openExternalMarkdownLink(id, "sub/b.md#part");
  const [sub, title] = shown.mock.lastCall as unknown as [string, string];
  expect(title).toBe("b.md");
  // The way up from sub is allowed, since the limit is the folder of the document that was opened
  // first, not that of the one holding the link.
  await wiki.openExternalMarkdownLink(sub, "../a.md");
  // In order: up past the opened folder, out through a link, not Markdown, not UTF-8, and not
  // there.
  for (const [from, href, code] of [
    [sub, "../../other.md", "DENIED"],
    [id, "link.md", "DENIED"],
    [id, "a.txt", "DOCUMENT_INVALID"],
    [id, "latin.md", "DOCUMENT_INVALID"],
    [id, "missing.md", "ENOENT"],
  ] as const)
    await expect(wiki.openExternalMarkdownLink(from, href)).rejects.toThrow(code);
  // Two links were followed; the five refused ones have shown nothing.
  expect(shown).toHaveBeenCalledTimes(2);
  await rm(at("notes/a.md"));
  // The file is swapped for a link after its id was given out. An id therefore does not settle the
  // matter: the place is checked again when the document is read.
  await symlink(at("other.md"), at("notes/a.md"));
  await expect(wiki.readExternalMarkdown(id)).rejects.toThrow("DENIED");

  await wiki.saveExternalMarkdownCopy(id, "../a (mine)", "mine");
  // The slash in the title becomes a hyphen, so the dots cannot lead to the folder above.
  expect(shown.mock.lastCall).toEqual([expect.any(String), "..-a (mine).md"]);
  expect(await readFile(at("notes/..-a (mine).md"), "utf8")).toBe("mine");
});

test("agents search the open wiki, or the cloud pages as files", async () => {
  const { wiki, folder, open, root, pages } = await openWiki();
  // No folder is open and the cloud has no pages, so there is nothing to search.
  expect(await wiki.resolve(workspaceId)).toBeUndefined();
  // The title has 160 characters of three bytes each, 480 bytes in all. That is too long for a
  // file name, so the name has to be cut while the heading keeps its text.
  const body = { title: "计划：一".repeat(40), summary: "", bodyMarkdown: "text" };
  pages.mockResolvedValueOnce({ pages: [{ ...page, ...body, id: workspaceId }] });
  expect(await wiki.resolve(workspaceId)).toBe(path.join(folder, "vault"));
  const [name = ""] = await readdir(path.join(folder, "vault/sources"));
  expect(await readFile(path.join(folder, "vault/sources", name), "utf8")).toMatch(
    /^---\n[^]*---\n\n# 计划[^\n]*\n\ntext\n$/,
  );
  // A search shows no more than the name and the line.
  pages.mockResolvedValueOnce({ pages: [{ ...page, ...body, id: workspaceId, isOutdated: true }] });
  await wiki.resolve(workspaceId);
  // The warning is in the file name, where a search result shows it. One entry in all means that
  // the file under the former name has gone.
  expect(await readdir(path.join(folder, "vault/sources"))).toEqual([
    expect.stringMatching(/^outdated-copy/),
  ]);
  // The single answers are used up, so the mock gives no pages again and the old file must go.
  await wiki.resolve(workspaceId);
  expect(await readdir(path.join(folder, "vault/sources"))).toEqual([]);
  await open();
  // An open folder goes before the cloud pages.
  expect(await wiki.resolve(workspaceId)).toBe(root);
});

test("an agent reads whole notes in parts, and never of two wikis or two versions", async () => {
  const { wiki, at, open, chosen, folder } = await openWiki();
  const id = await open();
  // The emoji takes two UTF-16 units. The first part is expected to end right before it, so that
  // no part holds half a character.
  const text = `${"x".repeat(WIKI_READ_CHUNK_CHARS - 5)}😀${"y".repeat(100)}`;
  await writeFile(at("a.md"), text);
  const read = (request: object = {}) =>
    wiki.readWorkbenchWikiDocument(workspaceId, { path: "a.md", ...request });
  const first = await read();
  expect([first.content.length, first.nextOffset]).toEqual([WIKI_READ_CHUNK_CHARS - 5, first.content.length]);
  const { nextOffset: offset = 0, version } = first;
  const second = await read({ offset, version, repositoryId: id });
  expect([first.content + second.content, second.complete]).toEqual([text, true]);
  // An offset equal to the length is a valid end with nothing left to read; one more is an error.
  expect(await read({ offset: text.length })).toMatchObject({ content: "", complete: true });
  await expect(read({ offset: text.length + 1 })).rejects.toThrow("WIKI_READ_INVALID");
  await writeFile(at("a.md"), "changed");
  // Going on with the old offset in the new text would join parts of two versions, so the version
  // from the first read is refused.
  await expect(read({ offset, version })).rejects.toThrow("WIKI_READ_VERSION_CHANGED");

  await mkdir(at("plans"));
  const list = (request: object = {}) => wiki.listWorkbenchWikiEntries(workspaceId, { path: "", ...request });
  // The system tells of a new folder in its own time.
  await vi.waitFor(async () => {
    const { entries, complete } = await list();
    // Folders come before files, even where the alphabet says otherwise.
    expect([entries, complete]).toEqual([
      [
        { path: "plans", name: "plans", kind: "DIRECTORY" },
        { path: "a.md", name: "a.md", kind: "MARKDOWN" },
      ],
      true,
    ]);
  });
  await expect(list({ path: "a.md" })).rejects.toThrow("WIKI_LIST_NOT_DIRECTORY");
  chosen.path = path.join(folder, "second");
  await mkdir(chosen.path);
  await open();
  // A second page or part asked for by the first folder's id must not come from the folder that is
  // active now.
  await expect(list({ repositoryId: id, page: 2 })).rejects.toThrow("WIKI_LIST_SCOPE_CHANGED");
  await expect(read({ repositoryId: id })).rejects.toThrow("WIKI_READ_SCOPE_CHANGED");
});

// The platform is an argument, so the cases of all three systems run on whichever one the tests
// use. /private is refused because it holds /private/etc, while a folder named Library in a home
// folder is not the system's.
test.each([
  ["linux", "/", true],
  ["linux", "/usr/share/notes", true],
  ["linux", "/home/ann/Library", false],
  ["darwin", "/private", true],
  ["darwin", "/VOLUMES", true],
  ["darwin", "/Volumes/Data/Notes", false],
  ["darwin", "/Users/ann/Library", false],
  ["win32", "C:\\", true],
  ["win32", "c:\\program files\\Notes", true],
  ["win32", "\\\\?\\C:\\Notes", true],
  ["win32", "D:\\Notes", false],
] as const)("on %s a wiki in %s is refused: %s", (platform, folder, isRefused) => {
  // The variable is spelled with capitals and the case above without, which on Windows is the same
  // folder.
  const check = () =>
    requireWikiLocation(folder, { platform, environment: { ProgramFiles: "C:\\Program Files" } });
  if (isRefused) expect(check).toThrow("LOCATION_DENIED");
  else expect(check).not.toThrow();
});
