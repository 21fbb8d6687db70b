/*
 * Draws the dialog for a connector that the user describes by hand, either a program with
 * arguments and variables or a remote address with headers. One draft holds all fields as text.
 * Leaving the command or arguments field tidies pasted text into the right fields, and a whole
 * pasted configuration is reported and blocks submitting. On save the draft is tidied once more
 * and turned into an input by the functions of `inputs.ts`, then passed on by the shared save
 * hook.
 */
import { MCP_TRANSPORTS } from "@corvane/client-sdk/agents/workers.ts";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import {
  customConnectorInput,
  customDraftOf,
  findPastedConfiguration,
  splitArguments,
  splitCommand,
  type CustomDraft,
  type VariableDraft,
} from "./inputs.ts";
import { SecretInput } from "./SecretInput.tsx";
import { useSaveConnector, type ConnectorFormProps } from "./useSaveConnector.ts";

/**
 * The same rows serve as environment variables of a program and as headers of a remote server;
 * `isProgram` changes only the wording. The rows belong to the parent's draft, so each edit hands
 * back a new array.
 */
interface VariablesProps {
  readonly isProgram: boolean;
  readonly rows: readonly VariableDraft[];
  readonly onChange: (rows: readonly VariableDraft[]) => void;
}

function Variables({ isProgram, rows, onChange }: VariablesProps) {
  const t = useTranslate();
  // Rows are only appended or filtered out, so the last one has the highest id, and one more is
  // unused: after ids 0 and 2 comes 3, and an empty list starts at 1. The id is the React key,
  // which keeps each row's inputs its own when another row is removed.
  const add = () =>
    onChange([...rows, { id: (rows.at(-1)?.id ?? 0) + 1, name: "", source: "value", text: "" }]);
  return (
    <fieldset className="mb-5 min-w-0">
      <legend className="font-medium">
        {t(isProgram ? "connectors.form.variables" : "connectors.form.headers")}
      </legend>
      <p className="mb-1.5 text-sm text-muted">{t("connectors.form.secretHint")}</p>
      {rows.map((row) => {
        // The row is found by identity, so the untouched rows must be passed on as the same
        // objects. A change of source empties the text, because a secret must not turn into a
        // variable name or the reverse, but `kept` stays: going from "value" to "host" and back
        // restores the stored secret.
        const change = (fields: Partial<VariableDraft>) =>
          onChange(rows.map((each) => (each === row ? { ...row, ...fields } : each)));
        const value = {
          "aria-label": t("connectors.form.value"),
          value: row.text,
          onValueChange: (text: string) => change({ text }),
        };
        return (
          <div
            key={row.id}
            className="mb-1.5 grid grid-cols-[minmax(0,2fr)_8.5rem_minmax(0,3fr)_auto] gap-1.5"
          >
            <Input
              aria-label={t("connectors.form.key")}
              placeholder={isProgram ? "API_KEY" : "Authorization"}
              spellCheck={false}
              value={row.name}
              onValueChange={(name) => change({ name })}
            />
            <Select
              aria-label={t("connectors.form.source")}
              value={row.source}
              choices={(["value", "host"] as const).map((source) => ({
                value: source,
                label: t(`connectors.form.source.${source}`),
              }))}
              onValueChange={(source) => change({ source, text: "" })}
            />
            {row.source === "value" ? (
              <SecretInput isStored={row.kept !== undefined} {...value} />
            ) : (
              <Input spellCheck={false} placeholder="MY_TOKEN" {...value} />
            )}
            <IconButton
              icon={X}
              label={t("common.remove")}
              onClick={() => onChange(rows.filter((each) => each !== row))}
            />
          </div>
        );
      })}
      <Button size="compact" icon={Plus} onClick={add}>
        {t(isProgram ? "connectors.form.addVariable" : "connectors.form.addHeader")}
      </Button>
    </fieldset>
  );
}

export function CustomConnectorForm(props: ConnectorFormProps) {
  const t = useTranslate();
  const { record } = props.entry;
  // Read from the record once, when the form mounts. A later record does not overwrite what the
  // user has typed.
  const [draft, setDraft] = useState(() => customDraftOf(record));
  // The labels follow the transport chosen in the draft, as the same two fields mean program and
  // variables in one case, address and headers in the other. Variables are described by their
  // names alone, so that no typed secret gets into a text about the edit.
  const save = useSaveConnector(props, {
    edited: draft,
    fieldsOf: customDraftOf,
    labels: {
      name: t("common.name"),
      transport: [t("connectors.kind"), (value) => t(`connectors.transport.${value}`)],
      command: t(draft.transport === "STDIO" ? "connectors.form.program" : "connectors.form.url"),
      arguments: t("connectors.form.arguments"),
      variables: [
        t(draft.transport === "STDIO" ? "connectors.form.variables" : "connectors.form.headers"),
        (rows) => rows.map(({ name }) => name).join("\n"),
      ],
      timeoutSeconds: t("connectors.form.timeout"),
    },
    // Repeats the tidying of the blur handlers, since submitting with Enter does not take the
    // focus away. Arguments must be split first: with "npx -y" as the command and `["server"]` as
    // the arguments, the other order would put "-y" above the list, which could then no longer be
    // read as one.
    build: (fields, current) => customConnectorInput(splitCommand(splitArguments(fields, current)), current),
  });
  // Gives a control its value and its setter for one key of the draft. The setter spreads the
  // draft of this render, whereas the blur handlers pass a function to `setDraft` and so work on
  // the latest draft.
  const bind = <Key extends keyof CustomDraft>(key: Key) => ({
    value: draft[key],
    onValueChange: (value: CustomDraft[Key]) => setDraft({ ...draft, [key]: value }),
  });
  const isProgram = draft.transport === "STDIO";
  // Worked out anew on each render, so the error goes and the submit button comes back as soon as
  // the pasted text is replaced.
  const pasted = findPastedConfiguration(draft);
  // At most one of the two fields shows the error, as the finder names a single field. The message
  // depends on whether the configuration describes a remote server or a program.
  const errorOf = (field: "command" | "arguments") =>
    pasted?.field === field
      ? t(pasted.isRemote ? "connectors.form.pastedRemote" : "connectors.form.pastedProgram")
      : undefined;
  return (
    <FormDialog
      size="large"
      title={t(record ? "connectors.form.editTitle" : "connectors.addCustom")}
      submitLabel={t(record ? "common.save" : "common.add")}
      submitDisabled={!draft.name.trim() || !draft.command.trim() || pasted !== undefined}
      busy={save.isPending}
      error={save.errorText}
      onSubmit={() => save.mutate()}
      onClose={props.onCancel}
    >
      <Field label={t("common.name")}>
        <Input maxLength={80} {...bind("name")} />
      </Field>
      <SegmentedControl
        aria-label={t("connectors.kind")}
        className="mb-4"
        choices={MCP_TRANSPORTS.map((value) => ({ value, label: t(`connectors.transport.${value}`) }))}
        {...bind("transport")}
      />
      <Field
        label={t(isProgram ? "connectors.form.program" : "connectors.form.url")}
        description={isProgram && t("connectors.form.programHint")}
        error={errorOf("command")}
        className="mb-3"
      >
        <Input
          spellCheck={false}
          placeholder={isProgram ? "npx" : "https://example.com/mcp"}
          onBlur={() => setDraft(splitCommand)}
          {...bind("command")}
        />
      </Field>
      {isProgram && (
        <Field
          label={t("connectors.form.arguments")}
          description={t("connectors.form.argumentsHint")}
          error={errorOf("arguments")}
          className="mb-3"
        >
          <Textarea
            rows={3}
            spellCheck={false}
            className="font-mono text-sm"
            onBlur={() => setDraft((latest) => splitArguments(latest, record))}
            {...bind("arguments")}
          />
        </Field>
      )}
      <Variables isProgram={isProgram} rows={draft.variables} onChange={bind("variables").onValueChange} />
      <Field label={t("connectors.form.timeout")}>
        <Input type="number" min={1} max={900} step="any" className="w-28" {...bind("timeoutSeconds")} />
      </Field>
    </FormDialog>
  );
}
