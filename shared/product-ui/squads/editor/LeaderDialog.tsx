/*
 * Lets a model draft a leader for a squad, lets the user edit the draft, and then creates the
 * agent. There are two commands in a fixed order: `GENERATE_LEADER` fills `proposal`, and
 * `CREATE_GENERATED_LEADER` sends the edited proposal. Until a proposal exists its fields are
 * hidden and submitting is disabled. The new agent's id goes to the caller through `onCreated`,
 * and the caller decides what to do with it.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { availableWorkbenchModelOptions } from "@corvane/client-sdk/modelProviders/options.ts";
import {
  SQUAD_TEXT_LIMITS as LIMITS,
  type LeaderGenerationMode,
  type SquadEditorOptions,
  type SquadLeaderProposal,
} from "@corvane/client-sdk/squads/records.ts";
import Sparkles from "lucide-react/icons/sparkles";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { errorMessage, type ErrorTable } from "../../data/errorMessage.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { squadErrors, useSquadCommand } from "../context.ts";

/**
 * Maps failure codes to translation keys. Three codes share `squads.configureModelFirst`, and the
 * error handler below compares with that key, so changing the key here means changing it there.
 */
const GENERATION_ERRORS: ErrorTable = {
  MODEL_PROVIDER_NOT_AVAILABLE: "squads.configureModelFirst",
  MODEL_NOT_AVAILABLE: "squads.configureModelFirst",
  MODEL_PROVIDER_CREDENTIAL_RESOLVER_UNAVAILABLE: "squads.configureModelFirst",
  MODEL_PROVIDER_GENERATION_FAILED: "squads.modelGenerationUnavailable",
  SQUAD_LEADER_GENERATION_INVALID: "squads.leaderGenerationInvalid",
  fallback: "squads.leaderGenerationFailed",
};

interface LeaderDialogProps extends Pick<SquadEditorOptions, "modelProviders"> {
  readonly memberIds: readonly string[];
  readonly onCreated: (agentId: string) => void;
  readonly onClose: () => void;
}

/** Has a model propose a leader, and creates it as a private agent. */
export function LeaderDialog({ modelProviders, memberIds, onCreated, onClose }: LeaderDialogProps) {
  const t = useTranslate();
  const locale = useLocale();
  // The value joins provider and model because the same model id may occur under two providers,
  // and the picker needs distinct values.
  const models = availableWorkbenchModelOptions(modelProviders).map((option) => ({
    ...option,
    value: `${option.provider}/${option.model}`,
    label: option.displayName,
  }));
  const [chosen, setChosen] = useState<string>();
  const [requirement, setRequirement] = useState("");
  const [proposal, setProposal] = useState<SquadLeaderProposal>();
  // Until something is picked, the default model is used; without a default, the first one. A
  // picked value that is no longer in the list also falls to the first. With an empty list `model`
  // is `undefined`, which disables generating and blocks creation.
  const model = models.find(({ value, isDefault }) => (chosen ? value === chosen : isDefault)) ?? models[0];
  const hasRequirement = requirement.trim() !== "";

  // Generating a proposal changes no stored squad data, so no query is invalidated; the result
  // lives in this dialog's state.
  const generation = useSquadCommand<"GENERATE_LEADER">({
    invalidates: [],
    inlineError: true,
    // A new result replaces the whole proposal, including edits made to the earlier one.
    onSuccess: ({ leader }) => setProposal(leader),
    // A missing model setup is something the user can put right, so it is shown as a warning and
    // other failures as errors. Comparing the translation key covers all three codes at once. An
    // error without a code looks up the empty string, finds no entry and counts as an error.
    onError(error) {
      const lacksModel = GENERATION_ERRORS[failureCode(error) ?? ""] === "squads.configureModelFirst";
      productToast[lacksModel ? "warning" : "error"](errorMessage(error, GENERATION_ERRORS, t));
    },
  });
  const creation = useSquadCommand<"CREATE_GENERATED_LEADER">({
    inlineError: true,
    errors: { ...squadErrors, fallback: "squads.leaderCreationFailed" },
    successMessage: t("squads.leaderCreated"),
    // The id is handed over before closing, so the caller has its leader by the time this dialog
    // goes away.
    onSuccess({ agent }) {
      onCreated(agent.id);
      onClose();
    },
  });

  // Both buttons share one mutation. The pending input's mode tells which of them was pressed, so
  // that one shows as busy while both are disabled.
  const generateButton = (mode: LeaderGenerationMode, label: string, isPossible: boolean) => (
    <Button
      icon={Sparkles}
      busy={generation.pendingInputs[0]?.mode === mode}
      disabled={!model || !isPossible || generation.isPending}
      onClick={() =>
        model &&
        generation.mutate({
          type: "GENERATE_LEADER",
          mode,
          requirement,
          memberIds,
          locale,
          provider: model.provider,
          modelId: model.model,
        })
      }
    >
      {label}
    </Button>
  );
  // Submitting is blocked while a new proposal is on its way or any text in the current one is
  // blank, so clearing the instructions disables it. The second button sends `both` when a
  // requirement is written and `from_members` otherwise, and needs at least one member either way.
  // Creation uses the model selected at submit time.
  return (
    <FormDialog
      title={t("squads.generateLeader")}
      description={t("squads.generateLeaderHint")}
      submitLabel={t("squads.createLeader")}
      submitDisabled={
        !proposal || generation.isPending || Object.values(proposal).some((text) => !text.trim())
      }
      busy={creation.isPending}
      error={creation.errorText}
      onSubmit={() =>
        proposal &&
        model &&
        creation.mutate({ type: "CREATE_GENERATED_LEADER", ...proposal, model: model.model })
      }
      onClose={onClose}
    >
      <Field label={t("squads.requirement")}>
        <Textarea maxLength={LIMITS.instructions} value={requirement} onValueChange={setRequirement} />
      </Field>
      <Field label={t("squads.model")}>
        <Combobox value={model?.value} onValueChange={setChosen} choices={models} />
      </Field>
      <div className="flex flex-wrap gap-2">
        {generateButton("from_requirement", t("squads.fromRequirement"), hasRequirement)}
        {generateButton(
          hasRequirement ? "both" : "from_members",
          t("squads.fromMembers"),
          memberIds.length > 0,
        )}
      </div>
      {proposal && (
        <div className="mt-5 border-t border-line pt-4">
          <Field label={t("common.name")}>
            <Input
              maxLength={LIMITS.name}
              value={proposal.name}
              onValueChange={(name) => setProposal({ ...proposal, name })}
            />
          </Field>
          {(["description", "instructions"] as const).map((field) => (
            <Field
              key={field}
              label={t(field === "description" ? "common.description" : "squads.agentInstructions")}
            >
              <Textarea
                autoGrow
                className="max-h-48"
                maxLength={LIMITS[field]}
                value={proposal[field]}
                onValueChange={(text) => setProposal({ ...proposal, [field]: text })}
              />
            </Field>
          ))}
        </div>
      )}
    </FormDialog>
  );
}
