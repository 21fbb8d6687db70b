import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import type { McpCatalogDefinition, McpCatalogField } from "@corvane/client-sdk/connectors/catalog.ts";
import type { MessageKey } from "@corvane/localization/translator.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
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

const SETTING_HINTS: Partial<Record<McpCatalogField["key"], MessageKey>> = {
  BASE_URL: "connectors.form.baseUrlHint",
  X_LARK_MCP_ALLOWED_TOOLS: "connectors.form.allowedToolsHint",
};

function DefinitionForm({
  definition,
  ...props
}: ConnectorFormProps & { readonly definition: McpCatalogDefinition }) {
  const t = useTranslate();
  const { record } = props.entry;
  const title = t(`connectors.catalog.${definition.id}.name`);
  const [name, setName] = useState(record ? connectorName(record, t) : title);
  const [values, setValues] = useState<CatalogValues>(record?.settings ?? {});
  const [problem, setProblem] = useState<Extract<CatalogOutcome, { error: unknown }>>();
  const save = useSaveConnector(props);

  function submit() {
    const outcome =
      definition.id === "tencent-docs-mcp"
        ? tencentDocsConnectorInput(values.AUTHORIZATION ?? "", record)
        : catalogConnectorInput(definition, values, record);
    setProblem("error" in outcome ? outcome : undefined);
    // Under its catalog id, it is named in each reader's language.
    if ("input" in outcome)
      save.mutate(() => ({ ...outcome.input, name: name === title ? definition.id : name }));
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
        <Input value={name} maxLength={80} onValueChange={setName} />
      </Field>
      {definition.fields.map(({ key, isSecret, isRequired }) => {
        const control = {
          value: values[key] ?? "",
          onValueChange: (text: string) => setValues({ ...values, [key]: text }),
        };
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
