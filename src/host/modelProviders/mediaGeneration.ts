import { randomUUID } from "node:crypto";
import { link, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import {
  createMediaGenerationClient,
  type MediaGenerationOperation,
} from "@corvane/client-sdk/media/clients.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { MediaGenerationTool } from "../../main/agentRuntime/executionHost.ts";
import type { DesktopAuthService } from "../../main/identity/auth/authService.ts";
import { workbenchOwnerDirectory } from "../../main/identity/ownerAccess.ts";

/** The file appears whole or not at all, and is never replaced. */
async function cacheContent(file: string, content: Uint8Array): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    await writeFile(temporary, content, { mode: 0o600, flag: "wx", flush: true });
    await link(temporary, file);
  } catch (failure) {
    const isCached =
      (failure as NodeJS.ErrnoException).code === "EEXIST" && (await readFile(file)).equals(content);
    if (!isCached) throw failure;
  } finally {
    await rm(temporary, { force: true });
  }
}

/**
 * What was generated for a member. Earlier releases filed it by the account alone; it can be fetched again, so what
 * may be another workspace's goes, too.
 */
export const generatedMedia = (cacheRoot: string, owner: WorkbenchOwnerScope): readonly string[] => [
  workbenchOwnerDirectory(cacheRoot, owner),
  path.join(cacheRoot, owner.tenantId, owner.actorId),
];

type Identity = Pick<DesktopAuthService, "status" | "loadAccessToken">;

/** Runs an agent's generation jobs as the signed-in member. The agent gets neither token nor bytes. */
export class DesktopMediaGenerationService implements MediaGenerationTool {
  readonly #baseUrl: string;
  readonly #identity: Identity;
  readonly #cacheRoot: string;
  readonly #fetch: typeof fetch;

  constructor(
    baseUrl: string,
    identity: Identity,
    cacheRoot: string,
    fetchImpl: typeof fetch = (...request) => fetch(...request),
  ) {
    this.#baseUrl = baseUrl;
    this.#identity = identity;
    this.#cacheRoot = cacheRoot;
    this.#fetch = fetchImpl;
  }

  async invoke(
    workspaceId: string,
    actorId: string,
    operation: MediaGenerationOperation,
    signal: AbortSignal,
  ) {
    const { tenantId, token } = await this.#authorize(workspaceId, actorId);
    const run = createMediaGenerationClient({
      baseUrl: this.#baseUrl,
      tenantId,
      workspaceId,
      authorization: `Bearer ${token}`,
      fetch: this.#fetch,
    });
    const result = await run(operation, signal);
    signal.throwIfAborted();
    if ((await this.#authorize(workspaceId, actorId)).token !== token)
      throw new Error("MEDIA_GENERATION_ACCESS_DENIED");
    if (!(result instanceof Uint8Array)) return result;
    const jobId = operation.action === "content" ? operation.jobId : undefined;
    if (typeof jobId !== "string" || !/^[0-9a-f-]{36}$/i.test(jobId))
      throw new Error("MEDIA_GENERATION_INPUT_INVALID");
    const owner = { tenantId, workspaceId, actorId };
    const file = path.join(workbenchOwnerDirectory(this.#cacheRoot, owner), `${jobId}.bin`);
    await cacheContent(file, result);
    return { path: file };
  }

  async #authorize(workspaceId: string, actorId: string) {
    const state = await this.#identity.status();
    const isActor = state.authenticated && state.actorId === actorId;
    const workspace = isActor ? state.workspaces.find(({ id }) => id === workspaceId) : undefined;
    if (!workspace) throw new Error("MEDIA_GENERATION_ACCESS_DENIED");
    return { tenantId: workspace.tenantId, token: await this.#identity.loadAccessToken() };
  }
}
