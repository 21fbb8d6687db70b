/*
 * Lists a trigger's deliveries page by page in a sheet and lets somebody replay one with a reason.
 * Choosing a row keeps that delivery in selected, which opens ReplayDialog; its write invalidates
 * the first two parts of the list's query key, so that the list loads again. What the sheet offers
 * depends on the trigger: READ_CALLS gives the search field and CHANGE the replay buttons.
 */
import { codeText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import {
  isTriggerActionAllowed,
  type OrchestrationTrigger,
  type TriggerDelivery,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import Webhook from "lucide-react/icons/webhook";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Field, FieldMessage } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { lengthError } from "../../components/forms/limits.ts";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { usePagedView } from "../../memberships/PagedTable.tsx";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

/**
 * Applies to the trimmed reason, so spaces around it don't count.
 */
const MAX_REASON = 500;

/**
 * Asks for the reason and sends the replay. Two values keep blocking and showing apart: problem
 * stops the submit, while error decides what the field displays.
 */
function ReplayDialog({
  trigger,
  delivery,
  onClose,
}: {
  /**
   * Its version goes with the replay as it was handed in; it isn't read again before sending.
   */
  readonly trigger: OrchestrationTrigger;
  /**
   * Its id names the delivery in the call and is the requestId too, so sending again after a
   * failure repeats the same id.
   */
  readonly delivery: TriggerDelivery;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  const [reason, setReason] = useState("");
  const [isChecked, setChecked] = useState(false);
  // Both the check and the request use this trimmed text: three spaces count as missing, and "
  // again " is sent as "again".
  const text = reason.trim();
  // Set whenever the reason can't be sent, even while the field shows no error yet.
  const problem = text === "" ? t("common.limits.required") : lengthError(text, MAX_REASON, t);
  // A text that is too long says so at once, a missing one once it is asked for.
  const error = text !== "" || isChecked ? problem : undefined;
  const form = useWriteForm(
    () =>
      api.replayTriggerDelivery(
        trigger.id,
        delivery.id,
        trigger.version,
        { requestId: delivery.id, reason: text },
        locale,
      ),
    {
      onClose,
      invalidates: [[ORCHESTRATIONS, "deliveries"]],
      successMessage: t("orchestration.deliveries.queued"),
      errors: (failure) => failureSentence(failure, t, t("orchestration.deliveries.replayFailed")),
    },
  );
  return (
    <FormDialog
      {...form}
      title={t("orchestration.deliveries.replayTitle")}
      submitLabel={t("orchestration.deliveries.replay")}
      onSubmit={() => {
        // Marks the form as checked even when nothing is sent, since that makes the error for an
        // empty reason appear. problem comes from this render, so the next line needn't wait for
        // the state.
        setChecked(true);
        if (!problem) form.onSubmit();
      }}
    >
      <Field
        label={t("orchestration.deliveries.reason")}
        description={t("orchestration.deliveries.reasonHint")}
        error={error}
      >
        <Textarea autoFocus rows={2} value={reason} onValueChange={setReason} />
      </Field>
    </FormDialog>
  );
}

/** What outside systems have sent to a webhook. */
export function DeliveriesSheet({
  trigger,
  onClose,
}: {
  readonly trigger: OrchestrationTrigger;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  // Holds the whole delivery, not its id, so the dialog stays open on it even if the list moves to
  // another page.
  const [selected, setSelected] = useState<TriggerDelivery>();
  // Query, page and page size together form part of the key below, so changing one loads another
  // result while keepPrevious leaves the old rows in place.
  const [view, change] = usePagedView({ query: "" });
  const { query, page, pageSize } = view;
  const deliveries = useQuery({
    key: [ORCHESTRATIONS, "deliveries", trigger.id, view],
    // An empty search is left out of the request as undefined.
    load: () => api.loadTriggerDeliveries(trigger.id, { page, pageSize, query: query || undefined }, locale),
    keepPrevious: true,
  });
  // Without READ_CALLS a message takes the place of the search, but the list loads all the same.
  // Whether it is empty is judged by total and not by the rows: a page past the end, say page 3 of
  // 2, still shows the pagination to go back with.
  return (
    <Sheet
      title={t("orchestration.deliveries.title")}
      description={trigger.orchestrationName}
      size="large"
      onClose={onClose}
    >
      {isTriggerActionAllowed(trigger, "READ_CALLS") ? (
        <SearchField
          what={t("orchestration.deliveries.title")}
          className="mb-3"
          value={query}
          onValueChange={(next) => change({ query: next })}
        />
      ) : (
        <FieldMessage className="mb-3">{t("orchestration.deliveries.private")}</FieldMessage>
      )}
      <AsyncView query={deliveries}>
        {({ items, total }) =>
          total === 0 ? (
            <EmptyState
              icon={Webhook}
              title={t(query ? "common.noResults" : "orchestration.deliveries.empty")}
            />
          ) : (
            <>
              <ul className="divide-y divide-line">
                {items.map((delivery) => {
                  // failureCode, deliveryKey and preview may be missing, and each then leaves out
                  // its own element. Statuses other than ACCEPTED are shown in the danger tone.
                  const { id, status, failureCode, preview, deliveryKey, replayCount, createdAt } = delivery;
                  // Such a delivery shows a note and has no replay button, even for somebody who
                  // may change the trigger.
                  const { isFromBefore = false } = delivery;
                  return (
                    <li key={id} className="flex items-start gap-3 py-3">
                      <div className="min-w-0 grow">
                        <p className="flex flex-wrap items-center gap-2">
                          <Badge dot tone={status === "ACCEPTED" ? "success" : "danger"}>
                            {t(`orchestration.deliveries.status.${status}`)}
                          </Badge>
                          <RelativeTime className="text-muted" value={createdAt} />
                          {replayCount > 0 && (
                            <span className="text-sm text-muted">
                              {t("orchestration.deliveries.replayed", { count: replayCount })}
                            </span>
                          )}
                          {deliveryKey && <span className="truncate text-sm text-muted">{deliveryKey}</span>}
                        </p>
                        {failureCode && <p className="text-sm text-danger-ink">{codeText(failureCode, t)}</p>}
                        {isFromBefore && (
                          <p className="text-sm text-muted">{t("orchestration.deliveries.fromBefore")}</p>
                        )}
                        {preview && (
                          <code className="mt-1 line-clamp-3 font-mono text-sm break-all text-muted">
                            {preview}
                          </code>
                        )}
                      </div>
                      {isTriggerActionAllowed(trigger, "CHANGE") && !isFromBefore && (
                        <Button size="compact" onClick={() => setSelected(delivery)}>
                          {t("orchestration.deliveries.replay")}
                        </Button>
                      )}
                    </li>
                  );
                })}
              </ul>
              <NumberedPagination className="pt-3" {...{ page, pageSize, total }} onChange={change} />
            </>
          )
        }
      </AsyncView>
      {selected && (
        <ReplayDialog trigger={trigger} delivery={selected} onClose={() => setSelected(undefined)} />
      )}
    </Sheet>
  );
}
