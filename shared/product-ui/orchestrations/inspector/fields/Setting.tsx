/*
 * Chooses and renders the control for one field of a node's configuration. Setting looks up the
 * field in the component's schema, shows nothing if it is unknown or has no effect at present, and
 * otherwise goes from the most special control to the most general. The controls read the value
 * from the inspector's values, which include defaults, and write through set. Text fields also say
 * what the step uses when they are left empty, and they offer a button that inserts a variable.
 */
import type { ConfigurationField } from "@corvane/client-sdk/orchestrations/components/component.ts";
import { findComponentSchema } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { holds } from "@corvane/client-sdk/orchestrations/configuration.ts";
import { orchestrationFieldOptions } from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { workBefore } from "@corvane/client-sdk/orchestrations/stepRoles.ts";
import { unnamedInput } from "@corvane/client-sdk/orchestrations/unnamedInput.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isRecord, isString, ownValue } from "@corvane/client-sdk/validation/values.ts";
import { useState, type ReactNode } from "react";
import { Input, Textarea } from "../../../components/forms/Input.tsx";
import { PasswordInput } from "../../../components/forms/PasswordInput.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { Switch } from "../../../components/forms/Switch.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { InsertVariableButton, VariableText, type VariableTextProps } from "../text/VariableText.tsx";
import { JsonText } from "./JsonText.tsx";
import { useSettingLabels } from "./labels.ts";
import { RecordRows } from "./RecordRows.tsx";
import { ResourceField } from "./ResourceField.tsx";
import { SettingRow } from "./SettingRow.tsx";
import { useShownSecret } from "./shownSecret.ts";
import { TextList } from "./TextList.tsx";
import { TypedText } from "./TypedText.tsx";

interface SettingProps extends Pick<
  VariableTextProps,
  "multiline" | "replaces" | "filter" | "complete" | "className"
> {
  readonly field: string;
  /** A name or another text in which references mean nothing. */
  readonly isPlain?: boolean;
  /** Beside the button that inserts a reference. */
  readonly action?: ReactNode;
}

/**
 * For text without variables: it has neither the insert button nor the hint about what an empty
 * field means.
 */
function PlainTextSetting({ field, isLong }: { readonly field: string; readonly isLong: boolean }) {
  const { values, set, disabled } = useInspector();
  const props = {
    disabled,
    value: valueText(values[field]),
    onValueChange: (text: string) => set(field, text),
  };
  return <SettingRow field={field}>{isLong ? <Textarea {...props} /> : <Input {...props} />}</SettingRow>;
}

/**
 * Lays out its own label in place of a SettingRow. Anything but true shows as off, including a
 * value that isn't set.
 */
function SwitchSetting({ field }: { readonly field: string }) {
  const { values, set, disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  return (
    <label className="mb-3 flex min-h-8 items-center justify-between gap-3">
      <span className="font-medium">{fieldLabel(field)}</span>
      <Switch
        disabled={disabled}
        checked={values[field] === true}
        onCheckedChange={(checked) => set(field, checked)}
      />
    </label>
  );
}

function SecretSetting({ field, isShort }: { readonly field: string; readonly isShort: boolean }) {
  const t = useTranslate();
  const { values, set, disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  // The hook stands between the stored secret and the input: it supplies what is shown, takes what
  // is typed, and is told when the input loses focus.
  const { shown, type, leave } = useShownSecret(values[field], (text) => set(field, text));
  return (
    <SettingRow field={field} description={!isShort && t("orchestration.inspector.secretHint")}>
      <PasswordInput
        aria-label={fieldLabel(field)}
        autoComplete="new-password"
        revealLabel={t("orchestration.inspector.revealSecret")}
        disabled={disabled}
        {...shown}
        onBlur={leave}
        onChange={({ currentTarget }) => type(currentTarget.value)}
      />
    </SettingRow>
  );
}

/** What the step goes on with unless the field says that. Behind a review, nobody would guess that it isn't the letter. */
function useUnnamedInput(field: string): string | undefined {
  const t = useTranslate();
  const { graph, node, values } = useInspector();
  const given = unnamedInput(node, field, values);
  // Earlier steps are looked up only for "one", the case in which a single step could be named.
  const [source, ...others] = given === "one" ? workBefore(graph, node.id) : [];
  // Exactly one source gives the sentence with its name. With none or with two, the general
  // sentence for "one" is used below.
  if (source && others.length === 0)
    return t("orchestration.inspector.gets.named", { name: nodeName(source, graph.nodes, t) });
  // If nothing is given, undefined is returned and the row has no description.
  return given && t(`orchestration.inspector.gets.${given}`);
}

/** A text of a configuration; references can be put into it, unless it is a secret. */
export function ConfigurationTextFieldInput({ field, action, ...rest }: SettingProps) {
  const { values, set, disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  // A count and not a flag: a second click makes it 2, so it still differs from the request
  // before.
  const [menuRequest, setMenuRequest] = useState(0);
  const given = useUnnamedInput(field);
  // Only text can be shown here; a value of another type appears as an empty field until something
  // is typed.
  const value = values[field];
  return (
    <SettingRow
      field={field}
      description={given}
      aside={
        <span className="flex items-center">
          {action}
          <InsertVariableButton disabled={disabled} onClick={() => setMenuRequest(menuRequest + 1)} />
        </span>
      }
    >
      <VariableText
        aria-label={fieldLabel(field)}
        disabled={disabled}
        menuRequest={menuRequest}
        value={isString(value) ? value : ""}
        onValueChange={(text) => set(field, text)}
        {...rest}
      />
    </SettingRow>
  );
}

/**
 * Takes the fields that the special controls leave over. The order counts: fixed options come
 * first, then lists of texts, then objects, and the typed input is for the rest.
 */
function ValueSetting({ field, schema, ...rest }: SettingProps & { readonly schema: ConfigurationField }) {
  const t = useTranslate();
  const { node, values, set, disabled } = useInspector();
  const { fieldLabel, optionLabels } = useSettingLabels();
  const label = fieldLabel(field);
  const value = values[field];
  const labels = optionLabels(field, schema.enum);
  // Without an enum, or if no options come back for it, the field goes on to the controls below.
  const options = schema.enum && orchestrationFieldOptions(schema, values, t, labels)?.options;
  // The select works with texts, so options are compared by their text and the original is stored:
  // choosing "5" for the option 5 sets the number. An unset value stays undefined and isn't turned
  // into text.
  if (options)
    return (
      <SettingRow field={field}>
        <Select
          aria-label={label}
          disabled={disabled}
          value={value === undefined ? undefined : valueText(value)}
          choices={options.map((option) => ({ value: valueText(option.value), label: option.label }))}
          onValueChange={(chosen) =>
            set(field, options.find((option) => valueText(option.value) === chosen)?.value)
          }
        />
      </SettingRow>
    );
  const { type, items, default: standard } = schema;
  // Lists of anything but texts go on to the typed input.
  if (type === "array" && items?.type === "string")
    return (
      <SettingRow field={field}>
        <TextList aria-label={label} value={value} onValueChange={(list) => set(field, list)} />
      </SettingRow>
    );
  // An object field that holds a text is left to the typed input, which can show it. An unset
  // value starts as an empty record, and a value of another shape, such as a number, is edited as
  // JSON so that it stays visible.
  if (type === "object" && !isString(value))
    return (
      <SettingRow field={field}>
        {value === undefined || isRecord(value) ? (
          <RecordRows value={value ?? {}} onValueChange={(record) => set(field, record)} />
        ) : (
          <JsonText aria-label={label} value={value} onValueChange={(next) => set(field, next)} />
        )}
      </SettingRow>
    );
  // Since values include defaults, the node's own configuration has to tell whether the field was
  // set. With a default of 10 and no entry, the input is empty and 10 is only its placeholder; an
  // entered 10 is shown as a value.
  const isOwn = Object.hasOwn(node.config, field);
  return (
    <SettingRow field={field}>
      <TypedText
        aria-label={label}
        disabled={disabled}
        type={type ?? "any"}
        value={isOwn ? value : undefined}
        placeholder={valueText(standard)}
        onValueChange={(next) => set(field, next)}
        {...rest}
      />
    </SettingRow>
  );
}

/** The control that fits a field of the component, while the field has an effect. */
export function Setting({ field, isPlain = false, ...rest }: SettingProps) {
  const { node, values } = useInspector();
  // An unknown component has no fields, so nothing is rendered for it.
  const { fields = {} } = findComponentSchema(node.componentKey) ?? {};
  const schema = ownValue(fields, field);
  // A hidden field only loses its control; its stored value isn't touched here.
  if (!schema || !holds(schema.visibleWhen, values)) return null;
  // The key gives each field a fresh ResourceField, so an open dialog or a requested variable menu
  // doesn't carry over to another field.
  if (schema.resource) return <ResourceField key={field} field={field} resource={schema.resource} />;
  // Has to stand before the text controls, or a secret of type string would be shown in a readable
  // editor with a button for variables. For a secret, isPlain only drops the hint.
  if (schema.sensitive) return <SecretSetting field={field} isShort={isPlain} />;
  if (schema.type === "boolean") return <SwitchSetting field={field} />;
  // Reached only by fields that are neither a resource, a secret nor a boolean, so isPlain can't
  // change those controls into text.
  if (isPlain) return <PlainTextSetting field={field} isLong={rest.multiline === true} />;
  // A string with an enum is a choice, not free text, and goes on to ValueSetting.
  if (schema.type === "string" && !schema.enum)
    return <ConfigurationTextFieldInput field={field} {...rest} />;
  return <ValueSetting field={field} schema={schema} {...rest} />;
}
