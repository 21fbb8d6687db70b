/*
 * Gives the automation screens their surroundings through a React context and turns commands into
 * mutations. A command goes from a form through `submit` to a result; an error result is thrown,
 * so that the mutation takes its failure path, while a success is shown as a toast and refreshes
 * the queries under `AUTOMATIONS`. `useAutomationSave` holds that path, and the other command
 * hooks are built on it.
 */
import type {
  AutomationWebhookCredential,
  AutopilotCommandResult,
  LocalDirectorySelection,
} from "@corvane/client-sdk/automations/commands.ts";
import type {
  Automation,
  AutomationAction,
  AutomationPageQuery,
} from "@corvane/client-sdk/automations/records.ts";
import type { AutomationRunArtifact } from "@corvane/client-sdk/automations/runs.ts";
import { createContext, use, useState } from "react";
import type { autopilotsRequests } from "../../../src/shared/automations/requests.ts";
import type { InWorkspace } from "../../../src/shared/ipc/contract.ts";
import type { ActorSource } from "../actors/selection.ts";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useMutation, type MutationOptions } from "../data/useMutation.ts";

/** The first part of every query key of these screens. */
export const AUTOMATIONS = "automations";

/** What `desktopAutopilotCommand` reads. */
export type AutomationForm = Readonly<Record<string, string>> & { readonly command: string };

export interface AutomationsScreen {
  readonly api: Pick<
    InWorkspace<typeof autopilotsRequests>,
    "load" | "loadPage" | "loadDetail" | "loadCreationData" | "loadConnectorUse" | "loadRun"
  >;
  /** Undefined once the page has moved on. */
  readonly submit: (form: AutomationForm) => Promise<AutopilotCommandResult | undefined>;
  readonly actors: ActorSource;
  readonly isCloudRefused: boolean;
  /** Null when the user cancels. */
  readonly pickDirectory: (expectedPath?: string) => Promise<LocalDirectorySelection | null>;
  readonly createDirectory: () => Promise<LocalDirectorySelection>;
  readonly saveFile: (file: AutomationRunArtifact) => void;
  readonly navigate: (route: string) => void;
  readonly openDocumentation: () => void;
  readonly onChanges: InvalidationSource;
  /** Where programs start an automation. */
  readonly startAddress: (automationId: string) => string;
  /** The list as it was left, once. */
  readonly takeListQuery: () => AutomationPageQuery | undefined;
  readonly keepListQuery: (query: AutomationPageQuery) => void;
}

export const AutomationsContext = createContext<AutomationsScreen | undefined>(undefined);

/**
 * Has to be called below a provider of `AutomationsContext`. The context defaults to undefined, so
 * a missing provider fails here at once and not later at some field.
 */
export function useAutomations(): AutomationsScreen {
  const screen = use(AutomationsContext);
  if (!screen) throw new Error("AUTOMATIONS_PROVIDER_MISSING");
  return screen;
}

/**
 * Asks the automation's own list of allowed actions, so the answer can differ from one automation
 * to the next.
 */
export const may = ({ allowedActions }: Pick<Automation, "allowedActions">, action: AutomationAction) =>
  allowedActions.includes(action);

/** Its message is worded already. */
class CommandRefused extends Error {
  readonly code: string | undefined;

  constructor({ message, code }: AutopilotCommandResult) {
    super(message);
    this.code = code;
  }
}

type Send = (form: AutomationForm) => Promise<AutopilotCommandResult | undefined>;

interface CommandOptions<Input> extends Omit<
  MutationOptions<Input, AutopilotCommandResult | undefined>,
  "errors" | "invalidates"
> {
  /** Makes the form of what is saved, and rejects if it is refused. */
  readonly save: (send: Send, input: Input) => Promise<AutopilotCommandResult | undefined>;
}

/** Sends what `save` makes of its input. The host's own words tell how it went. */
export function useAutomationSave<Input>({ save, onSuccess, ...options }: CommandOptions<Input>) {
  const { submit } = useAutomations();
  // A refusal arrives as an ordinary result with kind "error". Throwing it here also stops a
  // `save` that sends several forms in turn, unless it catches the error. An undefined result
  // passes through.
  const send: Send = async (form) => {
    const result = await submit(form);
    if (result?.kind === "error") throw new CommandRefused(result);
    return result;
  };
  // The caller's options are spread first, so the three settings after them win.
  return useMutation((input: Input) => save(send, input), {
    ...options,
    invalidates: [[AUTOMATIONS]],
    // A refusal shows its own message. Other failures, such as a rejected `submit`, get the
    // general text.
    errors: (error, t) =>
      error instanceof CommandRefused ? error.message : t("automation.notice.operationFailed"),
    // Without a result there is neither a toast nor a call of the caller's `onSuccess`.
    onSuccess(result, input) {
      if (!result) return;
      productToast.success(result.message);
      onSuccess?.(result, input);
    },
  });
}

export const useAutomationCommand = (options: Omit<CommandOptions<AutomationForm>, "save"> = {}) =>
  useAutomationSave<AutomationForm>({ ...options, save: (send, form) => send(form) });

/** The secrets of a webhook, which are shown once. */
export function useWebhookCommand() {
  // The credential lives in component state alone, so it is gone on unmount or after
  // `forgetCredential`.
  const [credential, setCredential] = useState<AutomationWebhookCredential>();
  // A later success without a credential sets this to undefined, so an old secret doesn't stay
  // beside a newer result.
  const command = useAutomationCommand({ onSuccess: (result) => setCredential(result?.webhookCredential) });
  return { ...command, credential, forgetCredential: () => setCredential(undefined) };
}
