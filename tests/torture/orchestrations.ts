/**
 * `npm run node -- tests/torture/orchestrations.ts [EDITS] [SEED]`: two desktops edit one graph while
 * requests and responses get lost and their pages are reloaded. Both must then see the same graph, with each
 * edit in it once.
 */
import assert from "node:assert/strict";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { GraphBatch, GraphBatchResult } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { startControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { joinWorkspace } from "../../platform/control-plane/workspaces/membership.ts";
import { createRandom } from "../../src/host/testing/random.ts";
import type { ScopeIdentity } from "../../src/main/identity/workspaceScope.ts";
import { createDesktopOrchestrationService } from "../../src/main/orchestrations/service.ts";
import { testSignedInState, testWorkspace } from "../../src/shared/testing/authState.ts";

interface EditorSession {
  edit(command: OrchestrationGraphCommand): void;
  readonly queue: { readonly hasPendingChanges: boolean; flush(): Promise<void> };
}

interface EditorPorts {
  /**
   * What a page finds when it opens, and how it replaces that later; keeping undefined clears it.
   */
  readonly storage: { readonly stored: object | undefined; readonly keep: (edits?: object) => void };
  readonly loadLatest: () => Promise<{ readonly definition: OrchestrationDefinition }>;
  readonly send: (batch: GraphBatch) => Promise<GraphBatchResult>;
}

/** The page's own. Its module's types need a DOM, which programs here don't have. */
const editor = new URL("../../shared/product-ui/orchestrations/editor/session/session.ts", import.meta.url);
/**
 * The address is computed, so the type checker doesn't follow the import; the cast supplies the
 * few types that are used here.
 */
const { GraphSession } = (await import(editor.href)) as {
  readonly GraphSession: new (definition: OrchestrationDefinition, ports: EditorPorts) => EditorSession;
};

const [edits = 200, seed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
console.log(`${edits} edits, seed ${seed}`);
const { below } = createRandom(seed);

const plane = await startControlPlane({});
const baseUrl = plane.baseUrl();
const signIn = (name: string) => openLoginSession(plane, createAccount(plane, `${name}@example.com`).id);
const [ada, ben] = [signIn("ada"), signIn("ben")];
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await createControlPlaneClient({
  baseUrl,
  surface: "test",
}).createWorkspaceV1(names, ada.accessToken);
joinWorkspace(plane, workspaceId, ben.actorId, "MEMBER");

let losses = 0;
/**
 * False only while the two desktops write. The setup and the last comparison need requests that
 * get through.
 */
let isReliable = true;
/** Cuts the connection before or after the control plane has done its work. */
async function unreliableFetch(url: string | URL | Request, init?: RequestInit): Promise<Response> {
  // Of the draws 0 to 5, 0 loses the request and 1 the response, while 2 to 5 pass. The 9 stands
  // for neither case.
  const cut = isReliable ? 9 : below(6);
  if (cut === 0) {
    losses += 1;
    // The same error as fetch itself throws when a connection fails, so callers can't tell the
    // difference.
    throw new TypeError("fetch failed");
  }
  const response = await fetch(url, init);
  if (cut !== 1) return response;
  losses += 1;
  // By now the control plane has answered, so its work may be done although the caller sees a
  // failure. A repeated request must therefore not add the same edit again. Cancelling the body
  // lets go of the connection.
  await response.body?.cancel();
  throw new TypeError("fetch failed");
}

function desktopOf({ actorId, accessToken }: typeof ada, role: string) {
  const workspaces = [testWorkspace(workspaceId, { tenantId, role })];
  // Only these two methods are given, which is why the cast has to go through unknown.
  const identity = {
    status: async () => ({ ...testSignedInState([workspaceId]), actorId, workspaces }),
    requireSession: async () => ({ actorId, accessToken, sessionId: "session" }),
  } as unknown as ScopeIdentity;
  const client = createControlPlaneClient({ baseUrl, surface: "test", fetch: unreliableFetch });
  const service = createDesktopOrchestrationService(client, identity, {
    files: { client, baseUrl, fetchImpl: unreliableFetch },
  });
  // Kept outside the pages, as it must outlive them: edits that one page stored and didn't get
  // sent are taken up by the next.
  let draft: object | undefined;

  const load = async (id: string) =>
    (await service.loadProductDetail(workspaceId, id, "en-US", undefined, true)).definition;

  /** What an earlier page had sent may still arrive, but that page stores nothing any more. */
  async function openPage(id: string) {
    let isOpen = true;
    let definition = await load(id).catch(() => undefined);
    // Loading can fail as well while connections are cut, so it is repeated until there is a graph
    // to open.
    while (!definition) definition = await load(id).catch(() => undefined);
    // A closed page may still finish something and store its state, which would replace the newer
    // draft of the page after it.
    const store = (next: object | undefined) => {
      if (isOpen) draft = next;
    };
    const session = new GraphSession(definition, {
      storage: { stored: draft && structuredClone(draft), keep: store },
      loadLatest: async () => ({ definition: await load(id) }),
      // After closing, a send gets a promise that stays pending. The old session thus sends
      // nothing more and sees no failure that it could react to.
      send: ({ expectedVersion, commandId, commands, atomicHistory }) =>
        isOpen
          ? service.applyBatch({
              workspaceId,
              orchestrationId: id,
              expectedVersion,
              commandId,
              commands: [...commands],
              locale: "en-US",
              atomicHistory,
            })
          : new Promise<never>(() => undefined),
    });
    return { session, close: () => void (isOpen = false) };
  }
  return { service, load, openPage };
}

const owner = desktopOf(ada, "OWNER");
const desktops = [owner, desktopOf(ben, "MEMBER")];
const { id } = await owner.service.create(workspaceId, "Orders", "");
// The workspace and the graph exist by now; a cut connection while creating them would have ended
// the program.
isReliable = false;

/**
 * Adds its notes through a chain of pages and returns their ids, which are compared with the final
 * graph. With the default of 200, the two desktops add 400.
 */
async function write(desktop: (typeof desktops)[number]): Promise<string[]> {
  const added: string[] = [];
  let page = await desktop.openPage(id);
  while (added.length < edits) {
    const node = {
      id: crypto.randomUUID(),
      componentKey: "native.note",
      position: { x: added.length, y: 0 },
      config: { content: String(added.length) },
      frozen: false,
      minimized: false,
    };
    added.push(node.id);
    page.session.edit({ type: "ADD_NODE", node });
    // A failed flush is ignored here because its edits stay pending for a later one.
    if (below(3) === 0) await page.session.queue.flush().catch(() => undefined);
    if (below(10) === 0) {
      // The flush has to begin before the page is closed, since a closed page sends nothing. Not
      // waiting for it leaves a batch under way while the next page opens with the draft.
      void page.session.queue.flush().catch(() => undefined);
      page.close();
      page = await desktop.openPage(id);
    }
  }
  // Only the last page is asked. What earlier pages left unsent has to have reached it through the
  // draft.
  while (page.session.queue.hasPendingChanges) await page.session.queue.flush().catch(() => undefined);
  return added;
}

const added = (await Promise.all(desktops.map(write))).flat();
isReliable = true;
const [seenByAda, seenByBen] = await Promise.all(desktops.map((desktop) => desktop.load(id)));
// Each has steps of their own.
assert.deepEqual({ ...seenByAda, undoCount: 0 }, { ...seenByBen, undoCount: 0 });
// Sorted lists ignore how the two desktops' edits were interleaved, but a lost id, a doubled one
// or a strange one makes them differ.
assert.deepEqual(seenByAda?.nodes.map((node) => node.id).toSorted(), added.toSorted());
await plane.close();
console.log(`${added.length} edits, each in the graph once, after ${losses} cut connections`);
// Ends the program even if a page that was left behind still has something open.
process.exit();
