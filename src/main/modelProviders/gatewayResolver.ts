/*
 * Works out where an agent's model requests go and with which settings, after checking that the
 * user may work in the workspace. Both methods of the resolver pass requireWorkspace first, which
 * supplies the tenant id, and only then load a token and ask the control plane. A resolved model
 * combines the gateway's address, the workspace's profile for that model and a function that loads
 * the bearer, while the vision lookup names just a provider and a model.
 */
import { workspaceModelProfile } from "@corvane/client-sdk/agentRuntime/modelSettings.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { modelGatewayUrl } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isWorkspaceModelProvider } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import type { ModelRuntimeBudget } from "@corvane/client-sdk/modelProviders/runtimeDefaults.ts";
import type { DesktopAuthState, SignedInWorkspace } from "../../shared/identity/authState.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { bindWorkbenchAccess, canUseWorkbenchWorkspace } from "../identity/ownerAccess.ts";

export interface WorkspaceModelRequest {
  readonly workspaceId: string;
  readonly provider: string;
  readonly model: string;
  /**
   * Must be one of the model's own efforts. Left out, the profile's effort applies.
   */
  readonly reasoningEffort?: string | undefined;
}

/** The route to a model, and how an agent should use it. */
export interface WorkspaceModelResolution extends Partial<ModelRuntimeBudget> {
  readonly upstreamUrl: string;
  /** The member's access token, as it is at the moment of the call. */
  readonly loadBearer: () => Promise<string>;
  /** Whether the model may be tried with pictures. */
  readonly vision: boolean;
  /**
   * Stricter than vision: a model without any record of its abilities can have vision true and
   * this false.
   */
  readonly knownVision?: boolean;
  readonly streamIdleTimeoutMs?: number | undefined;
  readonly reasoningEffort?: string | undefined;
  readonly compatibilityProfile?: string;
}

export interface WorkspaceModelResolver {
  resolve(request: WorkspaceModelRequest): Promise<WorkspaceModelResolution>;
  /** The workspace's model for questions about pictures. */
  resolveVision?(workspaceId: string): Promise<WorkbenchModelSelection | undefined>;
}

interface Identity {
  status(): Promise<DesktopAuthState>;
  loadAccessToken(): Promise<string>;
}

const NO_VISION_MODEL = ["MODEL_PURPOSE_VISION_NOT_AVAILABLE", "MODEL_PURPOSE_VISION_REQUIRED"];

/** Decides whether the signed-in user may use a model, and which settings their agents get for it. */
export function createWorkspaceModelResolver(
  client: Pick<ControlPlaneClient, "listAvailableModelsV1" | "resolveModelPurposeV1">,
  identity: Identity,
  baseUrl: string,
): Required<WorkspaceModelResolver> {
  async function requireWorkspace(workspaceId: string): Promise<SignedInWorkspace> {
    // Asked for on each call. Being signed out, having no access and an unlisted workspace all end
    // in the same error.
    const state = await identity.status();
    const workspace =
      state.authenticated && canUseWorkbenchWorkspace(state, workspaceId)
        ? state.workspaces.find(({ id }) => id === workspaceId)
        : undefined;
    if (!workspace) throw new Error("WORKBENCH_MODEL_GATEWAY_WORKSPACE_DENIED");
    return workspace;
  }

  return {
    async resolve({ workspaceId, provider, model, reasoningEffort: requested }) {
      const { tenantId } = await requireWorkspace(workspaceId);
      // Comes before the token is loaded, so such a provider costs no request.
      if (!isWorkspaceModelProvider(provider)) throw new Error("WORKBENCH_MODEL_GATEWAY_WORKSPACE_DENIED");
      const token = await identity.loadAccessToken();
      const entries = await client.listAvailableModelsV1(tenantId, workspaceId, token);
      // Provider and model must match in the same entry, since a provider can be listed more than
      // once.
      const entry = entries.find((each) => each.provider === provider && each.models.includes(model));
      if (!entry) throw new Error("WORKBENCH_MODEL_GATEWAY_MODEL_DENIED");

      // The list of efforts serves the check below and is kept out of the resolution.
      const { reasoningEfforts, ...profile } = workspaceModelProfile(entry, model);
      if (requested !== undefined && !reasoningEfforts.includes(requested)) {
        throw new Error("WORKBENCH_MODEL_REASONING_EFFORT_INVALID");
      }

      // The effort must follow the spread, or the profile's would overwrite the requested one. The
      // bearer is bound to the access in force now, because it is called later, outside this run.
      return {
        upstreamUrl: modelGatewayUrl(baseUrl, { tenantId, workspaceId, provider }),
        loadBearer: bindWorkbenchAccess(() => identity.loadAccessToken()),
        ...profile,
        reasoningEffort: requested ?? profile.reasoningEffort,
      };
    },

    async resolveVision(workspaceId) {
      const { tenantId } = await requireWorkspace(workspaceId);
      const token = await identity.loadAccessToken();
      // The workspace check and the token stay outside, so their failures are never taken for a
      // missing vision model.
      try {
        const purpose = "WORKSPACE_VISION";
        const { provider, model } = await client.resolveModelPurposeV1(tenantId, workspaceId, purpose, token);
        return isWorkspaceModelProvider(provider) ? { provider, model } : undefined;
      } catch (failure) {
        // A failure without a code becomes the string "undefined", matches neither entry and is
        // thrown on.
        if (NO_VISION_MODEL.includes(String(failureField(failure, "code")))) return undefined;
        throw failure;
      }
    },
  };
}
