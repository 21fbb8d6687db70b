/*
 * Lets a user pick what to use from an MCP server: either one tool with its arguments, or a list
 * of tools by name. Both panels get the server's tools from the same query and add stored names
 * that the server doesn't list to the choices. For a single tool, the input schema is turned into
 * a form, and each edit there passes a whole new arguments record up to the panel that stores it.
 */
import { orchestrationFormFieldIssues } from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import {
  argumentFieldsFromSchema,
  parseArgumentFieldText,
  type ArgumentField,
} from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import {
  isFilledText,
  isRecord,
  isString,
  isTextList,
  ownValue,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { Combobox } from "../../../components/forms/Combobox.tsx";
import { Field } from "../../../components/forms/Field.tsx";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { CHOICES, type ToolDescription } from "../catalogue.ts";
import { useInspector } from "../context.ts";
import { useSettingLabels } from "../fields/labels.ts";
import { ComponentCatalogFeedback, useResourceChoices } from "../fields/ResourceField.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { TypedText } from "../fields/TypedText.tsx";

function useTools(serverId: string) {
  const { catalogue } = useInspector();
  // The scope and the server are part of the key, so that their lists don't get mixed up. An empty
  // server id turns the query off, which callers rely on when there is nothing to load. A loaded
  // list counts as fresh for 30 seconds.
  return useQuery({
    key: [CHOICES, catalogue.scope, "tools", serverId],
    load: () => catalogue.loadTools(serverId),
    enabled: serverId !== "",
    staleMs: 30_000,
  });
}

const choicesOf = (tools: readonly ToolDescription[], chosen: readonly string[]) => {
  // Chosen names that the list lacks come first and have no description, so the box can still show
  // them while the tools load or after one is gone. With the tools a and b, and b and c chosen,
  // the choices are c, a, b.
  const missing = chosen.filter((name) => !tools.some((tool) => tool.name === name));
  return [
    ...missing.map((name) => ({ value: name, label: name })),
    ...tools.map(({ name, description = "" }) => ({ value: name, label: name, description })),
  ];
};

function ArgumentFields({
  fields,
  value,
  onValueChange,
}: {
  readonly fields: readonly ArgumentField[];
  readonly value: ValueRecord;
  readonly onValueChange: (value: ValueRecord) => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  // The names come from the tool's schema and become object keys below, so those that isUnsafeKey
  // picks out get no field.
  return fields
    .filter(({ name }) => !isUnsafeKey(name))
    .map(({ name, type, description, required }) => {
      const spec = {
        path: name,
        label: name,
        required,
        requiredMessage: t("orchestration.problem.REQUIRED"),
      };
      // Only the first issue is shown. It takes the place of the description until the value no
      // longer has one.
      const [issue] = orchestrationFormFieldIssues(value, spec, undefined);
      return (
        <Field key={name} label={name} description={issue?.message ?? description}>
          <TypedText
            aria-label={name}
            placeholder={t(`orchestration.schemaEditor.type.${type}`)}
            multiline={type === "object" || type === "array"}
            disabled={disabled}
            type={type}
            value={ownValue(value, name)}
            parse={(text) => (text === "" ? undefined : parseArgumentFieldText(text, type))}
            onValueChange={(next) => {
              // The old entry is taken out first, so that a field emptied to undefined leaves no
              // key behind. Emptying b in { a: 1, b: 2 } passes on { a: 1 }.
              const { [name]: _previous, ...rest } = value;
              onValueChange(next === undefined ? rest : { ...rest, [name]: next });
            }}
          />
        </Field>
      );
    });
}

interface McpToolFieldProps {
  readonly serverId: string;
  readonly toolName: string;
  readonly value: ValueRecord;
  readonly onToolChange: (name: string) => void;
  readonly onArgumentsChange: (value: ValueRecord) => void;
}

/** A server's tool with a form made from what the tool says of itself. */
function McpToolField({ serverId, toolName, value, onToolChange, onArgumentsChange }: McpToolFieldProps) {
  const t = useTranslate();
  const { disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  const query = useTools(serverId);
  // Undefined while the tools load, and when the stored name isn't among them. The form is then
  // left out, but the stored arguments aren't touched.
  const tool = query.data?.find(({ name }) => name === toolName);
  return (
    <>
      <SettingRow
        field="tool"
        description={serverId ? tool?.description : t("orchestration.inspector.chooseServer")}
      >
        <Combobox
          aria-label={fieldLabel("tool")}
          disabled={disabled || !serverId}
          loading={serverId !== "" && query.isPending}
          value={toolName || undefined}
          choices={choicesOf(query.data ?? [], toolName ? [toolName] : [])}
          onValueChange={onToolChange}
        />
        {serverId && <ComponentCatalogFeedback query={query} />}
      </SettingRow>
      {tool?.inputSchema && (
        <ArgumentFields
          key={toolName}
          fields={argumentFieldsFromSchema(tool.inputSchema)}
          value={value}
          onValueChange={onArgumentsChange}
        />
      )}
    </>
  );
}

/**
 * A new tool is stored together with empty arguments in one patch, because the old ones were
 * filled in for another tool's schema. The server as key remounts the tool field when the server
 * changes, so no local state is carried over.
 */
export function McpCallPanel() {
  const { values, set, patch } = useInspector();
  const server = isString(values["server"]) ? values["server"] : "";
  return (
    <>
      <Setting field="server" />
      <McpToolField
        key={server}
        serverId={server}
        toolName={isString(values["tool"]) ? values["tool"] : ""}
        value={isRecord(values["arguments"]) ? values["arguments"] : {}}
        onToolChange={(tool) => patch({ tool, arguments: {} })}
        onArgumentsChange={(next) => set("arguments", next)}
      />
    </>
  );
}

export function McpToolsPanel() {
  const t = useTranslate();
  const { values, set, disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  const server = isFilledText(values["server"]) ? values["server"] : "";
  // A value that isn't a list of texts counts as nothing chosen, and the next choice replaces it.
  const chosen = isTextList(values["tools"]) ? values["tools"] : [];
  // Only a connector's owner can list its tools here.
  const isOwn = useResourceChoices("mcp-server").data?.some(({ value }) => value === server) ?? false;
  // The empty id keeps the query off unless the server is among the user's own choices, which also
  // covers the time before those have loaded. The box then offers just the names that are already
  // chosen.
  const query = useTools(isOwn ? server : "");
  return (
    <>
      <Setting field="server" />
      <SettingRow field="tools" description={server ? undefined : t("orchestration.inspector.chooseServer")}>
        <Combobox
          multiple
          aria-label={fieldLabel("tools")}
          disabled={disabled || !server}
          loading={isOwn && query.isPending}
          value={chosen}
          choices={choicesOf(query.data ?? [], chosen)}
          onValueChange={(tools) => set("tools", tools)}
        />
        {isOwn && <ComponentCatalogFeedback query={query} />}
      </SettingRow>
    </>
  );
}
