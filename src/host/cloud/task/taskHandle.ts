/*
 * Takes a sandbox lease for one session and wraps it in a handle that offers the MCP server
 * settings, attachment delivery and skill loading. Both helpers share one access object, whose
 * signal aborts when the handle closes. Delivery and skill loading wait for the lease guard's
 * ensureReady before they touch the sandbox. Closing aborts that signal first and gives the lease
 * back last.
 */
import { CLOUD_SANDBOX_SERVER_NAME } from "@corvane/client-sdk/cloud/sandbox.ts";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { cloudWorkbenchSessionDirectory } from "@corvane/client-sdk/workbench/cloudSessions.ts";
import type { CloudSkillMaterializationRequest } from "../../../main/agentRuntime/executionHost.ts";
import type { LeaseHolder } from "../leaseHolder.ts";
import { leaseInvalid, mcpProxyUrl } from "../leaseUrls.ts";
import { DesktopCloudAttachmentDelivery } from "./delivery.ts";
import { createCloudSandboxLeaseGuard } from "./leaseGuard.ts";
import { fileRegistration } from "./registration.ts";
import { DesktopCloudSkillMaterializer } from "./skills.ts";

const TOOL_TIMEOUT_MS = 120_000;

/** Binds a task lease to a session for as long as the session's runtime stays open. */
export async function openTaskHandle(holder: LeaseHolder, sessionId: string) {
  const { api } = holder;
  const workingDirectory = cloudWorkbenchSessionDirectory(sessionId);
  const lease = await api.acquireReady(holder.acquiredAs, "TASK", sessionId);
  let mcpUrl: URL;
  // The lease is already held at this point. If its directory differs from the session's, or no
  // proxy URL can be built, the caller gets no handle to close, so the lease has to be released
  // here.
  try {
    // Older control planes name no directory.
    if ((lease.workingDirectory ?? workingDirectory) !== workingDirectory) throw leaseInvalid();
    mcpUrl = mcpProxyUrl(api.baseUrl, lease);
  } catch (failure) {
    await holder.release(lease.leaseId);
    throw failure;
  }

  // The identity is asked for anew at each heartbeat, so a renewal doesn't rely on the one held
  // when the lease was taken.
  const guard = createCloudSandboxLeaseGuard(
    async (signal) => api.heartbeat(await holder.identity(), lease.leaseId, signal),
    (failure) => console.error("云端任务沙箱续租失败，将在执行前重新检查", failureCode(failure)),
  );
  const { ensureReady } = guard;
  const closed = new AbortController();
  const access = { holder, lease, sessionId, signal: closed.signal };
  const client = createControlPlaneClient({
    baseUrl: api.baseUrl.origin,
    surface: "desktop",
    fetch: api.fetch,
  });
  const skills = new DesktopCloudSkillMaterializer(access, client);
  const delivery = new DesktopCloudAttachmentDelivery(access, fileRegistration(access, client, ensureReady));

  return {
    workingDirectory,
    ensureReady,
    server: {
      name: CLOUD_SANDBOX_SERVER_NAME,
      type: "http",
      url: mcpUrl.href,
      headers: [{ name: "Authorization", value: `Bearer ${lease.accessToken}` }],
      _meta: { "corvane/timeoutMs": TOOL_TIMEOUT_MS, "corvane/allowedTools": [] },
    } as const,

    async deliverAttachments(cwd: string, paths: readonly string[], signal?: AbortSignal) {
      await ensureReady();
      return delivery.deliver(cwd, paths, signal);
    },

    async materializeSkill(request: CloudSkillMaterializationRequest) {
      await ensureReady();
      return skills.materialize(request);
    },

    async close(): Promise<void> {
      // The abort below comes before the first await, so a second call returns here at once, even
      // while the first is still cleaning up, and the lease is released once.
      if (closed.signal.aborted) return;
      closed.abort();
      // The guard and the skill loader are closed while the lease is still held; releasing it
      // earlier would pull the sandbox from under their clean-up.
      await guard.close();
      await skills.close();
      await holder.release(lease.leaseId);
    },
  };
}
