/*
 * Gives a test the client SDK's knowledge client, wired to the control plane over plain HTTP with
 * a member's own login. JSON calls and uploads both pass through one sending function, which adds
 * the token and turns error answers into exceptions. Adding a document chains upload, import and a
 * wait, so the caller receives a record whose processing is over.
 */
import { createKnowledgeCenterClient, type KnowledgeScope } from "@corvane/client-sdk/knowledge/client.ts";
import type { KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { knowledgeCenterBase, knowledgeCenterResource } from "@corvane/client-sdk/knowledge/resources.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import type { SignedInApplication } from "./signedInApplication.ts";
import { until } from "./workbench.ts";

/** The knowledge centre as this member reaches it, without a desktop. */
export function knowledgeOf(plane: SignedInApplication["plane"], scope: KnowledgeScope) {
  const base = `${plane.baseUrl()}${knowledgeCenterBase(scope.tenantId, scope.workspaceId)}`;
  // One session is opened per client, and its token goes with all of that client's requests.
  const { accessToken } = openLoginSession(plane, scope.actorId);
  async function send(path: string, init: RequestInit = {}): Promise<unknown> {
    // Copying the headers keeps the Content-Type that the JSON transport sets. An upload sets
    // none, because fetch must write the multipart type itself, with the boundary of the form.
    const headers = new Headers(init.headers);
    headers.set("Authorization", `Bearer ${accessToken}`);
    const response = await fetch(`${base}/${knowledgeCenterResource(path)}`, { ...init, headers });
    if (!response.ok) throw new Error(await response.text());
    // A 204 answer has no body, and parsing it as JSON would reject.
    return response.status === 204 ? undefined : response.json();
  }
  const client = createKnowledgeCenterClient({
    scope,
    // Without a body no method is given, so fetch sends a GET. With one, even null, it is a POST.
    transport: (path, body) =>
      send(path, {
        headers: { "Content-Type": "application/json" },
        ...(body !== undefined && { method: "POST", body: JSON.stringify(body) }),
      }),
    upload(file, libraryId, maintenance) {
      const form = new FormData();
      form.set("libraryId", libraryId);
      form.set("maintenance", String(maintenance));
      form.set("file", file);
      return send("sources/upload", { method: "POST", body: form });
    },
  });
  /** The document once its text has been read. */
  const settled = (id: string): Promise<KnowledgeDocument> =>
    until("the text has been read", async () => {
      const document = await client.api.getKnowledgeDocument(id);
      // A failed document also ends the wait and is returned, so a test that needs the text must
      // look at `processing` itself. AI tagging has to be over as well.
      const isRead = document.processing === undefined || document.processing === "failed";
      return isRead && document.aiTagStatus !== "processing" ? document : undefined;
    });
  return {
    ...client,
    settled,
    // The order is fixed: the import names the source by the id that the upload returned, and the
    // document id exists only once the import has answered.
    async add(
      libraryId: string,
      fileName: string,
      content: string | Uint8Array,
      {
        folderId = null,
        submit = true,
      }: { readonly folderId?: string | null; readonly submit?: boolean } = {},
    ): Promise<KnowledgeDocument> {
      const file = new File([typeof content === "string" ? content : new Uint8Array(content)], fileName);
      const { sourceId } = await client.upload(file, libraryId, false);
      const target = { libraryId, folderId, maintenance: false, submit };
      const { saved } = await client.api.importKnowledgeSources({ ...target, items: [{ sourceId }] });
      return settled(saved[0]?.documentId ?? "");
    },
  };
}
