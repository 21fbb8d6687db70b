/*
 * Lets a user set up a model call: the model, its system prompt, further messages and a schema for
 * structured output. Values come from the inspector context and go back through its set. The
 * message list keeps no copy of its own, so each edit to a row stores a whole new list.
 */
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { recordsIn } from "@corvane/client-sdk/validation/values.ts";
import { FieldContext } from "../../../components/forms/Field.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { useInspector } from "../context.ts";
import { useSettingLabels } from "../fields/labels.ts";
import { AddRowButton, RemoveRowButton, removeAt, replaceAt } from "../fields/rows.tsx";
import { SchemaFields } from "../fields/SchemaFields.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { InstructionPreviewButton } from "../text/InstructionPreviewButton.tsx";
import { OptimizePromptButton } from "../text/OptimizePromptButton.tsx";
import { VariableText } from "../text/VariableText.tsx";

/**
 * The order here is the order in the select. A message without a role is shown as "user", though
 * nothing is stored until it is edited.
 */
const ROLES = ["user", "assistant", "system"];

/** The turns that the model is given after its prompt. */
function Messages() {
  // Edits spread the old message before the changed key, so a new role leaves the content and any
  // other keys as they were.
  const { values, set, disabled } = useInspector();
  const { fieldLabel, optionLabel } = useSettingLabels();
  const given = values["messages"];
  // Rows and their indexes refer to this list, not to the raw setting. Whatever recordsIn leaves
  // out is therefore also gone from the setting after the first edit.
  const messages = recordsIn(given);
  return (
    <SettingRow field="messages">
      <FieldContext value={undefined}>
        <div className="grid gap-2">
          {messages.map((message, index) => (
            <div key={index} className="grid grid-cols-[7rem_1fr_auto] gap-1">
              <Select
                aria-label={fieldLabel("messages")}
                disabled={disabled}
                value={valueText(message["role"]) || "user"}
                choices={ROLES.map((value) => ({ value, label: optionLabel("role", value) }))}
                onValueChange={(role) => set("messages", replaceAt(messages, index, { ...message, role }))}
              />
              <span />
              <RemoveRowButton onClick={() => set("messages", removeAt(messages, index))} />
              <div className="col-span-3">
                <VariableText
                  multiline
                  aria-label={fieldLabel("content")}
                  className="min-h-16"
                  disabled={disabled}
                  value={valueText(message["content"])}
                  onValueChange={(content) =>
                    set("messages", replaceAt(messages, index, { ...message, content }))
                  }
                />
              </div>
            </div>
          ))}
          <div>
            <AddRowButton onClick={() => set("messages", [...messages, { role: "user", content: "" }])} />
          </div>
        </div>
      </FieldContext>
    </SettingRow>
  );
}

/**
 * The schema fields show only while structuredOutput is exactly true. Turning it off hides them
 * here without clearing outputSchema.
 */
export function LlmPanel() {
  const { values } = useInspector();
  return (
    <>
      <Setting field="modelId" />
      <Setting
        multiline
        field="system_prompt"
        className="min-h-40"
        action={
          <>
            <InstructionPreviewButton field="system_prompt" />
            <OptimizePromptButton field="system_prompt" />
          </>
        }
      />
      <Messages />
      <Setting field="structuredOutput" />
      {values["structuredOutput"] === true && <SchemaFields field="outputSchema" />}
    </>
  );
}
