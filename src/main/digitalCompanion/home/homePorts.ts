import type { TodayHomeAgentContext } from "@corvane/client-sdk/todayHome/agentContext.ts";
import type { TodayHomeMessageReference } from "@corvane/client-sdk/todayHome/messageReferences.ts";
import type { Locale } from "@corvane/localization/locales.ts";

/** What the home page gives the companion's turns. Without it there are only plain conversations. */

/** Installs and authorises the tools of the workflow platform during one turn. */
export interface KeltSetup {
  readonly applicationId: string;
  readonly execute: (phase: "install" | "repair" | "authorize") => Promise<unknown>;
  /** The workbench has accepted the turn. */
  readonly onSubmitted: () => void;
}

export interface HomeTurnInput {
  readonly workspaceId: string;
  readonly prompt: string;
  readonly homeContext?: unknown;
  readonly directory: string;
  readonly history?: readonly unknown[];
  readonly preserveExisting?: boolean;
  readonly keltSetup?: KeltSetup | undefined;
  readonly expectedActorId?: string;
}

/** The home tools, which act only for a turn that has been registered. A token names it. */
export interface HomeTurnTools {
  setTurn(turn: HomeTurnInput): Promise<string>;
  continueTurn(
    workspaceId: string,
    directory: string,
    token: string,
    prompt: string,
    history: readonly unknown[],
  ): void | Promise<void>;
  /** The context with only what the member may read. */
  verifiedContext(
    workspaceId: string,
    directory: string,
    token: string,
    homeContext?: TodayHomeAgentContext,
  ): Promise<TodayHomeAgentContext | undefined>;
  readSelectedReference(
    workspaceId: string,
    directory: string,
    token: string,
  ): Promise<{ readonly reference: TodayHomeMessageReference; readonly detail: string } | undefined>;
  clearTurn(workspaceId: string, token: string): void;
}

/** The message of a companion's conversation that does a moment's work. */
export interface MomentWorkBinding {
  readonly origin: "desktop";
  readonly executionRef: string;
  readonly turnSequence: number;
}

export interface MomentWorkPort {
  loadContext(
    workspaceId: string,
    postId: string,
    locale: Locale,
  ): Promise<Readonly<Record<string, unknown>>>;
  bind(workspaceId: string, postId: string, actionId: string, binding: MomentWorkBinding): Promise<void>;
  /** Resolves to whether the moment shows the work's end. */
  sync(workspaceId: string, postId: string, actionId: string): Promise<boolean>;
  reportFailure(code: string): void;
}

/** Set once, when the home page's services are there. */
export interface HomePorts {
  tools?: HomeTurnTools;
  moments?: MomentWorkPort;
}
