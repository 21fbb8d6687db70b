import {
  buildDatabaseConnectionUrl,
  describeDatabase,
  isDatabaseSupported,
  KEPT_SECRET,
  readDatabaseVariableDescriptor,
  type DatabaseDescriptor,
} from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { numberError } from "../../components/forms/limits.ts";
import { PasswordInput } from "../../components/forms/PasswordInput.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { variableNameError, VariableNameField, type VariableFormProps } from "./VariableDialog.tsx";

/** With the port that each usually listens on. */
const ENGINES = {
  postgresql: { label: "PostgreSQL", port: 5432 },
  mysql: { label: "MySQL / MariaDB", port: 3306 },
  sqlserver: { label: "SQL Server", port: 1433 },
  oracle: { label: "Oracle", port: 1521 },
  kingbase: { label: "KingbaseES", port: 54_321 },
  dameng: { label: "DM", port: 5236 },
  jdbc: { label: "JDBC", port: 5432 },
} as const;
type Engine = keyof typeof ENGINES;

const NEW: DatabaseDescriptor = {
  name: "",
  description: "",
  engine: "postgresql",
  host: "",
  port: ENGINES.postgresql.port,
  database: "",
  username: "",
};

/** A connection is a secret variable: its address holds the password. */
export function DatabaseDialog(props: VariableFormProps) {
  const { orchestrationId, variable, onClose } = props;
  const t = useTranslate();
  const stored = variable && readDatabaseVariableDescriptor(variable);
  const [fields, setFields] = useState<DatabaseDescriptor>(() => stored ?? NEW);
  const [name, setName] = useState(variable?.name ?? "");
  const [port, setPort] = useState(String(fields.port));
  const [password, setPassword] = useState("");
  const [url, setUrl] = useState("");
  const [isChecked, setChecked] = useState(false);
  const saving = useOrchestrationCommand({ inlineError: true, onSuccess: onClose });
  const testing = useOrchestrationCommand({ inlineError: true });
  const change = (part: Partial<DatabaseDescriptor>) => {
    testing.reset();
    setFields((known) => ({ ...known, ...part }));
  };
  const { engine, host, database, username, description } = fields;
  const isJdbc = engine === "jdbc";

  // The stored password never comes back, so it only stays with the address that it was given for.
  const isSameAddress =
    stored !== undefined &&
    (["engine", "host", "database", "username"] as const).every((key) => stored[key] === fields[key]) &&
    String(stored.port) === port.trim();
  const keepsAddress = isSameAddress && (isJdbc ? url : password) === "";
  const storedValue = keepsAddress
    ? KEPT_SECRET
    : buildDatabaseConnectionUrl(
        engine,
        host.trim(),
        port.trim(),
        database.trim(),
        username,
        password,
        url.trim(),
      );
  const portError = numberError(port, { min: 1, max: 65_535 }, t);
  const required = (text: string) =>
    isChecked && text.trim() === "" ? t("orchestration.variables.valueRequired") : undefined;
  const isAddressComplete =
    keepsAddress || (isJdbc ? url.trim() !== "" : host.trim() !== "" && database.trim() !== "" && !portError);
  const nameError = variableNameError(name, props, t);
  const connection = { orchestrationId, storedValue, ...(variable && { variableId: variable.id }) };

  function submit(): void {
    setChecked(true);
    if (nameError || !isAddressComplete) return;
    saving.mutate({
      command: "save-variable",
      ...connection,
      ...(variable && { version: variable.version }),
      variableName: name.trim(),
      variableKind: "SECRET_REFERENCE",
      variableDescription: describeDatabase({ ...fields, name: name.trim(), port: Number(port) || 0 }),
    });
  }

  return (
    <FormDialog
      title={t(variable ? "orchestration.variables.editDatabase" : "orchestration.variables.addDatabase")}
      busy={saving.isPending}
      error={saving.errorText ?? testing.errorText}
      onSubmit={submit}
      onClose={onClose}
    >
      <VariableNameField error={isChecked ? nameError : undefined} value={name} onValueChange={setName} />
      <Field label={t("orchestration.variables.engine")}>
        <Select<Engine>
          value={engine as Engine}
          onValueChange={(next) => {
            change({ engine: next });
            setPort(String(ENGINES[next].port));
          }}
          choices={Object.entries(ENGINES).map(([value, { label }]) => ({ value: value as Engine, label }))}
        />
      </Field>
      {!isDatabaseSupported(engine, isJdbc ? url : "") && (
        <Alert tone="warning" className="mb-4">
          {t("orchestration.variables.unsupported")}
        </Alert>
      )}
      {isJdbc ? (
        <Field
          label={t("orchestration.variables.url")}
          description={stored && isSameAddress ? t("orchestration.variables.secretKept") : undefined}
          error={keepsAddress ? undefined : required(url)}
        >
          <Input
            spellCheck={false}
            maxLength={10_000}
            placeholder="jdbc:postgresql://"
            value={url}
            onValueChange={setUrl}
          />
        </Field>
      ) : (
        <>
          <div className="grid grid-cols-[1fr_7rem] gap-x-3">
            <Field label={t("orchestration.variables.host")} error={required(host)}>
              <Input spellCheck={false} value={host} onValueChange={(next) => change({ host: next })} />
            </Field>
            <Field label={t("orchestration.variables.port")} error={portError}>
              <Input inputMode="numeric" value={port} onValueChange={setPort} />
            </Field>
          </div>
          <Field label={t("orchestration.variables.database")} error={required(database)}>
            <Input spellCheck={false} value={database} onValueChange={(next) => change({ database: next })} />
          </Field>
          <div className="grid grid-cols-2 items-start gap-x-3">
            <Field label={t("orchestration.variables.username")}>
              <Input
                spellCheck={false}
                autoComplete="off"
                value={username}
                onValueChange={(next) => change({ username: next })}
              />
            </Field>
            <Field
              label={t("orchestration.variables.password")}
              description={isSameAddress ? t("orchestration.variables.secretKept") : undefined}
            >
              <PasswordInput
                revealLabel={t("orchestration.variables.reveal")}
                autoComplete="new-password"
                value={password}
                onChange={({ currentTarget }) => setPassword(currentTarget.value)}
              />
            </Field>
          </div>
        </>
      )}
      <Field label={t("common.description")}>
        <Input maxLength={1000} value={description} onValueChange={(next) => change({ description: next })} />
      </Field>
      <Button
        busy={testing.isPending}
        disabled={!isAddressComplete}
        onClick={() => testing.mutate({ command: "test-database-connection", ...connection })}
      >
        {t("orchestration.variables.test")}
      </Button>
    </FormDialog>
  );
}
