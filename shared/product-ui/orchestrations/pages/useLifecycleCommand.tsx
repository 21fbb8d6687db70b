/*
 * Wraps the orchestration command so that a refusal to enable is explained for each orchestration.
 * Errors that come with a list of failures open a dialog naming the orchestration, the component
 * and setting concerned and the reason; other errors become a toast. The failures are held as
 * state in the hook, which returns the dialog as an element next to the command, and the caller
 * has to render it.
 */
import { settingLabel } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { componentNameKey } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import type { BatchEnableFailure } from "../commands/mutationError.ts";
import {
  CommandRefused,
  commandErrorText,
  useOrchestrationCommand,
} from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

/**
 * Kept as one state value, so the dialog has its failures and their summary together or is not
 * shown at all.
 */
interface Blocked {
  readonly failures: readonly BatchEnableFailure[];
  /** What has become of the others. */
  readonly summary: string | undefined;
}

/**
 * Mounted only while there are failures, hence always `open`; closing means that the hook drops
 * its state.
 */
function BlockedDialog({ failures, summary, onClose }: Blocked & { readonly onClose: () => void }) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { navigate } = useOrchestrationsScreen();
  // Builds the place of a problem from the parts that are known: a component "Mail" with the
  // setting "Subject" gives "Mail › Subject", and one without a `path` just "Mail". If neither is
  // known the result is blank, and the reason is shown by itself.
  const placeOf = ({ componentKey = "", path }: BatchEnableFailure) => {
    const component = findComponent(componentKey);
    return [component && t(componentNameKey(component)), path && settingLabel(t, locale, componentKey, path)]
      .filter(Boolean)
      .join(" › ");
  };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t("orchestration.lifecycle.blocked")}</DialogTitle>
          {summary && <DialogDescription>{summary}</DialogDescription>}
        </DialogHeader>
        <DialogBody>
          <ul className="divide-y divide-line">
            {failures.map((failure) => {
              const { id, name, reason } = failure;
              const place = placeOf(failure);
              return (
                <li key={id} className="py-2">
                  <TextButton
                    onClick={() => {
                      // Closes first, so the dialog does not stay open over the orchestration it
                      // leads to.
                      onClose();
                      navigate(`/orchestrations/${id}`);
                    }}
                  >
                    {name ?? t("orchestration.title")}
                  </TextButton>
                  <p className="text-muted">
                    {place
                      ? t("orchestration.problems.setting", { setting: place, problem: reason })
                      : reason}
                  </p>
                </li>
              );
            })}
          </ul>
        </DialogBody>
        <DialogFooter>
          <Button onClick={onClose}>{t("common.close")}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** Like `useOrchestrationCommand`, and says what keeps each orchestration from being enabled. */
export function useLifecycleCommand(options: Parameters<typeof useOrchestrationCommand>[0] = {}) {
  // The caller's options are spread before `inlineError` and `onError`, so these two are always
  // the ones set here; an `onError` given by the caller is not called. Other options, such as
  // `onSuccess`, pass through.
  const t = useTranslate();
  const [blocked, setBlocked] = useState<Blocked>();
  const command = useOrchestrationCommand({
    ...options,
    inlineError: true,
    onError(error, fields) {
      // Only a `CommandRefused` carries a result to read failures from. Anything else leaves this
      // undefined and, like an empty list, ends in the toast.
      const failures = error instanceof CommandRefused ? error.result.batchEnableFailures : undefined;
      // The text has two uses: it is the toast when there are no failures, and the summary in the
      // dialog for "enable-batch", where other orchestrations may be concerned too. For a single
      // orchestration the dialog has no summary, as its one reason says enough.
      const text = commandErrorText(error, t("orchestration.server.operationFailed"));
      if (!failures?.length) productToast.error(text);
      else setBlocked({ failures, summary: fields.command === "enable-batch" ? text : undefined });
    },
  });
  // Everything of the command is handed on, so this hook can stand in for the plain one wherever
  // `blockedDialog` is rendered.
  return {
    ...command,
    blockedDialog: blocked && <BlockedDialog {...blocked} onClose={() => setBlocked(undefined)} />,
  };
}
