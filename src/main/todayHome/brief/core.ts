import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { TodayAgentSourceSnapshot } from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import type {
  TodayBriefExecutionClient,
  TodayBriefExecutionRef,
} from "@corvane/client-sdk/todayHome/brief/execution.ts";
import type { TodayNewsResult } from "@corvane/client-sdk/todayHome/brief/news.ts";
import type { TodayBriefWeather } from "@corvane/client-sdk/todayHome/brief/weather.ts";
import type { SignedInState } from "../../../shared/identity/authState.ts";
import type { DesktopAuthService } from "../../identity/auth/authService.ts";
import type { BriefFile } from "../../homeFolders/connections.ts";

/** What the brief's calls to the model need of its service. */
export interface TodayBriefCore {
  readonly identity: Pick<DesktopAuthService, "status" | "loadAccessToken">;
  /** The control plane's, without a trailing slash. */
  readonly baseUrl: string;
  readonly client: ControlPlaneClient;
  readonly fetchImpl: typeof fetch;
  readonly memoryPort?: TodayBriefMemoryPort | undefined;
  readonly localFiles?: TodayBriefLocalFiles | undefined;
  readonly reportGenerationDiagnostic?: ((event: object) => void) | undefined;
  /** Call after each wait: "WORKBENCH_IDENTITY_CHANGED" unless account, workspace and language are still the same. */
  assertBriefIdentity(workspaceId: string, state: SignedInState, tenantId: string): Promise<void>;
  /** The execution that a request names, if it names one. */
  executionFor(
    workspaceId: string,
    expectedActorId: string,
    ref: TodayBriefExecutionRef | undefined,
  ): Promise<TodayBriefExecutionClient | undefined>;
  /** Records codes and counts of a failure, never what the brief was written from. It doesn't fail. */
  reportFailure(stage: string, error: unknown): void;
}

export interface TodayBriefMemoryPort {
  getTodayCompanionMemories(
    workspaceId: string,
  ): Promise<{ readonly memories: string; readonly version: number }>;
}

export interface TodayBriefLocalFiles {
  verifyBriefFiles(owner: WorkbenchOwnerScope, files: readonly BriefFile[]): Promise<void>;
}

/** The calls to the model. Requests are as the page sent them: each method checks its own. */
export interface TodayBriefGeneration {
  extractFacts(
    workspaceId: string,
    request: unknown,
    content: string,
    expectedActorId: string,
  ): Promise<string>;
  synchronizeMemories(workspaceId: string, request: unknown, expectedActorId: string): Promise<unknown>;
  compose(workspaceId: string, request: unknown, expectedActorId: string): Promise<unknown>;
  composeHarness(workspaceId: string, request: unknown, expectedActorId: string): Promise<unknown>;
  composeProfile(workspaceId: string, request: unknown, expectedActorId: string): Promise<unknown>;
  composeDiary(workspaceId: string, request: unknown, expectedActorId: string): Promise<unknown>;
  diary(workspaceId: string, request: unknown, expectedActorId: string): Promise<unknown>;
}

/** What the page gathers a brief from. */
export interface TodayBriefSources {
  /** Coding agents' conversations: none without the member's consent, and none for another purpose than "brief". */
  loadAgentSources(
    workspaceId: string,
    expectedActorId: string,
    purpose?: "brief" | "profile",
  ): Promise<TodayAgentSourceSnapshot>;
  loadNews(workspaceId: string, expectedActorId: string, context: unknown): Promise<TodayNewsResult>;
  loadWeather(workspaceId: string, expectedActorId: string): Promise<TodayBriefWeather | undefined>;
}

export type DesktopTodayBriefService = TodayBriefSources & TodayBriefGeneration;
