/*
 * Draws the dialog for adding or editing a connector: a catalog definition gives a name control
 * plus one control for each of its fields, and an entry without a definition gets the custom form.
 * The typed text sits in one state object. Submitting checks it against the record the dialog
 * opened with, and only a passing result starts the shared save. The save then builds the input
 * again, against whichever record it is handed, so the same rules run twice and must stay in one
 * place.
 */
import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import type { McpCatalogDefinition, McpCatalogField } from "@corvane/client-sdk/connectors/catalog.ts";
import type { McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import type { MessageKey } from "@corvane/localization/translator.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import type { FieldLabels } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { CustomConnectorForm } from "./CustomConnectorForm.tsx";
import {
  catalogConnectorInput,
  tencentDocsConnectorInput,
  type CatalogOutcome,
  type CatalogValues,
} from "./inputs.ts";
import { SecretInput } from "./SecretInput.tsx";
import { useSaveConnector, type ConnectorFormProps } from "./useSaveConnector.ts";

/**
 * Hints for plain settings that are not paths. A key without an entry here falls back to the path
 * hint, so a new catalog field of another sort needs its own line.
 */
const SETTING_HINTS: Partial<Record<McpCatalogField["key"], MessageKey>> = {
  BASE_URL: "connectors.form.baseUrlHint",
  X_LARK_MCP_ALLOWED_TOOLS: "connectors.form.allowedToolsHint",
};

type CatalogFields = CatalogValues & { readonly name: string };

function DefinitionForm({
  definition,
  ...props
}: ConnectorFormProps & { readonly definition: McpCatalogDefinition }) {
  const t = useTranslate();
  const { record } = props.entry;
  const title = t(`connectors.catalog.${definition.id}.name`);
  // Serves both for the first state and, inside the save hook, for reading other copies of the
  // record. Both must give the same shape, or unchanged fields would look edited.
  const fieldsOf = (shown: McpConnectorRecord | undefined): CatalogFields => ({
    name: shown ? connectorName(shown, t) : title,
    ...shown?.settings,
  });
  const [fields, setFields] = useState(() => fieldsOf(record));
  const [problem, setProblem] = useState<Extract<CatalogOutcome, { error: unknown }>>();
  // One definition has a builder of its own, which also checks that the record belongs to it. The
  // others share the general builder.
  const outcomeOf = (values: CatalogValues, current: McpConnectorRecord | undefined) =>
    definition.id === "tencent-docs-mcp"
      ? tencentDocsConnectorInput(values.AUTHORIZATION ?? "", current)
      : catalogConnectorInput(definition, values, current);
  const save = useSaveConnector(props, {
    edited: fields,
    fieldsOf,
    labels: {
      name: t("common.name"),
      ...Object.fromEntries(definition.fields.map(({ key }) => [key, t(`connectors.field.${key}`)])),
    } as FieldLabels<CatalogFields>,
    // The text already passed in `submit`, so an error here means that it does not fit the record
    // now given, for instance because a stored secret that an empty field relied on is gone. It is
    // thrown as a conflict, since the field errors are set in `submit` alone.
    build({ name, ...values }, current) {
      const outcome = outcomeOf(values, current);
      if ("error" in outcome) throw new Error("VERSION_CONFLICT");
      // Under its catalog id, it is named in each reader's language.
      return { ...outcome.input, name: name === title ? definition.id : name };
    },
  });

  // Only the first failing field is reported, and its message stays until the next submit. A
  // passing check clears it before the save starts.
  function submit() {
    const outcome = outcomeOf(fields, record);
    setProblem("error" in outcome ? outcome : undefined);
    if ("input" in outcome) save.mutate();
  }

  return (
    <FormDialog
      title={title}
      description={t(`connectors.catalog.${definition.id}.description`)}
      submitLabel={t(record ? "common.save" : "common.add")}
      busy={save.isPending}
      error={save.errorText}
      onSubmit={submit}
      onClose={props.onCancel}
    >
      <Field label={t("common.name")}>
        <Input value={fields.name} maxLength={80} onValueChange={(name) => setFields({ ...fields, name })} />
      </Field>
      {definition.fields.map(({ key, isSecret, isRequired }) => {
        const control = {
          value: fields[key] ?? "",
          onValueChange: (text: string) => setFields({ ...fields, [key]: text }),
        };
        // An optional root directory gets a hint of its own, while a required one is described
        // like other paths. Secrets come first in the choice below, whatever their key.
        const isTaskFolder = key === "ROOT_DIRECTORY" && !isRequired;
        return (
          <Field
            key={key}
            label={t(`connectors.field.${key}`)}
            description={t(
              isSecret
                ? "connectors.form.secretHint"
                : isTaskFolder
                  ? "connectors.form.taskFolderHint"
                  : (SETTING_HINTS[key] ?? "connectors.form.pathHint"),
            )}
            error={problem?.field === key ? t(problem.error) : undefined}
          >
            {isSecret ? (
              <SecretInput isStored={record?.environmentReferences[key] !== undefined} {...control} />
            ) : (
              <Input spellCheck={false} {...control} />
            )}
          </Field>
        );
      })}
    </FormDialog>
  );
}

/** The form of a catalog entry, made from its fields, or that of a custom connector. */
export function ConnectorCatalogForm(props: ConnectorFormProps) {
  const { definition } = props.entry;
  return definition ? (
    <DefinitionForm definition={definition} {...props} />
  ) : (
    <CustomConnectorForm {...props} />
  );
}
