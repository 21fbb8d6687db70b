import { announceOrchestrationAccessChange } from "@corvane/client-sdk/orchestrations/accessRefresh.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useInvalidate } from "../../data/invalidation.ts";
import { useMutation, type MutationOptions } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { mutate, type OrchestrationCommandResult } from "./mutate.ts";

/** The first part of every query key of these pages. */
export const ORCHESTRATIONS = "orchestrations";

type FormValue = string | number | boolean | File;

/** A repeated field is a list. */
export type OrchestrationForm = Readonly<Record<string, FormValue | readonly FormValue[]>> & {
  readonly command: string;
};

function formData(fields: OrchestrationForm): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields))
    for (const each of Array.isArray(value) ? (value as readonly FormValue[]) : [value as FormValue])
      form.append(name, each instanceof File ? each : String(each));
  return form;
}

export class CommandRefused extends Error {
  readonly result: OrchestrationCommandResult;
  readonly code: string | undefined;

  constructor(result: OrchestrationCommandResult) {
    super(result.message);
    this.result = result;
    this.code = result.isVersionConflict && "VERSION_CONFLICT";
  }
}

/** The sentence of a refused command stands in its result. */
export const commandErrorText = (error: unknown, fallback: string): string =>
  error instanceof CommandRefused ? error.message : fallback;

type Send = (fields: OrchestrationForm) => Promise<OrchestrationCommandResult>;

interface CommandOptions extends Omit<
  MutationOptions<OrchestrationForm, OrchestrationCommandResult>,
  "errors" | "invalidates"
> {
  /** Around the write, for a graph that is open. */
  readonly beside?: (write: () => Promise<OrchestrationCommandResult>) => Promise<OrchestrationCommandResult>;
  /** Decides what is sent, and rejects if it is refused. By default the form's fields are. */
  readonly save?: (send: Send) => Promise<OrchestrationCommandResult>;
  /** The screen itself shows that it went well. */
  readonly isQuiet?: boolean;
}

/** Sends a form and says how it went; the lists on screen reload meanwhile. */
export function useOrchestrationCommand({
  beside,
  save,
  isQuiet,
  onSuccess,
  ...options
}: CommandOptions = {}) {
  const { api } = useOrchestrationsScreen();
  const [t, locale, invalidate] = [useTranslate(), useLocale(), useInvalidate()];
  const reload = () => invalidate([ORCHESTRATIONS]);
  const send: Send = async (fields) => {
    const write = () => mutate({ api, locale, reload, t }, formData(fields));
    const result = await (beside ? beside(write) : write());
    if (result.workspaceAccessRecheck) announceOrchestrationAccessChange(window);
    if (result.kind === "error") throw new CommandRefused(result);
    return result;
  };
  return useMutation((fields: OrchestrationForm) => (save ? save(send) : send(fields)), {
    ...options,
    errors: (error) => commandErrorText(error, t("orchestration.server.operationFailed")),
    onSuccess(result, fields) {
      if (result.message && !isQuiet) productToast.success(result.message);
      onSuccess?.(result, fields);
    },
  });
}
