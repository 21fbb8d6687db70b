/*
 * Shares the model screen's records, prices and actions through a React context, and runs those
 * actions for the components below it. `useModelAction` passes a form to an action and sends the
 * result one of three ways: a conflict goes to the screen's `showConflict`, an error becomes
 * `failure`, and anything else reaches `onSuccess`. A conflict carries a `retry` that sends the
 * same form down the same path again. The hooks read the context through `useModelScreen`, so
 * their components must be rendered beneath its provider.
 */
import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import type { ModelPrices } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { parseModelPricingSettings, type ModelPricing } from "@corvane/client-sdk/modelProviders/pricing.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import type { ModelReferenceConflict } from "@corvane/client-sdk/modelProviders/references.ts";
import type { ModelUsagePermission } from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import { createContext, use, useRef, useState } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useWorded } from "../i18n/useShownText.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useSurroundingTab } from "../shell/tabs/documentTab.ts";
import type {
  ModelProviderAction,
  ModelProviderActionResult,
  ModelProviderActions,
  ProductModelProviderRecord,
} from "./records.ts";

export interface PendingConflict {
  readonly conflict: ModelReferenceConflict;
  /** The proposed permission, where that is what was refused. */
  readonly permission?: ModelUsagePermission | undefined;
  /** Sends the refused form again, with these fields changed. */
  readonly retry: (changes?: Readonly<Record<string, string>>) => void;
}

export interface ModelUser {
  readonly actorId: string;
  readonly displayName: string;
  readonly email: string;
}

export interface ModelScreen {
  readonly records: readonly ProductModelProviderRecord[];
  readonly prices: ModelPrices;
  readonly actions: ModelProviderActions;
  readonly loadMembers: () => Promise<readonly ModelUser[]>;
  /** Opens the settings of an agent or a digital employee that uses a model. */
  readonly openWorker: (workerKind: WorkerKind, id: string) => void;
  readonly showConflict: (pending: PendingConflict) => void;
}

/**
 * The default is `undefined`, so that `useModelScreen` can tell a missing provider from a real
 * screen and throw.
 */
export const ModelScreenContext = createContext<ModelScreen | undefined>(undefined);

export function useModelScreen(): ModelScreen {
  const screen = use(ModelScreenContext);
  if (!screen) throw new Error("MODEL_SCREEN_CONTEXT_MISSING");
  return screen;
}

/** What each chat model of a provider costs: as somebody has set it, or by the provider's own list. */
export function usePricing(
  record: ProductModelProviderRecord | undefined,
): (model: string) => ModelPricing | undefined {
  const { prices } = useModelScreen();
  const own = parseModelPricingSettings(record?.settings["modelPricing"] ?? "");
  // The later spread wins, so a price set in the record replaces the listed one as a whole: with
  // `a` and `b` listed and an own price for `b`, only `b` changes. Without a record nothing is
  // listed and the result is empty.
  const all = { ...(record && ownValue(prices, record.provider)), ...own };
  return (model) => ownValue(all, model);
}

interface RunOptions {
  readonly onSuccess?: (result: ModelProviderActionResult) => void;
  readonly successMessage?: string;
  /** The caller shows `failure` itself, as forms do. Otherwise it is also a toast. */
  readonly inlineError?: boolean;
}

type UnavailableKey =
  | "models.notice.operationFailed"
  | "models.toast.saveUnavailable"
  | "models.toast.syncUnavailable";

/** One kind of operation with its busy mark. A conflict opens the replacement dialog; other results are toasts. */
export function useModelAction(unavailableKey: UnavailableKey = "models.notice.operationFailed") {
  const t = useTranslate();
  const { showConflict } = useModelScreen();
  const { beginWrite } = useSurroundingTab();
  // A ref changes at once, while `busy` changes only with the next render. Two clicks before that
  // render would both still see `busy` as false.
  const running = useRef(false);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useWorded<ModelProviderActionResult>();

  async function perform(action: ModelProviderAction, form: FormData, options: RunOptions): Promise<void> {
    // A call made while another is running is dropped, not queued.
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setFailure();
    const answer = beginWrite();
    // A rejected promise becomes an ordinary error result, so the steps below still run. Otherwise
    // `running` would stay true and block later calls.
    const result = await action(form).catch((): ModelProviderActionResult => ({
      kind: "error",
      message: t(unavailableKey),
    }));
    // A warning counts as a completed write; only `error` does not.
    answer(result.kind !== "error");
    // Released before the result is handled, because `onSuccess` or a `retry` may start the next
    // run, which the guard would drop.
    running.current = false;
    setBusy(false);
    const { kind, message, detail, conflict, permission } = result;
    // Checked before `kind`, so a conflict that is also an error opens the dialog without setting
    // `failure` or showing a toast.
    if (conflict) {
      const retry: PendingConflict["retry"] = (changes = {}) => {
        // Changes the form in place, so a field set by one retry is still there in the next.
        for (const [name, value] of Object.entries(changes)) form.set(name, value);
        void perform(action, form, options);
      };
      showConflict({ conflict, permission, retry });
    } else if (kind === "error") {
      setFailure(result);
      if (!options.inlineError) productToast.error(message, { description: detail });
    } else {
      // `??` keeps an empty string, so a `successMessage` of "" suppresses the toast even when the
      // result has a message.
      const text = options.successMessage ?? message;
      if (text !== "") productToast.success(text);
      options.onSuccess?.(result);
    }
  }

  return {
    busy,
    failure,
    error: failure && (failure.detail ?? failure.message),
    clear: () => setFailure(),
    run: (action: ModelProviderAction, form: FormData, options: RunOptions = {}) =>
      void perform(action, form, options),
  };
}
