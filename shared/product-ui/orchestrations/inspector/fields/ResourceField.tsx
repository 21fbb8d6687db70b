/*
 * Lets the user pick a workspace resource for a configuration field, or name it by a variable. The
 * choices come from the catalogue through a query, and the stored value is compared with them to
 * tell a chosen resource from a missing one. A value that is a variable, or a click on the insert
 * button, swaps the list for the variable editor, and clearing swaps it back. Where the catalogue
 * can create the resource, a dialog stores the new one in the field and has the list loaded again.
 */
import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import { unavailableResourceIssues } from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import { isVariableText } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { isFilledText } from "@corvane/client-sdk/validation/values.ts";
import ExternalLink from "lucide-react/icons/external-link";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { TextButton } from "../../../components/buttons/TextButton.tsx";
import { Combobox } from "../../../components/forms/Combobox.tsx";
import { useQuery, type AsyncState } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { CHOICES, type ResourceChoice } from "../catalogue.ts";
import { useInspector } from "../context.ts";
import { InsertVariableButton, VariableText } from "../text/VariableText.tsx";
import { useSettingLabels } from "./labels.ts";
import { SettingRow } from "./SettingRow.tsx";

/**
 * Half a minute.
 */
const CHOICES_STALE_MS = 30_000;

/** Refetch when the list opens: colleagues may have added to it since the step was selected. */
export function useResourceChoices(resource: ComponentResource) {
  const { catalogue } = useInspector();
  // The scope and the resource are part of the key, so that the choices of one scope or kind are
  // never taken for those of another.
  return useQuery({
    key: [CHOICES, catalogue.scope, resource],
    load: () => catalogue.loadChoices(resource),
    staleMs: CHOICES_STALE_MS,
  });
}

/** While a list loads, or when it couldn't be loaded. */
export function ComponentCatalogFeedback({ query }: { readonly query: AsyncState<unknown> }) {
  const t = useTranslate();
  // An error goes before a pending load: while a failed list is being fetched again, the failure
  // and its retry button stay.
  if (query.error === undefined && !query.isPending) return null;
  return (
    <div role="status" aria-live="polite" className="mt-1 flex items-center gap-2 text-sm text-muted">
      {query.error === undefined ? (
        t("common.loading")
      ) : (
        <>
          {t("orchestration.server.loadFailed")}
          <TextButton onClick={query.refetch}>{t("common.retry")}</TextButton>
        </>
      )}
    </div>
  );
}

/** Earlier steps can name people and workers, such as a requester's supervisor. */
const NAMED_BY_STEPS: readonly ComponentResource[] = ["agent", "digital-employee", "squad", "member"];

interface ResourceFieldProps {
  readonly field: string;
  readonly resource: ComponentResource;
}

/** Something of the workspace, picked from a list, made on the spot, or named by an earlier step. */
export function ResourceField({ field, resource }: ResourceFieldProps) {
  const t = useTranslate();
  const { node, values, set, disabled, catalogue } = useInspector();
  const { fieldLabel } = useSettingLabels();
  const query = useResourceChoices(resource);
  const [isCreating, setCreating] = useState(false);
  // The insert button raises this from 0 to 1, which alone is enough to show the variable editor
  // while the field is still empty. The button is hidden from then on, until clearing sets this
  // back to 0.
  const [menuRequest, setMenuRequest] = useState(0);
  // Whatever isn't filled text counts as nothing chosen, so an empty field is never reported as
  // missing.
  const value = isFilledText(values[field]) ? values[field] : undefined;
  const label = fieldLabel(field);
  const loaded = query.data;
  const choices: readonly ResourceChoice[] = loaded ?? [];
  const chosen = choices.find((choice) => choice.value === value);
  const route = chosen?.route;
  // Needs a loaded list. While the first load runs or after it has failed, nothing can be said
  // about the stored value.
  const isMissing = value !== undefined && loaded !== undefined && !chosen;
  // The list knows no busy state, so it is folded into the description: a busy choice described as
  // "Support" gets the busy label, a dot and "Support". Without any note the choice goes on with
  // no description at all.
  const shown = choices.map(({ isBusy, description, ...choice }) => {
    const notes = [isBusy && t("digitalEmployees.status.busy"), description].filter(Boolean);
    return notes.length > 0 ? { ...choice, description: notes.join(" · ") } : choice;
  });
  // Agents get a colleague's connector, too, where its owner has put it.
  const isOfOthers = isMissing && node.componentKey === "native.mcp-tools";
  // Put in front of the choices, so that the list has an entry and a label for the stored value
  // even though it wasn't loaded.
  const missing = {
    value: value ?? "",
    label: t(isOfOthers ? "orchestration.inspector.notYours" : "orchestration.inspector.unavailable"),
  };
  // What the check below goes by. A disabled choice is unavailable; a missing value is too, unless
  // it may be a colleague's connector, which gets a hint in place of an error.
  const availability = [
    ...choices.map((choice) => ({
      resourceType: resource,
      value: choice.value,
      available: choice.disabled !== true,
    })),
    ...(isMissing ? [{ resourceType: resource, value: missing.value, available: isOfOthers }] : []),
  ];
  const isReference = isVariableText(value) || menuRequest > 0;
  // The check takes a whole form, so this one field is wrapped as a form with a single section.
  const form = { sections: [{ fields: [{ path: field, label, resourceType: resource }] }] };
  // Only the first issue is shown. A reference isn't checked, since what it names is not a value
  // from the list.
  const [issue] = isReference ? [] : unavailableResourceIssues(form, values, availability, t);
  // An empty list is told from one that isn't there yet: undefined has no length, so loading gives
  // no hint. After an error the feedback with its retry button speaks instead.
  const hasNoChoices = !isReference && loaded?.length === 0 && query.error === undefined;
  const hint = isOfOthers
    ? "orchestration.inspector.connectorOfOthers"
    : hasNoChoices &&
      (resource === "model"
        ? "orchestration.llm.modelConfigurationRequired"
        : "orchestration.inspector.noChoices");
  // Without an entry for this resource, neither the button below the list nor the dialog appears.
  const renderCreation = catalogue.renderCreation?.[resource];
  return (
    <SettingRow
      field={field}
      error={issue?.message}
      description={hint && t(hint)}
      aside={
        !isReference &&
        NAMED_BY_STEPS.includes(resource) && (
          <InsertVariableButton disabled={disabled} onClick={() => setMenuRequest(menuRequest + 1)} />
        )
      }
    >
      {isReference ? (
        <div className="flex items-center gap-1">
          <VariableText
            replaces
            aria-label={label}
            className="grow"
            disabled={disabled}
            menuRequest={menuRequest}
            placeholder={t("orchestration.variables.choose")}
            value={value ?? ""}
            onValueChange={(text) => set(field, text)}
          />
          <IconButton
            icon={X}
            label={t("common.clear")}
            disabled={disabled}
            onClick={() => {
              // Both steps are needed. Either a count above 0 or a variable in the value keeps the
              // editor open.
              setMenuRequest(0);
              set(field, "");
            }}
          />
        </div>
      ) : (
        <>
          <div className="flex items-center gap-1 *:first:grow">
            <Combobox
              // Its list closes when the dialog opens.
              key={isCreating ? "creating" : "choosing"}
              aria-label={label}
              disabled={disabled}
              loading={query.isPending}
              value={value}
              choices={isMissing ? [missing, ...shown] : shown}
              onOpen={query.refetch}
              onValueChange={(next) => set(field, next)}
              footer={
                renderCreation && (
                  <Button tone="ghost" icon={Plus} className="w-full" onClick={() => setCreating(true)}>
                    {t("orchestration.inspector.create")}
                  </Button>
                )
              }
            />
            {chosen && route !== undefined && catalogue.openRoute && (
              <IconButton
                icon={ExternalLink}
                label={t("orchestration.inspector.openDetails")}
                onClick={() => catalogue.openRoute?.(route, chosen.label)}
              />
            )}
          </div>
          <ComponentCatalogFeedback query={query} />
        </>
      )}
      {isCreating &&
        renderCreation?.({
          onCreated(created) {
            // The list at hand was loaded before the resource existed. Without a new load, the
            // value set next would go on being shown as unavailable.
            query.refetch();
            set(field, created);
          },
          // Creating only selects the resource; the dialog goes away when it calls this.
          onClose: () => setCreating(false),
        })}
    </SettingRow>
  );
}
