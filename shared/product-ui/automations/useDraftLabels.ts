/*
 * Supplies the label of each draft field and, where the raw value wouldn't read well, a function
 * that words it. Lists from `options` turn ids into names, and `texts.ts` words triggers and
 * places as it does elsewhere.
 */
import type { AutomationCreationOptions } from "@corvane/client-sdk/automations/records.ts";
import type { FieldLabels } from "../data/useSharedEdit.ts";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { parseModelChoice } from "../models/modelChoices.tsx";
import type { AutomationDraft } from "./draft.ts";
import { placeName, startsText } from "./texts.ts";

/** How the form's fields read in a sentence. */
export function useDraftLabels(options: AutomationCreationOptions | undefined): FieldLabels<AutomationDraft> {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  // Until the options are there the lists are empty, so names come out empty and a model shows its
  // id.
  const { projects = [], runtimes = [], subscribers = [], models = [] } = options ?? {};
  // An unknown id gives an empty name, which the subscriber list filters out so that no gap shows
  // between commas.
  const nameIn = (items: readonly { readonly id: string; readonly name: string }[], id: string) =>
    items.find((each) => each.id === id)?.name ?? "";
  // A plain string is a label alone; a pair adds the function for the value. Own logins test for
  // "connectors" before truthiness, since that string would otherwise read as on. Connector use
  // joins the tools of all entries and says none when there are none.
  return {
    title: t("common.name"),
    runbook: t("automation.form.what"),
    executor: [t("automation.form.agent"), (executor) => executor?.name ?? ""],
    usesModel: t("automation.form.onlyModel"),
    model: [
      t("automation.form.model"),
      (choice) => {
        // Both parts must match, as two providers may offer a model of the same id. A model
        // missing from the list still shows its id.
        const { provider, model } = parseModelChoice(choice);
        return (
          models.find((each) => each.provider === provider && each.model === model)?.displayName ?? model
        );
      },
    ],
    triggers: [t("automation.form.when"), (triggers) => startsText({ triggers }, t, format, locale)],
    target: [t("automation.form.where"), (target) => t(`automation.target.${target}`)],
    reuseConversation: t("automation.form.reuse"),
    directory: [
      t("automation.form.folder"),
      (directory) => directory?.path ?? t("automation.form.ownFolder"),
    ],
    place: [t("automation.form.place"), (place) => placeName(place, runtimes, t) ?? ""],
    projectId: [t("automation.form.project"), (id) => nameIn(projects, id)],
    subscriberIds: [
      t("automation.form.subscribers"),
      (ids) => format.list(ids.map((id) => nameIn(subscribers, id)).filter(Boolean)),
    ],
    usesOwnLogins: [
      t("automation.form.ownLogins"),
      (use) =>
        use === "connectors" ? t("automation.form.ownConnectors") : t(use ? "common.on" : "common.off"),
    ],
    connectorUse: [
      t("automation.form.connectorUse"),
      (uses) => format.list(uses.flatMap(({ tools }) => tools)) || t("common.none"),
    ],
    concurrencyPolicy: [t("automation.form.overlap"), (policy) => t(`automation.overlap.${policy}`)],
    firstDay: [t("automation.form.firstDay"), (day) => (day ? format.date(day) : "")],
    catchesUp: t("automation.form.catchesUp"),
    lastDay: [t("automation.form.lastDay"), (day) => (day ? format.date(day) : "")],
    timeoutSeconds: t("automation.form.timeoutSeconds"),
    maxAttempts: t("automation.form.maxAttempts"),
    initialBackoffSeconds: t("automation.form.initialBackoffSeconds"),
    failurePauseThreshold: t("automation.form.failurePauseThreshold"),
  };
}
