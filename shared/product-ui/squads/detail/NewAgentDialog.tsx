import type { AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import { DEFAULT_AGENT_CONCURRENCY_LIMIT } from "@corvane/client-sdk/agents/limits.ts";
import {
  SQUAD_TEXT_LIMITS,
  type Squad,
  type SquadEditorOptions,
} from "@corvane/client-sdk/squads/records.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useSquadCommand } from "../context.ts";
import { ResponsibilityField } from "./MemberMenu.tsx";

interface NewAgentDialogProps {
  readonly squad: Squad;
  readonly options: SquadEditorOptions;
  readonly onClose: () => void;
}

export function NewAgentDialog({ squad, onClose }: NewAgentDialogProps) {
  const t = useTranslate();
  const [input, setInput] = useState<AgentMutation>({
    name: "",
    provider: "CV_AGENT",
    description: "",
    instructions: "",
    visibility: squad.visibility,
    concurrencyLimit: DEFAULT_AGENT_CONCURRENCY_LIMIT,
  });
  const [responsibility, setResponsibility] = useState("");
  const creation = useSquadCommand<"CREATE_AGENT">({
    inlineError: true,
    successMessage: t("squads.agentCreated"),
    onSuccess: onClose,
  });
  const { id: squadId, version } = squad;
  return (
    <FormDialog
      title={t("squads.createAgent")}
      submitLabel={t("common.create")}
      submitDisabled={input.name.trim() === ""}
      busy={creation.isPending}
      error={creation.errorText}
      onSubmit={() =>
        creation.mutate({ type: "CREATE_AGENT", squadId, version, input, responsibility, skillDrafts: [] })
      }
      onClose={onClose}
    >
      <Field label={t("common.name")}>
        <Input
          maxLength={SQUAD_TEXT_LIMITS.name}
          value={input.name}
          onValueChange={(name) => setInput({ ...input, name })}
        />
      </Field>
      <ResponsibilityField value={responsibility} onValueChange={setResponsibility} />
      <Field label={t("squads.agentInstructions")}>
        <Textarea
          maxLength={SQUAD_TEXT_LIMITS.instructions}
          value={input.instructions}
          onValueChange={(instructions) => setInput({ ...input, instructions })}
        />
      </Field>
    </FormDialog>
  );
}
