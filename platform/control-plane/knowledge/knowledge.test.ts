/*
 * Tests the knowledge centre as its clients meet it: start() brings up a control plane, and each
 * member's production client talks to it over HTTP, so that routes, rights and error codes are
 * tested along with the results. An import returns before the document has been read and indexed,
 * which is why the tests go through add, then ready, then find or an agent's query. Where a state
 * can't be reached through the client, such as a reading that was cut off, a test changes the
 * database and lets the processor resume.
 */
import { createKnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { PERSONAL_LIBRARY, type KnowledgeSourceRecord } from "@corvane/client-sdk/knowledge/records.ts";
import { knowledgeCenterBase, knowledgeCenterResource } from "@corvane/client-sdk/knowledge/resources.ts";
import { samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import iconv from "iconv-lite";
import { expect, test, vi } from "vitest";
import { DesktopDocumentOfficeFrames } from "../../../src/main/documents/officeFrames.ts";
import { noteWordsOf } from "../documents/text/words.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { SANDBOX_RUNTIME_ID } from "../executions/sandboxRuntime.ts";
import { executionQueue, executionResources } from "../executions/services.ts";
import { testTask, testWorker } from "../executions/testing/tasks.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { startProviderServer, TEST_PROVIDER_KEY } from "../models/testing/providerServer.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { documentProcessor } from "./processor.ts";
import { knowledgeCenterMigrations, strandedReviews } from "./store.ts";
import { setKnowledgeOfEmployee } from "./workers.ts";

interface Scope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly accessToken: string;
}

/**
 * Called anew by each test, which takes what it needs of the result: the workspace's own helpers,
 * the owner's client and the shortcuts below.
 */
async function start() {
  const started = await startTestWorkspace();
  const root = started.plane.baseUrl();

  /** The production client of one member. Failures have the server's code. */
  function clientOf(scope: Scope) {
    const { tenantId, workspaceId, accessToken } = scope;
    const base = `${root}${knowledgeCenterBase(tenantId, workspaceId)}`;
    const headers = { Authorization: `Bearer ${accessToken}` };
    // The body is read as text first, because an empty one isn't valid JSON. A failure is thrown
    // with the server's code as its message, so a test can expect it with toThrow("conflict").
    const read = async (response: Response) => {
      const text = await response.text();
      const answer = text === "" ? undefined : (JSON.parse(text) as unknown);
      if (!response.ok) throw new Error((answer as { code: string }).code);
      return answer;
    };
    return createKnowledgeCenterClient({
      scope,
      // With a body the request becomes a POST; without one, fetch falls back to GET.
      transport: async (path, body) =>
        read(
          await fetch(`${base}/${knowledgeCenterResource(path)}`, {
            headers: { ...headers, "Content-Type": "application/json" },
            ...(body !== undefined && { method: "POST", body: JSON.stringify(body) }),
          }),
        ),
      // No Content-Type is set here, since fetch has to write it with the boundary that it chose
      // for the form.
      upload: async (file, libraryId, maintenance, _signal, privacy) => {
        const form = new FormData();
        form.set("libraryId", libraryId);
        form.set("maintenance", String(maintenance));
        form.set("file", file);
        if (privacy?.sourceToken) form.set("sourceToken", privacy.sourceToken);
        return read(await fetch(`${base}/sources/upload`, { method: "POST", headers, body: form }));
      },
    });
  }

  const owner = clientOf(started.scope);
  // A library that the whole workspace may read and that has no reviewers. Tests that need a
  // closed or a reviewed one override single fields.
  const blank = {
    description: "",
    visibility: "workspace",
    readerIds: [],
    editorIds: [],
    reviewerIds: [],
  } as const;
  // The given fields are spread last, so they win over the blank ones.
  const addLibrary = (name: string, fields: object = {}) =>
    owner.api.createKnowledgeLibrary({ ...blank, name, ...fields });

  type Client = ReturnType<typeof clientOf>;
  // Adds a file in the two steps of the real client: the upload gives a source, and the import
  // makes a submitted document of it. It returns the document's id while the text may still be
  // waiting to be read.
  const add = async (
    client: Client,
    libraryId: string,
    name: string,
    text: string | Uint8Array<ArrayBuffer>,
    maintenance = false,
  ) => {
    const source = await client.upload(new File([text], name), libraryId, maintenance);
    const { saved, failed } = await client.api.importKnowledgeSources({
      libraryId,
      folderId: null,
      maintenance,
      submit: true,
      items: [{ sourceId: source.sourceId }],
    });
    // An import reports failures in its answer instead of throwing, so without this check a test
    // would go on with an empty id.
    expect(failed).toEqual([]);
    return saved[0]?.documentId ?? "";
  };
  // Polls until the document has been read and can be found by its words, and returns it in that
  // state, with the rowVersion that it then has.
  const ready = (client: Client, id: string) =>
    vi.waitFor(async () => {
      const document = await client.api.getKnowledgeDocument(id);
      expect(document.processing).toBeUndefined();
      expect(document.indexing.keywordReady).toBe(true);
      return document;
    });
  // Gives titles in the order of the results, as far as the first page goes.
  const find = async (client: Client, query: string) =>
    (await client.api.searchKnowledge({ query })).items.map(({ document }) => document.title);

  return { ...started, root, clientOf, owner, addLibrary, add, ready, find };
}

test("a member's document is reviewed before others find it, and they see only what was published", async () => {
  const { clientOf, owner, addMember, addLibrary, add, ready, find, scope } = await start();
  // The author may add documents but doesn't review; the reader can only look.
  const [author, reader] = [addMember("MEMBER"), addMember("VIEWER")].map(clientOf);
  // Tells the type checker that both are there, as elements taken from a mapped array may be
  // undefined.
  if (!author || !reader) throw new Error("no members");
  const library = await addLibrary("Finance", { reviewerIds: [scope.actorId] });
  // The title is the file's name without its ending, which is what find returns below.
  const id = await add(author, library.id, "付款.md", "# 账期\n供应商开票后三十天内付款。");
  const pending = await ready(author, id);
  expect(pending).toMatchObject({ reviewStatus: "pending", aiTagStatus: "unavailable" });
  // Until the review, the document is found by its author and not by the reader.
  expect([await find(author, "供应商付款"), await find(reader, "供应商付款")]).toEqual([["付款"], []]);
  // The reader hears notFound and not accessDenied, so the answer doesn't give away that something
  // is waiting there.
  await expect(reader.api.getKnowledgeDocument(id)).rejects.toThrow("notFound");
  // The author can see the document, so here the refusal says openly that the right is missing.
  await expect(
    author.api.changeKnowledgeLifecycle(id, "approve", { rowVersion: pending.rowVersion }),
  ).rejects.toThrow("accessDenied");

  const { items: reviews } = await owner.api.listKnowledgeReviews(1, 10);
  expect(reviews.map((document) => document.id)).toEqual([id]);
  // A rejection needs a reason. The refused call changes nothing, so the same rowVersion still
  // serves for the approval that follows.
  await expect(
    owner.api.changeKnowledgeLifecycle(id, "reject", { rowVersion: pending.rowVersion }),
  ).rejects.toThrow("reasonRequired");
  await owner.api.changeKnowledgeLifecycle(id, "approve", { rowVersion: pending.rowVersion });
  expect(await find(reader, "供应商付款")).toEqual(["付款"]);

  // The author now changes the published text from thirty to sixty days, which makes a second
  // revision that nobody has approved.
  const { text, rowVersion } = await author.api.getKnowledgeText(id, undefined);
  await author.api.saveKnowledgeText(id, { rowVersion, text: text.replace("三十", "六十") });
  await ready(author, id);
  // Readers keep getting the published text, and asking for the newer revision by its number is
  // refused.
  expect((await reader.api.getKnowledgeText(id, undefined)).text).toContain("三十");
  await expect(reader.api.getKnowledgeText(id, 2)).rejects.toThrow("accessDenied");
  // The reviewer gets both texts side by side to decide on the change.
  expect(await owner.api.getKnowledgeChanges(id)).toMatchObject({
    published: expect.stringContaining("三十"),
    submitted: expect.stringContaining("六十"),
  });
  // The first save has used up this rowVersion, so a second one from the same state is a conflict
  // instead of overwriting it.
  await expect(author.api.saveKnowledgeText(id, { rowVersion, text: "late" })).rejects.toThrow("conflict");
});

test("whoever manages a library publishes there without another reviewer; what moves stays published unless somebody reviews it", async () => {
  const { clientOf, owner, addMember, addLibrary, add, ready, find, scope } = await start();
  const reader = clientOf(addMember("VIEWER"));
  // One library without reviewers and one whose reviewer is the owner, who also manages both.
  const [open, reviewed] = [
    await addLibrary("Handbook"),
    await addLibrary("Finance", { reviewerIds: [scope.actorId] }),
  ];
  // The owner's own document goes into the reviewed library and is published without anybody
  // else's approval.
  const id = await add(owner, reviewed.id, "terms.md", "Thirty days");
  await ready(owner, id);
  const { rowVersion } = await owner.api.getKnowledgeText(id, undefined);
  await owner.api.saveKnowledgeText(id, { rowVersion, text: "Sixty days" });
  // Takes the current rowVersion before each step, as the step before has changed it, and tells
  // what a reader finds afterwards.
  const change = async (client: typeof owner, action: "submit" | "metadata", fields: object = {}) => {
    const { rowVersion: version } = await client.api.getKnowledgeDocument(id);
    await client.api.changeKnowledgeLifecycle(id, action, { rowVersion: version, ...fields });
    await ready(owner, id);
    return find(reader, "days");
  };
  expect(await change(owner, "submit")).toEqual(["terms"]);
  expect((await reader.api.getKnowledgeText(id, undefined)).text).toBe("Sixty days");
  // In the library without reviewers the document stays published after the move.
  expect(await change(owner, "metadata", { libraryId: open.id })).toEqual(["terms"]);
  // Moving it back puts it under review again, so readers lose sight of it although a manager has
  // moved it.
  expect(await change(owner, "metadata", { libraryId: reviewed.id })).toEqual([]);
});

test("reviewers hear of a document each time it is submitted, and new ones of what waits", async () => {
  const { clientOf, owner, addMember, addLibrary, add, ready, scope, client } = await start();
  const deputy = addMember("MEMBER", "deputy@example.com");
  const author = clientOf(addMember("MEMBER", "author@example.com"));
  // The id is split off because the update further down takes the library's fields without it.
  const { id: libraryId, ...library } = await addLibrary("Finance", { reviewerIds: [scope.actorId] });
  const id = await add(author, libraryId, "terms.md", "Net 30");
  await ready(author, id);
  // The default note serves as the reason that a rejection requires.
  const change = async (
    by: typeof owner,
    action: "submit" | "withdraw" | "reject",
    note = "Is it final?",
  ) => {
    const { rowVersion } = await by.api.getKnowledgeDocument(id);
    await by.api.changeKnowledgeLifecycle(id, action, { rowVersion, note });
  };
  // Reads a member's notifications of assignments and reduces each to whether it is still open.
  const requestsTo = async ({ workspaceId, accessToken }: typeof scope) => {
    const list = client.listNotificationsV1(workspaceId, "ASSIGNMENT", "", "", "", "", "", accessToken);
    return (await list).items.map(({ completed }) => (completed ? "done" : "open"));
  };
  // Withdrawing completes the first request, and submitting again makes a second one, hence one
  // open and one done.
  await change(author, "withdraw");
  await change(author, "submit");
  expect(await requestsTo(scope)).toEqual(["open", "done"]);
  // The rejection completes the second request, and the next submission opens a third.
  await change(owner, "reject");
  await change(author, "submit", "It is");
  expect(await requestsTo(scope)).toEqual(["open", "done", "done"]);
  const reviewerIds = [scope.actorId, deputy.actorId];
  // The deputy becomes a reviewer while the document waits and gets a request for it. The owner,
  // who has one already, doesn't get another.
  await owner.api.updateKnowledgeLibrary(libraryId, { ...library, reviewerIds });
  expect([await requestsTo(scope), await requestsTo(deputy)]).toEqual([["open", "done", "done"], ["open"]]);
});

test("administrators hear of a document that nobody is left to review", async () => {
  const { plane, clientOf, addMember, addLibrary, add } = await start();
  const author = clientOf(addMember("MEMBER", "author@example.com"));
  const [bob, cid] = [addMember("MEMBER", "bob@example.com"), addMember("MEMBER", "cid@example.com")];
  const library = await addLibrary("Finance", { reviewerIds: [bob.actorId, cid.actorId] });
  await add(author, library.id, "terms.md", "Thirty days");
  // Removes a member straight from the database and returns which reviews are then without a
  // reviewer.
  const leave = ({ actorId }: typeof bob) => {
    plane.sql.run`DELETE FROM memberships WHERE actor_id = ${actorId}`;
    return strandedReviews(plane).map(({ actorId: id, name }) => [id, name]);
  };
  // With one of the two reviewers left, somebody can still decide.
  expect(leave(bob)).toEqual([]);
  // Once both are gone, the document is listed once for each of its former reviewers.
  expect(leave(cid)).toEqual([
    [bob.actorId, "terms"],
    [cid.actorId, "terms"],
  ]);
});

// Each row has a query, a text and the parts of the text that must be marked. The rows cover words
// within unspaced Chinese, endings in English, Japanese and Korean particles, a German compound
// found by one of its parts, letters typed without their umlaut, and two languages in one query.
test.each([
  ["供应商 付款", "验收后由供应商开票，再付款。", ["供应商", "付款"]],
  ["payments", "The payment is due in 30 days.", ["payment"]],
  ["支払い条件", "支払いの条件は三十日です。", ["支払い", "条件"]],
  ["결제 조건", "결제 조건은 30일입니다.", ["결제", "조건"]],
  ["Vertrag Muller", "Die Mietverträge von Müller enden.", ["Mietverträge", "Müller"]],
  ["Rechnungen reimburse", "Jede Rechnung is a reimbursement.", ["Rechnung", "reimbursement"]],
])("finds and marks %s", async (query, text, marked) => {
  const { owner, add, ready } = await start();
  await ready(owner, await add(owner, PERSONAL_LIBRARY, "one.md", text));
  // A second document without any of the words makes sure that a total of 1 means a match and not
  // just everything there is.
  await ready(owner, await add(owner, PERSONAL_LIBRARY, "other.md", "Nothing of that kind"));
  const { items, total } = await owner.api.searchKnowledge({ query });
  expect(total).toBe(1);
  const excerpt = items[0]?.excerpt ?? [];
  expect(excerpt.filter(({ matched }) => matched).map((part) => part.text)).toEqual(marked);
  // The parts joined together give the text again, so marking has neither lost nor doubled a
  // letter.
  expect(excerpt.map((part) => part.text).join("")).toBe(text);
});

test("parts of words find what was indexed before words were noted", async () => {
  const { plane, owner, add, ready, find } = await start();
  await ready(owner, await add(owner, PERSONAL_LIBRARY, "Urlaubsregelung.md", "30 Tage im Jahr"));
  // Empties the table of words and fills it from the existing passages with noteWordsOf, as
  // happens for an index that was made without it.
  plane.database.exec(`DELETE FROM document_words; ${noteWordsOf("knowledge_passage_index")}`);
  // "Urlaub" is only the beginning of the word in the title, so this match depends on the words
  // that were just noted.
  expect(await find(owner, "Urlaub")).toEqual(["Urlaubsregelung"]);
});

test("what is asked for is found among hundreds of other words like it", async () => {
  const { owner, add, ready, find } = await start();
  const letters = Array.from("abcdefghijkl");
  // Twelve letters paired with twelve give 144 sections with three words each: 432 different words
  // that begin like the one asked for.
  const sections = letters.flatMap((one) =>
    letters.map(
      (other) => `# Teil\n${["", "n", "r"].map((end) => `Rechnungs${one}${other}${end}`).join(" ")}`,
    ),
  );
  // The word stands inside a compound in the second text and by itself in the third. Neither may
  // be crowded out by the many in the first.
  const texts = {
    Handbuch: sections.join("\n"),
    Verfahren: "Gesamtrechnungsgenehmigung",
    Ziele: "Jede Rechnung hat eine Frist.",
  };
  for (const [name, text] of Object.entries(texts))
    await ready(owner, await add(owner, PERSONAL_LIBRARY, `${name}.md`, text));
  // The names above are in alphabetical order, so the sorted titles can be compared with the keys
  // as they are.
  expect((await find(owner, "Rechnung")).toSorted()).toEqual(Object.keys(texts));
  // Both words are asked for in the plural, and "Ziele" is the one text that has both of them.
  // With a page size of 1, it has to come first.
  const request = { query: "Rechnungen Fristen", page: 1, pageSize: 1, locale: "en-US" } as const;
  expect((await owner.api.retrieveKnowledgeEvidence("", request)).items[0]?.title).toBe("Ziele");
});

test("agents find what only a document's title names", async () => {
  const { owner, add, ready } = await start();
  for (const name of ["Data sheet PX-370", "Data sheet PX-390", "Data sheet PX-380", "Garage rules"]) {
    // The data sheets share the same text word for word, so nothing but the title tells which one
    // answers the question.
    const text = name.startsWith("Data")
      ? "# Power\n\nIt consumes 512 W.\n\n# Weight\n\n20 kg"
      : "Badges open the gate.";
    await ready(owner, await add(owner, PERSONAL_LIBRARY, `${name}.md`, text));
  }
  const ask = async (query: string) => {
    const request = { query, page: 1, pageSize: 10, locale: "en-US" } as const;
    const { items } = await owner.api.retrieveKnowledgeEvidence("", request);
    return items.map(({ title, content }) => `${title}: ${content}`);
  };
  // The sheet asked for was added after the other two. The passage that answers is the one below
  // the heading "Power", not the weight.
  expect((await ask("How much power does the PX-380 consume?"))[0]).toBe(
    "Data sheet PX-380: It consumes 512 W.",
  );
  expect(await ask("garage")).toEqual(["Garage rules: Badges open the gate."]);
  // A word that stands neither in a title nor in a text gives no results, instead of the nearest
  // guess.
  expect(await ask("bakery")).toEqual([]);
});

test("agents hear which document of a title is the latest, also where a search finds only another", async () => {
  const { owner, addLibrary, addMember, clientOf, add, ready } = await start();
  const open = await addLibrary("Open");
  const closed = await addLibrary("Closed", { visibility: "members" });
  // Three documents get the title "Travel": two in the open library and the newest in the closed
  // one.
  const texts = [
    [open, "Hotels cost up to 140 euros."],
    [open, "Lodgings cost up to 120 euros."],
    [closed, "Directors go where they like."],
  ] as const;
  // They are added one by one in this order, which settles which of them is the latest.
  for (const [{ id }, text] of texts) await ready(owner, await add(owner, id, "Travel.md", text));
  await ready(owner, await add(owner, open.id, "Food.md", "Hotels have breakfast."));
  const request = { query: "hotels", page: 1, pageSize: 10, locale: "en-US" } as const;
  const ask = async ({ api }: typeof owner) => {
    const { items } = await api.retrieveKnowledgeEvidence("", request);
    return Object.fromEntries(items.map(({ title, edition }) => [title, edition]));
  };
  // A document whose title is its own has just the date on which it was stored.
  const alone = expect.stringMatching(/^stored on [\d-]{10}$/);
  // The owner sees all three, which lie in two libraries, so the edition also names the place.
  const travel = expect.stringMatching(/^in Open, .*, not the latest of 3 .* in different places$/);
  expect(await ask(owner)).toEqual({ Travel: travel, Food: alone });
  // The member can't read the closed library. They hear of two documents, not three, and of no
  // different places, so the third isn't betrayed by the count.
  const member = clientOf(addMember("MEMBER"));
  const known = expect.stringMatching(/^stored on .*, not the latest of 2 with this title$/);
  expect(await ask(member)).toEqual({ Travel: known, Food: alone });

  // The second document about travel is the latest that this member may read. Queries for
  // documents and the reading of one say the same about it.
  const { items } = await member.api.queryKnowledgeDocuments("", { ...request, query: "lodgings" });
  expect(items[0]?.edition).toContain(", the latest of 2");
  const documentId = items[0]?.document.id ?? "";
  const read = await member.api.readKnowledgeEvidence("", { documentId, page: 1, pageSize: 1 });
  expect(read.items[0]?.edition).toContain(", the latest of 2");
});

test("agents hear in which folders and libraries documents with one title lie, as each may be another customer's", async () => {
  const { owner, addLibrary, add, ready } = await start();
  const { id: libraryId } = await addLibrary("Customers");
  for (const name of ["Miller", "Cole"]) {
    const change = { action: "create", name, parentId: null } as const;
    const { items } = await owner.api.changeKnowledgeLibraryFolders(libraryId, change);
    // The answer lists all folders of the library, the new one among them, so it is picked by
    // name.
    const folderId = items.find((folder) => folder.name === name)?.id ?? "";
    // The length of the name makes the texts differ: 6 euros for Miller and 4 for Cole.
    const text = `Tents cost ${name.length} euros.`;
    const document = { libraryId, folderId, title: "Prices", text, format: "md" } as const;
    await ready(owner, (await owner.api.createKnowledgeDocument(document)).id);
  }
  // Added last and in another library, so this one is the latest of the three.
  await ready(owner, await add(owner, (await addLibrary("Poland")).id, "Prices.md", "Tents cost 9 euros."));
  const request = { query: "tents", page: 1, pageSize: 5, locale: "en-US" } as const;
  const { items } = await owner.api.retrieveKnowledgeEvidence("", request);
  // Keyed by content, since the title is the same for all. Places within one library are told
  // apart by the folder behind its name.
  expect(Object.fromEntries(items.map(({ content, edition }) => [content, edition]))).toEqual({
    "Tents cost 9 euros.": expect.stringMatching(/^in Poland, .*, the latest of 3 .* in different places$/),
    "Tents cost 6 euros.": expect.stringMatching(/^in Customers\/Miller, .*, not the latest of 3/),
    "Tents cost 4 euros.": expect.stringMatching(/^in Customers\/Cole, .*, not the latest of 3/),
  });
});

test("of reports that say the same, people and agents find the newest first", async () => {
  const { owner, add, ready, wait } = await start();
  const ids: string[] = [];
  // The three texts differ in one number alone, and wait puts a second between them, so age has to
  // settle the order.
  for (const count of [101, 102, 103]) {
    wait(1000);
    ids.push(await add(owner, PERSONAL_LIBRARY, "Stock.md", `There are ${count} tents in stock.`));
    await ready(owner, ids.at(-1) ?? "");
  }
  const request = { query: "tents in stock", page: 1, pageSize: 1 } as const;
  const firstPassage = async () =>
    (await owner.api.retrieveKnowledgeEvidence("", { ...request, locale: "en-US" })).items[0]?.content;
  // An agent's query and a member's search must both put the newest first, hence the check on
  // each.
  expect(await firstPassage()).toContain("103");
  const { items } = await owner.api.searchKnowledge({ query: request.query });
  expect(JSON.stringify(items[0]?.excerpt)).toContain("103");

  wait(1000);
  // Now the oldest document is edited. That makes it the newest, although it was added first and
  // its text has more words besides those asked for.
  const [oldest = ""] = ids;
  const { rowVersion } = await owner.api.getKnowledgeText(oldest, undefined);
  const text = "There are 104 tents in stock, and nobody has counted the poles, ropes and pegs.";
  await owner.api.saveKnowledgeText(oldest, { rowVersion, text });
  await ready(owner, oldest);
  expect(await firstPassage()).toContain("104");
});

test("agents hear that a list goes on behind the passage that answers them", async () => {
  const { owner, add, ready } = await start();
  // Sixty steps make the list too long for the passage that names it, so an agent has to learn
  // that more follows.
  const steps = Array.from({ length: 60 }, (_, step) => `${step + 1}. Hand over the keys of room ${step}.`);
  // This section is long as well, but it consists of two paragraphs that each stand alone. Length
  // by itself must not count as a list that goes on.
  const handover = ["a", "b"].map((part) => `Who resigns hands over ${`${part} `.repeat(400)}`).join("\n\n");
  const text = `# Leaving\n\nWhen somebody resigns:\n\n${steps.join("\n")}\n\n# Handover\n\n${handover}`;
  await ready(owner, await add(owner, PERSONAL_LIBRARY, "Staff.md", text));
  const request = { query: "resigns", page: 1, pageSize: 10, locale: "en-US" } as const;
  const { items } = await owner.api.retrieveKnowledgeEvidence("", request);
  // Passages are keyed by their topmost heading. Several under one heading fall together, and the
  // last one's value is compared.
  expect(Object.fromEntries(items.map(({ headingPath, isPart }) => [headingPath[0], isPart]))).toEqual({
    Leaving: true,
    Handover: false,
  });
});

test("agents hear which documents a search can't look into, as far as they may know of them", async () => {
  const { owner, addLibrary, addMember, clientOf, add, ready } = await start();
  const closed = await addLibrary("Closed", { visibility: "members" });
  const open = await addLibrary("Open");
  await ready(owner, await add(owner, open.id, "Baker.md", "A penalty is due."));
  // PDFs with nothing but a space on the page have no words to search. They aren't passed to
  // ready, and just their titles matter here.
  for (const { id, name } of [closed, open])
    await add(owner, id, `${name} scan.pdf`, new Uint8Array(Buffer.from(samplePdf(" "))));
  const request = { query: "penalty", page: 1, pageSize: 10, locale: "en-US" } as const;
  // Asks for passages and for documents, since both answers have to name what couldn't be
  // searched. The one hit in each is the baker's contract.
  const ask = async ({ api }: typeof owner) => {
    const found = [
      await api.retrieveKnowledgeEvidence("", request),
      await api.queryKnowledgeDocuments("", request),
    ];
    expect(found.map(({ total }) => total)).toEqual([1, 1]);
    return found.map(({ unsearched }) => unsearched?.titles.toSorted());
  };
  // The owner hears of both scans; the member hears only of the one in the open library, as the
  // title of the other would reveal it.
  expect(await ask(owner)).toEqual(Array(2).fill(["Closed scan", "Open scan"]));
  expect(await ask(clientOf(addMember("MEMBER")))).toEqual(Array(2).fill(["Open scan"]));
});

test("all of a member's favourites are listed, also the first of many", async () => {
  const { owner, add } = await start();
  const ids: string[] = [];
  // One more than the twenty recent documents that the home page lists, so a favourite would be
  // missing if that limit held for both lists.
  for (let index = 0; index < 21; index += 1) {
    const id = await add(owner, PERSONAL_LIBRARY, `${index}.md`, `Text ${index}`);
    await owner.api.setKnowledgeFavorite(id, { action: "add" });
    ids.push(id);
  }
  const { favorites } = await owner.api.getKnowledgeHome();
  expect(favorites.map(({ id }) => id).toSorted()).toEqual(ids.toSorted());
});

test("an excerpt shows the place where most of the words stand", async () => {
  const { owner, add, ready } = await start();
  // Thirty rows from B10 to B39. The word "torque" stands in each of them and "B37" in one.
  // String.raw keeps the backslash that escapes the bar inside a cell.
  const rows = Array.from(
    { length: 30 },
    (_, at) => String.raw`| Bolt B${at + 10} | torque ${at * 3 + 9} Nm\|dry |`,
  );
  await ready(owner, await add(owner, PERSONAL_LIBRARY, "bolts.md", `Torques\n\n${rows.join("\n")}`));
  const { items } = await owner.api.searchKnowledge({ query: "torque B37" });
  const texts = items[0]?.excerpt.map(({ text }) => text) ?? [];
  // The excerpt begins at the row where both words stand and not at the first row with "torque".
  expect(texts.slice(0, 4)).toEqual([" Bolt ", "B37", " ", "torque"]);
  // B37 is the row with index 27, and 27 * 3 + 9 is 90. The escaped bar is shown without its
  // backslash.
  expect(texts[4]).toMatch(/^ 90 Nm\|dry /);
});

// Each row names a migration, a title and the text that is put in place of the real one: a single
// digit, or a long run of Latin words.
test.each([
  ["read-pdfs-again", "one", "7"],
  ["read-long-pdfs-again", "报告", "Latin ".repeat(500)],
] as const)("a stored PDF whose text used to be lost is read again (%s)", async (migration, name, left) => {
  const { plane, owner, add, ready, find } = await start();
  await ready(owner, await add(owner, PERSONAL_LIBRARY, `${name}.pdf`, samplePdf("季度计划")));
  // A second PDF whose text is whole. It shows that the migration leaves alone what needs no new
  // reading.
  const other = await ready(owner, await add(owner, PERSONAL_LIBRARY, "other.pdf", samplePdf("年报")));
  // Puts the database into the state in which the real text is lost.
  plane.sql.run`UPDATE knowledge_passages SET content = ${left} WHERE content = '季度计划'`;
  plane.database.exec(knowledgeCenterMigrations[migration]);
  // With an empty index, the search below can succeed only if the text has really been read again
  // and indexed.
  plane.sql.run`DELETE FROM knowledge_passage_index`;
  plane.service(documentProcessor).resume();
  await vi.waitFor(async () => expect(await find(owner, "计划")).toEqual([name]));
  // Compares the whole record, so a changed version or time would show as well.
  expect(await owner.api.getKnowledgeDocument(other.id)).toEqual(other);
});

test("a text in an older encoding keeps its letters when somebody adds a word", async () => {
  const { owner, add, ready } = await start();
  // Both texts hold letters that would come out wrong if their bytes were taken for UTF-8.
  const texts = { gbk: "供应商开票后三十天内付款。", "windows-1252": "Zahlung: 1.200 € für Müller" };
  for (const [encoding, text] of Object.entries(texts)) {
    const content = new Uint8Array(iconv.encode(text, encoding));
    const id = await add(owner, PERSONAL_LIBRARY, `${encoding}.txt`, content);
    await ready(owner, id);
    // Reads the text, appends a word and saves it, as an editor would. The text that comes back
    // must have its old letters and the new word.
    const read = await owner.api.getKnowledgeText(id, undefined);
    await owner.api.saveKnowledgeText(id, { rowVersion: read.rowVersion, text: `${read.text} OK` });
    expect((await owner.api.getKnowledgeText(id, undefined)).text).toBe(`${text} OK`);
  }
});

test("stored documents are read again in the background, and nothing else about them changes", async () => {
  const { plane, owner, add, ready, find } = await start();
  // The first document has a word that is divided at a line's end, and the second will be made to
  // look like one that couldn't be read.
  const [known, unread] = [
    await ready(owner, await add(owner, PERSONAL_LIBRARY, "known.md", "A manu-\nfacturer")),
    await ready(owner, await add(owner, PERSONAL_LIBRARY, "unread.md", "A manufacturer")),
  ];
  // Removes the stored passages, so the search at the end finds only what the background reading
  // brings back.
  plane.sql.run`DELETE FROM knowledge_passages WHERE revision > 0`;
  plane.sql.run`UPDATE knowledge_documents
    SET data = json_set(data, '$.processing', 'failed', '$.parseFailure', 'UNREADABLE') WHERE id = ${unread.id}`;
  plane.database.exec(knowledgeCenterMigrations["read-office-again"]);
  plane.service(documentProcessor).resume();
  // The migration puts the documents into this table, and the processor takes each one out once it
  // is done. Zero means that all have been read.
  const left = () =>
    plane.sql.get`SELECT count(*) AS count FROM knowledge_documents_to_read_again`?.["count"];
  await vi.waitFor(() => expect(left()).toBe(0));
  expect((await find(owner, "manufacturer")).toSorted()).toEqual(["known", "unread"]);
  // For a document that had been read before, nothing visible may change, not even its version.
  expect(await owner.api.getKnowledgeDocument(known.id)).toEqual(known);
  // The failed one now counts as read, while the state of its tags is as before.
  const { aiTagStatus, fileMeta } = await owner.api.getKnowledgeDocument(unread.id);
  expect([aiTagStatus, fileMeta.parseStatus]).toEqual([unread.aiTagStatus, "ready"]);
});

test("a document whose tags a restart has cut off gets them, and its text isn't read again", async () => {
  const { plane, owner, add, ready, find } = await start();
  const { id } = await ready(owner, await add(owner, PERSONAL_LIBRARY, "terms.md", "Net 30"));
  const statusOf = async () => (await owner.api.getKnowledgeDocument(id)).aiTagStatus;
  // No model is connected in this test, so the tags end as unavailable. That state shows that the
  // processor has dealt with them.
  await vi.waitFor(async () => expect(await statusOf()).toBe("unavailable"));
  // Leaves the document as a restart in the middle of the tagging would.
  plane.sql.run`UPDATE knowledge_documents SET data = json_set(data, '$.aiTagStatus', 'processing')`;
  // The missing passage serves as a marker: it would come back if the processor read the text
  // again, and the last check shows that it hasn't.
  plane.sql.run`DELETE FROM knowledge_passages WHERE content = 'Net 30'`;
  plane.service(documentProcessor).resume();
  await vi.waitFor(async () => expect(await statusOf()).toBe("unavailable"));
  expect(await find(owner, "Net 30")).toEqual([]);
});

test("a document gets its tags though the model was busy for a moment", async () => {
  // The using declaration closes the provider's server when the test ends, also if it fails.
  using provider = await startProviderServer();
  const { plane, scope, owner, add, ready } = await start();
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["swift"], apiKey: TEST_PROVIDER_KEY });
  let isBusy = true;
  // The first request fails with 503 and switches the flag, so the tags can come only from a
  // second attempt.
  provider.answer = () => {
    // The second tag is too long and has to be dropped, so one tag is expected in the end.
    if (!isBusy) return JSON.stringify({ tags: ["Terms", "A sentence that is much too long to be a tag"] });
    isBusy = false;
    return { content: "", failure: { status: 503, code: "overloaded" } };
  };
  const { id } = await ready(owner, await add(owner, PERSONAL_LIBRARY, "terms.md", "Net 30"));
  await vi.waitFor(async () => expect((await owner.api.getKnowledgeDocument(id)).tags).toEqual(["Terms"]));
});

test("a colleague who was asked to work on a library's document edits it, but doesn't remove it", async () => {
  const { clientOf, owner, addMember, addLibrary, add, ready, scope, client } = await start();
  const [author, guest] = [addMember("MEMBER"), addMember("MEMBER", "guest@example.com")];
  const [hers, theirs] = [clientOf(author), clientOf(guest)];
  // The author is an editor of the library, while the guest has no role in it and gets in through
  // the shared document alone.
  const library = await addLibrary("Finance", { editorIds: [author.actorId], reviewerIds: [scope.actorId] });
  const id = await add(hers, library.id, "terms.md", "Net 30");
  const submitted = await ready(hers, id);
  // Counts the owner's assignments that are still open, which is how a request for review shows.
  const openReviews = async () => {
    const { items } = await client.listNotificationsV1(
      scope.workspaceId,
      "ASSIGNMENT",
      "",
      "",
      "",
      "",
      "",
      scope.accessToken,
    );
    return items.filter(({ completed }) => !completed).length;
  };
  expect(await openReviews()).toBe(1);
  await hers.api.shareKnowledgeDocument(id, { actorIds: [guest.actorId], canEdit: true });
  // Saved by the guest with the version of what was submitted, so the save can succeed only
  // through the right to edit that was shared.
  await theirs.api.saveKnowledgeText(id, { rowVersion: submitted.rowVersion, text: "Net 45" });
  // What was submitted is out of date, so nobody has to decide on it.
  expect(await openReviews()).toBe(0);
  const edited = await ready(theirs, id);
  // The client is told which actions are open to the guest, and the server refuses the missing one
  // by itself as well.
  expect(edited.actions).not.toContain("delete");
  const version = { rowVersion: edited.rowVersion };
  await expect(theirs.api.changeKnowledgeLifecycle(id, "delete", version)).rejects.toThrow("accessDenied");
  // The author deletes it with the same version, which shows that the guest's refused attempt has
  // changed nothing.
  const { rowVersion } = await hers.api.changeKnowledgeLifecycle(id, "delete", version);
  // Deleting puts the document among the deleted ones, and discarding ends it. The guest's attempt
  // isn't an error but touches nothing, so the owner still finds the one document.
  const discard = { action: "discard", scope: "team", checked: true, items: [{ id, rowVersion }] } as const;
  expect(await theirs.api.changeDeletedKnowledge(discard)).toEqual({ count: 0 });
  expect(await owner.api.changeDeletedKnowledge(discard)).toEqual({ count: 1 });
});

test("a revoked permission ends open previews, also one that is on its way", async () => {
  const { clientOf, owner, addMember, add, ready } = await start();
  const member = addMember("MEMBER");
  const colleague = clientOf(member);
  // The content needn't be a picture, since the test reads it as plain bytes.
  const id = await add(owner, PERSONAL_LIBRARY, "photo.png", "not really a picture");
  await ready(owner, id);
  const opening = { locale: "en-US", theme: "light" } as const;
  // Before the document is shared, the colleague can't even tell that it exists.
  await expect(colleague.api.openKnowledgeDocument(id, opening)).rejects.toThrow("notFound");
  const { items } = await owner.api.shareKnowledgeDocument(id, {
    actorIds: [member.actorId],
    canEdit: false,
  });
  const preview = await colleague.api.openKnowledgeDocument(id, opening);
  // Asks for bytes 4 to 9. In "not really a picture" the first four are "not ", so these six are
  // "really", and a status of 206 stands for a part of the whole.
  const load = (url = "") => fetch(url, { headers: { Range: "bytes=4-9" } });
  const part = await load(preview.frameUrl);
  expect([part.status, await part.text()]).toEqual([206, "really"]);
  // Ends the sharing after the preview was opened. Both addresses were handed out before and must
  // stop working nevertheless.
  await owner.api.endKnowledgeCollaboration(items[0]?.id ?? "");
  expect([(await load(preview.frameUrl)).status, (await load(preview.downloadUrl)).status]).toEqual([
    404, 404,
  ]);
});

test("an agent sees no more than its member and the employee for whom it works", async () => {
  const { plane, owner, addLibrary, add, ready, scope, client, clientOf, addMember } = await start();
  // One library for each case: given to the employee and readable, readable but not given, and
  // given but closed to the member.
  const libraries = [
    await addLibrary("Open"),
    await addLibrary("Unknown"),
    await addLibrary("Closed", { visibility: "members" }),
  ];
  // Each library gets one document that is named after it, so the titles and the libraries' names
  // can be compared with one another.
  for (const { id, name } of libraries)
    await ready(owner, await add(owner, id, `${name}.md`, "Flights are booked by the office."));
  const { tenantId, workspaceId, accessToken } = scope;
  const { id: workerId } = await client.createDigitalEmployeeV1(
    tenantId,
    workspaceId,
    testAgent("Mia"),
    accessToken,
  );
  // The links are set directly, with the owner's scope, as the test is about what they allow and
  // not about making them.
  for (const library of [libraries[0], libraries[2]])
    setKnowledgeOfEmployee(plane, scope, workerId, "library", library?.id ?? "", true);
  const member = clientOf(addMember("MEMBER"));
  // Asks in four ways, for passages, for documents by words, for all documents and for libraries,
  // and requires that all agree on what the employee knows.
  const ask = async (worker: string) => {
    const request = { query: "Who books flights?", page: 1, pageSize: 10, locale: "en-US" } as const;
    const [evidence, documents, all, known] = [
      await member.api.retrieveKnowledgeEvidence(worker, request),
      await member.api.queryKnowledgeDocuments(worker, request),
      await member.api.queryKnowledgeDocuments(worker, { ...request, query: "" }),
      await member.api.queryKnowledgeLibraries(worker, { ...request, query: "" }),
    ];
    const names = evidence.items.map(({ title }) => title).toSorted();
    for (const { items } of [documents, all])
      expect(items.map(({ document }) => document.title).toSorted()).toEqual(names);
    expect(known.items.map(({ name }) => name)).toEqual(names);
    return names;
  };
  // Without an employee, the member's own rights decide. With one, only what both may see is left.
  expect(await ask("")).toEqual(["Open", "Unknown"]);
  expect(await ask(workerId)).toEqual(["Open"]);
  // An id that belongs to no employee is refused. It isn't treated like a request without one.
  await expect(ask("00000000-0000-4000-8000-000000000000")).rejects.toThrow("accessDenied");
});

test("where others read, agents find only what is published in libraries open to everybody", async () => {
  const { owner, addLibrary, add, ready } = await start();
  const open = await addLibrary("Open");
  const closed = await addLibrary("Closed", { visibility: "members" });
  const text = "Flights are booked by the office.";
  // The same text in three places, so nothing but the place decides whether a document is found.
  const published = await add(owner, open.id, "Published.md", text);
  const board = await add(owner, closed.id, "Board.md", text);
  const own = await add(owner, PERSONAL_LIBRARY, "Mine.md", text);
  for (const id of [published, board, own]) await ready(owner, id);
  const request = { query: "Who books flights?", page: 1, pageSize: 10, locale: "en-US" } as const;
  // Takes the method as an argument, so that the normal and the open query get exactly the same
  // request.
  const titles = async (retrieve: typeof owner.api.retrieveKnowledgeEvidence) =>
    (await retrieve("", request)).items.map(({ title }) => title).toSorted();
  // The owner's own query finds all three. This shows that the shorter list below comes from the
  // open query and not from missing rights.
  expect(await titles(owner.api.retrieveKnowledgeEvidence)).toEqual(["Board", "Mine", "Published"]);
  expect(await titles(owner.api.retrieveOpenKnowledgeEvidence)).toEqual(["Published"]);
  const documents = await owner.api.queryOpenKnowledgeDocuments("", request);
  expect(documents.items.map(({ document }) => document.title)).toEqual(["Published"]);
  const libraries = await owner.api.queryOpenKnowledgeLibraries("", { ...request, query: "" });
  expect(libraries.items.map(({ name }) => name)).toEqual(["Open"]);
  // Knowing a document's id doesn't help: the open reading refuses the closed and the personal
  // document even to the owner.
  const read = async (documentId: string) =>
    (await owner.api.readOpenKnowledgeEvidence("", { documentId, page: 1, pageSize: 10 })).total;
  expect(await read(published)).toBe(1);
  await expect(read(board)).rejects.toThrow();
  await expect(read(own)).rejects.toThrow();
});

test("an employee knows what it is linked to, and each member sees the links to what they may read", async () => {
  const { plane, wait, owner, addLibrary, add, ready, scope, client, addMember } = await start();
  const { tenantId, workspaceId, accessToken } = scope;
  const workspace = [tenantId, workspaceId] as const;
  const { id: workerId } = await client.createDigitalEmployeeV1(...workspace, testAgent("Mia"), accessToken);
  const [rules, board, legal] = [
    await addLibrary("Rules"),
    await addLibrary("Board", { visibility: "members" }),
    await addLibrary("Legal"),
  ];
  // The folder's id comes out of the returned list, in which it is the only one so far.
  const { items: folders } = await owner.api.changeKnowledgeLibraryFolders(rules.id, {
    action: "create",
    name: "Travel",
    parentId: null,
  });
  const [folderId = ""] = folders.map(({ id }) => id);
  const text = "Flights are booked by the office.";
  const document = await add(owner, legal.id, "Terms.md", text);
  const own = await add(owner, PERSONAL_LIBRARY, "Mine.md", text);
  // Lies in the folder and will reach the employee through the folder's link, without a link of
  // its own.
  await owner.api.createKnowledgeDocument({
    libraryId: rules.id,
    folderId,
    title: "Trips",
    text,
    format: "md",
  });
  // Lies beside the linked document in the same library. It must not turn up in any answer below.
  await add(owner, legal.id, "Unlinked.md", text);
  await ready(owner, document);

  // An empty selection to which each call adds its changes. It has no removedDocumentIds, which
  // the server takes as nothing to remove.
  const nothing = {
    documentIds: [],
    folderIds: [],
    libraryIds: [],
    removedFolderIds: [],
    removedLibraryIds: [],
  };
  const link = (changes: object, token = accessToken) =>
    client.associateDigitalEmployeeKnowledgeDocuments(
      ...workspace,
      workerId,
      { ...nothing, ...changes },
      token,
    );
  // Lists the links as the owner of the token sees them, with the kind before the name.
  const linked = async (token = accessToken) => {
    const query = { scope: "bound", query: "", page: 1, pageSize: 50, locale: "en-US" } as const;
    const { items } = await client.digitalEmployeeLibraries(...workspace, workerId, query, token);
    return items.map(({ kind, name }) => `${kind} ${name}`);
  };
  const worker = { ...testWorker, id: workerId, kind: "DIGITAL_EMPLOYEE" } as const;
  const task = testTask("Who books flights?", { worker, runtimeId: SANDBOX_RUNTIME_ID });
  const execution = plane.service(executionQueue).enqueue({ ...scope, locale: "en-US" }, task);
  // Collects what all providers of execution resources say for this employee, and so also the
  // instruction that depends on its links.
  const toldInTasks = () =>
    JSON.stringify(plane.services(executionResources).map((resolve) => resolve(execution, worker)));
  expect(toldInTasks()).not.toContain("libraries");
  // One link of each kind. The library of the board is still empty and adds no answers.
  await link({ documentIds: [document], folderIds: [folderId], libraryIds: [board.id] });
  expect(toldInTasks()).toContain("libraries");
  // The order is by kind, as KNOWLEDGE_KINDS gives it, and not by name across all of them.
  expect(await linked()).toEqual(["library Board", "folder Travel", "document Terms"]);
  const request = { query: "Who books flights?", page: 1, pageSize: 10, locale: "en-US" } as const;
  const answered = async () =>
    (await owner.api.retrieveKnowledgeEvidence(workerId, request)).items.map(({ title }) => title).toSorted();
  // "Terms" comes through its own link and "Trips" through the folder.
  await vi.waitFor(async () => expect(await answered()).toEqual(["Terms", "Trips"]));

  // A changed file is another document. The employee has only the first one, and hears that.
  await ready(owner, await add(owner, legal.id, "Terms.md", "Flights are booked by whoever flies."));
  const found = await owner.api.retrieveKnowledgeEvidence(workerId, request);
  const read = await owner.api.readKnowledgeEvidence(workerId, {
    documentId: document,
    page: 1,
    pageSize: 1,
  });
  // The newer file has the same title but no link. Its text stays unknown to the employee, while
  // the edition tells that something newer exists.
  expect(found.items.map(({ title, edition = "" }) => [title, /not the latest of 2/.test(edition)])).toEqual(
    expect.arrayContaining([
      ["Terms", true],
      ["Trips", false],
    ]),
  );
  expect(read.items[0]?.edition).toContain("not the latest of 2");

  // Its next version takes the place of what the employee has.
  wait(1000);
  // The new file is uploaded as a source like any other, but the import below names the document
  // that it replaces.
  const { sourceId } = await owner.upload(new File(["Ann books flights."], "Terms.md"), legal.id, false);
  const { rowVersion } = await ready(owner, document);
  const target = { libraryId: legal.id, folderId: null, maintenance: false, submit: true };
  // The document keeps its id when its content is replaced, so the employee's link to it goes on
  // holding.
  const items = [{ sourceId, replaces: { id: document, rowVersion } }];
  await owner.api.importKnowledgeSources({ ...target, items });
  await vi.waitFor(async () => {
    const { items: known } = await owner.api.retrieveKnowledgeEvidence(workerId, request);
    // Cuts the edition off behind its first comma, as the part before it has the date of storing.
    expect(known.map(({ content, edition }) => [content, edition?.replace(/.*?, /, "")])).toContainEqual([
      "Ann books flights.",
      "the latest of 2 with this title",
    ]);
  });

  const member = addMember("MEMBER");
  // The closed library of the board is missing for this member, though the link is there and the
  // owner sees it.
  expect(await linked(member.accessToken)).toEqual(["folder Travel", "document Terms"]);
  // Reading an employee's links doesn't include the right to change them.
  await expect(link({ libraryIds: [legal.id] }, member.accessToken)).rejects.toThrow();
  // The owner could read this document, but a personal one can't be given to an employee.
  await expect(link({ documentIds: [own] })).rejects.toThrow("KNOWLEDGE_LIBRARY_NOT_FOUND");

  // Takes away the folder and the document. Only the empty library is left, so there is nothing
  // more to answer with.
  await link({ removedFolderIds: [folderId], removedDocumentIds: [document] });
  expect(await linked()).toEqual(["library Board"]);
  expect(await answered()).toEqual([]);
});

test("uploads beyond a limit are refused, and leave nothing", async () => {
  const { owner, addLibrary, clientOf, addMember } = await start();
  // The limit is 1 MB for this library. One byte more than 2 ** 20 is enough to be refused.
  const { id } = await addLibrary("Small", { maximumFileMb: 1 });
  const upload = (name: string, size: number, libraryId = id) =>
    owner.upload(new File([new Uint8Array(size)], name), libraryId, false) as Promise<KnowledgeSourceRecord>;
  await expect(upload("a.exe", 10)).rejects.toThrow("uploadTypeError");
  await expect(upload("a.txt", 0)).rejects.toThrow("uploadEmptyError");
  await expect(upload("a.txt", 2 ** 20 + 1)).rejects.toThrow("uploadSizeError");
  const { sourceId } = await upload("a.txt", 10);
  // The source was uploaded for the library "Small". Importing it into another one fails for that
  // item, and the answer reports it without an error for the whole request.
  const target = { folderId: null, maintenance: false, submit: false, items: [{ sourceId }] };
  expect(await owner.api.importKnowledgeSources({ ...target, libraryId: PERSONAL_LIBRARY })).toEqual({
    saved: [],
    failed: [{ sourceId, code: "uploadTargetChanged" }],
  });
  // Imports the same source as often as it is called. A repeated request gives the same answer,
  // and the list below still has one document.
  const save = () => owner.api.importKnowledgeSources({ ...target, libraryId: id });
  expect((await save()).saved).toHaveLength(1);
  // The first response got lost.
  expect(await save()).toEqual(await save());
  expect((await owner.api.listKnowledgeDocuments({ libraryId: id })).total).toBe(1);
  // A source belongs to the member who uploaded it, so for somebody else nothing is saved.
  const stranger = clientOf(addMember("MEMBER"));
  expect(await stranger.api.importKnowledgeSources({ ...target, libraryId: id })).toMatchObject({
    saved: [],
  });
});

test("a text is created once, takes actions while it is read, and is edited only if it can be saved", async () => {
  const { owner, ready, client, scope } = await start();
  const { tenantId, workspaceId, accessToken } = scope;
  const { api } = owner;
  const asked = { libraryId: PERSONAL_LIBRARY, folderId: null, title: "Plan", format: "md" } as const;
  // The client chooses the id, so that a repeated request can be recognized as the same one.
  const id = crypto.randomUUID();
  const made = await api.createKnowledgeDocument({ ...asked, text: "one", id });
  // The first response got lost.
  expect((await api.createKnowledgeDocument({ ...asked, text: "one", id })).id).toBe(made.id);
  expect((await api.listKnowledgeDocuments({ libraryId: PERSONAL_LIBRARY })).total).toBe(1);

  // Reading the text in the background raises the rowVersion, though no person has changed
  // anything.
  const read = await ready(owner, id);
  expect(read.rowVersion).toBeGreaterThan(made.rowVersion);
  const rename = (rowVersion: number, title: string) =>
    api.changeKnowledgeLifecycle(id, "metadata", { rowVersion, title });
  // The version from before the reading is still accepted, so members needn't wait for it. After
  // the renaming, the other version is out of date.
  const renamed = await rename(made.rowVersion, "Plan A");
  await expect(rename(read.rowVersion, "Plan B")).rejects.toThrow("conflict");

  // Half of a request for JSON, as line ends and quotes take twice as much there.
  const longest = '"\n'.repeat(250 * 1024);
  const save = (rowVersion: number, text: string) => api.saveKnowledgeText(id, { rowVersion, text });
  // The text has 512,000 characters, each of which becomes two in JSON. It can be saved and also
  // still counts as editable.
  const saved = await save(renamed.rowVersion, longest);
  expect(saved.textEditable).toBe(true);
  // One character is taken off and an "é" is added, which has two bytes in UTF-8. The text is as
  // long as before in characters but one byte over the limit.
  await expect(save(saved.rowVersion, `${longest.slice(1)}é`)).rejects.toThrow("uploadSizeError");

  // Copying the document a second time gives the same page, and the snapshot below has one page
  // with the complete text.
  const copy = () => api.addKnowledgeWikiPage({ documentId: id });
  expect(await copy()).toEqual(await copy());
  const { pages } = await client.getPersonalWikiSnapshotV1(tenantId, workspaceId, "", accessToken);
  expect(pages.map(({ bodyMarkdown }) => bodyMarkdown === longest)).toEqual([true]);
});

test("a copy in somebody's wiki is outdated once its document has changed, or its file was added again", async () => {
  const { owner, add, ready, client, scope } = await start();
  const { tenantId, workspaceId, accessToken } = scope;
  const ids = new Map<string, string>();
  // One document for each way a copy can age: by an edit, by a file of the same name, and one that
  // stays as it is.
  for (const name of ["Edited", "Added", "Same"]) {
    const id = await add(owner, PERSONAL_LIBRARY, `${name}.md`, name);
    await ready(owner, id);
    ids.set(name, id);
    await owner.api.addKnowledgeWikiPage({ documentId: id });
  }
  const outdated = async () =>
    (await client.getPersonalWikiSnapshotV1(tenantId, workspaceId, "", accessToken)).pages
      .filter(({ isOutdated }) => isOutdated)
      .map(({ title }) => title);
  // Right after copying nothing is outdated, so the marks further down come from the changes.
  expect(await outdated()).toEqual([]);
  const edited = ids.get("Edited") ?? "";
  const { rowVersion } = await owner.api.getKnowledgeDocument(edited);
  await owner.api.saveKnowledgeText(edited, { rowVersion, text: "New" });
  // A file with the same name is added as another document, and the copy of the first one counts
  // as outdated all the same.
  await add(owner, PERSONAL_LIBRARY, "Added.md", "New");
  expect(await outdated()).toEqual(["Edited", "Added"]);
});

test("folders can be moved to the same spot again and again", async () => {
  const { api } = (await start()).owner;
  for (const name of ["a", "b", "c"])
    await api.changePersonalKnowledgeFolders({ action: "create", name, parentId: null });
  let { items } = await api.listKnowledgeFolders(PERSONAL_LIBRARY);
  // The new folders start at the places 1, 2 and 3, and each round halves the gap behind the
  // first. Some fifty halvings use it up, so 130 rounds get past the point where placesBeside
  // numbers the siblings anew.
  for (let round = 0; round < 130; round += 1) {
    const [first, second, third] = items;
    if (!first || !second || !third) throw new Error("no folders");
    // The answer replaces the list, because each change raises the version of the moved folder and
    // the next round has to send it.
    ({ items } = await api.changePersonalKnowledgeFolders({
      action: "reorder",
      id: third.id,
      version: third.version,
      targetId: second.id,
      targetVersion: second.version,
      position: "before",
    }));
    expect(items.map(({ id }) => id)).toEqual([first.id, third.id, second.id]);
  }
});

test("the pages of a search are one search, whose results can be rated", async () => {
  const { owner, add, ready, addMember, clientOf } = await start();
  for (const name of ["a.md", "b.md"])
    await ready(owner, await add(owner, PERSONAL_LIBRARY, name, "Tea rules"));
  // Two documents with the same text on pages of one, so both pages are needed to see them all.
  const first = await owner.api.searchKnowledge({ query: "tea", pageSize: 1 });
  // Another request between the pages must not make the second page a new search.
  await owner.api.getKnowledgeHome();
  const second = await owner.api.searchKnowledge({ query: "tea", pageSize: 1, page: 2 });
  expect(second.searchSession).toBe(first.searchSession);
  // The two match equally well, so without a steady order one could stand on both pages and the
  // other on none.
  expect(new Set([...first.items, ...second.items].map(({ document }) => document.title)).size).toBe(2);
  // Few of its words stand in any document.
  const question = { query: "Which tea rules apply to visitors from Kyoto?", pageSize: 1 };
  const pages = [
    await owner.api.searchKnowledge(question),
    await owner.api.searchKnowledge({ ...question, page: 2 }),
  ];
  expect(new Set(pages.flatMap(({ items }) => items.map(({ document }) => document.title))).size).toBe(2);
  // The rating names no document and so is meant for the search as a whole.
  const rating = { searchSession: first.searchSession, rating: "unhelpful", comment: "Too old" } as const;
  await owner.api.rateKnowledgeSearch(rating);
  // Another member can't rate it even with the right session, as a search belongs to whoever made
  // it.
  await expect(clientOf(addMember("MEMBER")).api.rateKnowledgeSearch(rating)).rejects.toThrow("notFound");
  const { items } = await owner.api.listKnowledgeSearchFeedback(1, 10);
  expect(items).toMatchObject([{ query: "tea", rating: "unhelpful", comment: "Too old" }]);
});

test("a PDF opens as pages in a frame that the desktop trusts, with pictures under the same ticket", async () => {
  const { owner, add, ready, root } = await start();
  const id = await add(owner, PERSONAL_LIBRARY, "plan.pdf", samplePdf("Quarterly plan"));
  expect((await ready(owner, id)).kind).toBe("pdf");
  const preview = await owner.api.openKnowledgeDocument(id, { locale: "en-US", theme: "dark" });
  // The desktop's own check of frame addresses, run here on what the server has really sent, so
  // that the two can't drift apart.
  const frames = new DesktopDocumentOfficeFrames(() => Date.parse("2026-05-04T08:00:00Z"));
  // The frames know an address only from a remembered preview, so this has to come before the
  // question whether it is allowed.
  frames.rememberConfiguration(preview);
  expect(frames.allows(preview.frameUrl ?? "")).toBe(true);
  // Fetched without the member's token. The address itself carries what is needed, as a frame
  // can't send such a header.
  const page = await (await fetch(preview.frameUrl ?? "")).text();
  expect(page).toContain("Quarterly plan");
  // The picture's address is taken out of the page and has no host of its own, so the root is put
  // in front of it.
  const picture = await fetch(root + (/src="([^"]+)"/.exec(page)?.[1] ?? ""));
  expect([picture.status, picture.headers.get("Content-Type")]).toEqual([200, "image/png"]);
  expect((await fetch(`${preview.frameUrl}/2`)).status).toBe(404);
});
