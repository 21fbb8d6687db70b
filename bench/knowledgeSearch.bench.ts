/** A search with the same 50 hits among 50,000 documents and among 500. */
import { createKnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { knowledgeCenterBase, knowledgeCenterResource } from "@corvane/client-sdk/knowledge/resources.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { mergeEvents } from "../platform/control-plane/events/eventLog.ts";
import { indexTitle, insertPassages } from "../platform/control-plane/knowledge/passages.ts";
import { documents } from "../platform/control-plane/knowledge/store.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { median, report } from "./report.ts";

/**
 * Seeds two control planes, one with 500 documents and one with 50,000, each holding 50 that
 * match, and times the same queries against both. Seeding writes straight into the store in this
 * process, while the timed searches go through the client and HTTP. What gets reported per query
 * is the large centre's median divided by the small one's, so the speed of the machine largely
 * cancels out.
 */
const ROUNDS = 41;
const HITS = 50;
const BATCH = 1000;
const QUERIES = ["供应商付款", "supplier payment", "支払い条件"];
/**
 * Has to match each of the three queries while OTHER matches none of them, because search throws
 * unless exactly 50 documents are found.
 */
const MATCHING = "供应商开票后三十天内付款。 The supplier gets the payment in 30 days. 支払いの条件。";
const OTHER = "仓库每月盘点一次，结果报给主管。 Stock is counted every month. 在庫は毎月確認します。";

async function centreWith(size: number) {
  const plane = await startControlPlane();
  const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
  const control = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await control.createWorkspaceV1(names, accessToken);
  const scope = { tenantId, workspaceId, actorId };
  const base = `${plane.baseUrl()}${knowledgeCenterBase(tenantId, workspaceId)}`;
  const headers = { Authorization: `Bearer ${accessToken}`, "Content-Type": "application/json" };
  const { api } = createKnowledgeCenterClient({
    scope,
    upload: () => Promise.reject(new Error("unused")),
    async transport(path, body) {
      // Without a body this is false, and spreading false adds nothing, so fetch falls back to a
      // plain GET.
      const write = body !== undefined && { method: "POST", body: JSON.stringify(body) };
      const response = await fetch(`${base}/${knowledgeCenterResource(path)}`, { headers, ...write });
      if (!response.ok) throw new Error(await response.text());
      return response.json();
    },
  });
  const { id: libraryId } = await api.createKnowledgeLibrary({
    name: "Rules",
    description: "",
    visibility: "workspace",
    readerIds: [],
    editorIds: [],
    reviewerIds: [],
  });

  const add = (index: number) => {
    const document = documents.create(plane, scope, "KnowledgeDocumentCreated", {
      libraryId,
      ownerId: actorId,
      folderId: null,
      title: `Notes ${index}`,
      fileName: `${index}.md`,
      extension: "md",
      kind: "text",
      mediaType: "text/markdown",
      byteSize: 100,
      revision: 1,
      parsedRevision: 1,
      publishedRevision: 1,
      reviewStatus: "published",
      reviewNote: null,
      submittedBy: null,
      processing: null,
      parseFailure: null,
      speechStatus: null,
      aiTagStatus: "skipped",
      tags: [],
      tagsReviewed: false,
      deletedAt: null,
      deletedBy: null,
    });
    // The record has to exist first, since both the title index and the passages are filled from
    // it.
    indexTitle(plane, document);
    // Spreads the matches evenly: with 500 documents every 10th one matches (0, 10, up to 490),
    // with 50,000 every 1,000th. The size must be a multiple of 50, or the count of matches would
    // be off. The index at the end makes each content different.
    const content = `${index % (size / HITS) === 0 ? MATCHING : OTHER} ${index}`;
    insertPassages(plane, document, 1, 0, [{ headingPath: [], content }]);
  };
  for (let start = 0; start < size; start += BATCH) {
    // One transaction per 1,000 documents, so the large centre takes 50 of them and the small one
    // a single one that stops at 500.
    plane.transaction(() =>
      mergeEvents(plane, "", () => {
        for (let index = start; index < Math.min(start + BATCH, size); index += 1) add(index);
      }),
    );
  }
  return {
    close: plane.close,
    async search(query: string) {
      const start = performance.now();
      const { total } = await api.searchKnowledge({ query, pageSize: 20 });
      const elapsed = performance.now() - start;
      // The total covers more than the page of 20, so it can be held against 50. A search that
      // found too much or too little ends the run instead of giving a time that can't be compared.
      if (total !== HITS) throw new Error(`It found ${total}.`);
      return elapsed;
    },
  };
}

const [small, large] = [await centreWith(500), await centreWith(50_000)];
for (const query of QUERIES) {
  const times: Record<"few" | "many", number[]> = { few: [], many: [] };
  for (let round = 0; round < ROUNDS; round += 1) {
    // The two centres take turns within a round, so that a slow spell of the machine touches both
    // lists.
    times.few.push(await small.search(query));
    times.many.push(await large.search(query));
  }
  const few = median(times.few);
  console.log(`${query}: ${few.toFixed(1)} ms among 500`);
  // With medians of 4 ms and 6 ms this reports 1.5.
  report(`a search for ${query} among 50,000 documents`, median(times.many) / few, "times as long", 2);
}
await Promise.all([small.close(), large.close()]);
