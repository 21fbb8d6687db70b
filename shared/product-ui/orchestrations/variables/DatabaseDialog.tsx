/*
 * Edits a database connection that is kept as a secret variable, and can test it before it is
 * saved. The address with its password is one unit: an edit holds the address it started from and
 * the one it leads to, and while these are the same the stored address is shown. For saving and
 * testing, the address turns into KEPT_SECRET if it matches the stored one, or else into a newly
 * built connection URL. Saving goes through useSharedEdit, which hands back merged fields and the
 * newest variable, and the value is worked out again from those two.
 */
import {
  buildDatabaseConnectionUrl,
  describeDatabase,
  isDatabaseSupported,
  KEPT_SECRET,
  readDatabaseVariableDescriptor,
  type DatabaseDescriptor,
} from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { OrchestrationVariable } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { isSame } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { numberError } from "../../components/forms/limits.ts";
import { PasswordInput } from "../../components/forms/PasswordInput.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import {
  variableNameError,
  VariableNameField,
  VARIABLES,
  type VariableFormProps,
} from "./VariableDialog.tsx";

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

/**
 * Used when there is no variable yet, and also when the descriptor reader returns nothing for an
 * existing one.
 */
const NEW: DatabaseDescriptor = {
  name: "",
  description: "",
  engine: "postgresql",
  host: "",
  port: ENGINES.postgresql.port,
  database: "",
  username: "",
};

/** What leads to one database changes as a whole. */
interface DatabaseAddress extends Pick<DatabaseDescriptor, "engine" | "host" | "database" | "username"> {
  /**
   * Kept as typed, so that an empty or half-typed port can stand in the field. It becomes a number
   * when the description is built for saving.
   */
  readonly port: string;
  /** Never comes back, so it only stays with the address that it was given for. */
  readonly password: string;
  /**
   * Has an input for the JDBC engine alone. Like the password, it starts empty even when a
   * variable is stored.
   */
  readonly url: string;
  /** By it alone shows that somebody else has entered another password. */
  readonly secretRevision?: string | undefined;
}

/**
 * What useSharedEdit compares and merges. With the address as a single field, a host from one edit
 * can't end up beside a password from another.
 */
interface DatabaseFields {
  readonly name: string;
  readonly description: string;
  readonly address: DatabaseAddress;
}

/**
 * Password and url are "" whatever is stored, so typing in either makes the address differ from
 * the stored one. The name comes from the variable itself and not from its descriptor.
 */
function fieldsOf(variable: OrchestrationVariable | undefined): DatabaseFields {
  const stored = variable && readDatabaseVariableDescriptor(variable);
  const { description, engine, host, port, database, username } = stored ?? NEW;
  return {
    name: variable?.name ?? "",
    description,
    address: {
      engine,
      host,
      port: String(port),
      database,
      username,
      password: "",
      url: "",
      secretRevision: variable?.secretRevision,
    },
  };
}

/**
 * Puts the variable's own revision into the address before comparing, so a password that somebody
 * else has replaced doesn't make an untouched address count as changed. With "db1" stored, a host
 * of "db2" gives false, and so does a typed password. Without a variable nothing is stored, and
 * the answer is false.
 */
const isStored = (address: DatabaseAddress, variable: OrchestrationVariable | undefined): boolean =>
  variable !== undefined &&
  isSame({ ...address, secretRevision: variable.secretRevision }, fieldsOf(variable).address);

function storedValueOf(address: DatabaseAddress, variable: OrchestrationVariable | undefined): string {
  // An unchanged address must not be built anew: its password and url are empty here, and the
  // result would overwrite the stored secret with one that lacks them.
  if (isStored(address, variable)) return KEPT_SECRET;
  const { engine, host, port, database, username, password, url } = address;
  // Username and password go in untrimmed, since a space can be part of them.
  return buildDatabaseConnectionUrl(
    engine,
    host.trim(),
    port.trim(),
    database.trim(),
    username,
    password,
    url.trim(),
  );
}

/** A connection is a secret variable: its address holds the password. */
export function DatabaseDialog(props: VariableFormProps) {
  const { orchestrationId, variable, onClose } = props;
  const t = useTranslate();
  // Name and description are read once, when the dialog mounts. The address is left out, because
  // it has its own state below.
  const [{ name, description }, setFields] = useState(() => fieldsOf(variable));
  const [edit, setEdit] = useState<Readonly<Record<"from" | "to", DatabaseAddress>>>();
  // Once a typed password is emptied again, the stored address stays, also one that somebody else has entered meanwhile.
  const ownEdit = edit && !isSame(edit.from, edit.to) ? edit : undefined;
  // Worked out on each render, so that a variable that has been reloaded meanwhile shows its new
  // address as long as there is no edit of one's own.
  const stored = fieldsOf(variable).address;
  const address = ownEdit?.to ?? stored;
  const { engine, host, port, database, username, password, url } = address;
  const [isChecked, setChecked] = useState(false);
  const fields = { name, description, address };
  const write = useSharedEdit<OrchestrationVariable | undefined, DatabaseFields>(variable, fields, {
    fieldsOf,
    reloads: VARIABLES,
    labels: {
      name: t("common.name"),
      description: t("common.description"),
      address: [
        t("orchestration.variables.url"),
        (each) => {
          // Names an address without its password: host "db", port "5432" and database "shop" give
          // "db:5432/shop". For JDBC the word alone has to do, as such a URL can itself contain a
          // password.
          const place = each.engine === "jdbc" ? "JDBC" : `${each.host}:${each.port}/${each.database}`;
          return `${place} (${t("orchestration.variables.secretReplaced")})`;
        },
      ],
    },
  });
  const saving = useOrchestrationCommand({
    // submit passes just the command's name; the whole command is put together here, after the
    // merge.
    save: (send) =>
      write((merged, newest) => {
        // Password, url and revision are taken out, so that describeDatabase, whose result is sent
        // apart from the secret value, doesn't receive them.
        const { password: _password, url: _url, secretRevision: _revision, ...place } = merged.address;
        // The value is compared with `newest` and not with the variable on screen, since the id
        // and version sent along are those of `newest` too. Without a newest variable both are
        // left out. A port that is empty or no number is described as 0, which can happen for
        // JDBC, where the port isn't checked.
        return send({
          command: "save-variable",
          orchestrationId,
          storedValue: storedValueOf(merged.address, newest),
          ...(newest && { variableId: newest.id, version: newest.version }),
          variableName: merged.name.trim(),
          variableKind: "SECRET_REFERENCE",
          variableDescription: describeDatabase({
            ...place,
            name: merged.name.trim(),
            description: merged.description,
            port: Number(place.port) || 0,
          }),
        });
      }),
    inlineError: true,
    onSuccess: onClose,
  });
  const testing = useOrchestrationCommand({ inlineError: true });
  const change = (part: Partial<Omit<DatabaseFields, "address">>) =>
    setFields((known) => ({ ...known, ...part }));
  const changeAddress = (part: Partial<DatabaseAddress>) => {
    // An earlier test says nothing about the address as it is now, so its result and error go.
    testing.reset();
    // `from` stays at the address where the edit began, while `to` gathers the changes. Going from
    // "db1" to "db2" and then to port 5433 leaves "db1" with its old port in `from` and puts both
    // changes in `to`. An edit that has been undone no longer counts, and the next one starts from
    // what is stored by then.
    setEdit({ from: ownEdit?.from ?? stored, to: { ...address, ...part } });
  };
  const isJdbc = engine === "jdbc";
  // Leaves out a typed password or url, so that the hint at these fields depends on the rest of
  // the address alone.
  const isSameAddress = isStored({ ...address, password: "", url: "" }, variable);
  const storedValue = storedValueOf(address, variable);
  const keepsAddress = storedValue === KEPT_SECRET;
  const portError = numberError(port, { min: 1, max: 65_535 }, t);
  // Blank fields are reported from the first attempt to submit onwards, not while a new form is
  // still being filled in. A wrong port shows its error at once.
  const required = (text: string) =>
    isChecked && text.trim() === "" ? t("orchestration.variables.valueRequired") : undefined;
  // A kept address is complete without a look at its fields, because an empty url is normal there.
  // Otherwise JDBC needs its url, and the other engines need a host, a database and a port from 1
  // to 65535, so "70000" holds up both saving and testing. Username and password may stay empty.
  const isAddressComplete =
    keepsAddress || (isJdbc ? url.trim() !== "" : host.trim() !== "" && database.trim() !== "" && !portError);
  const nameError = variableNameError(name, props, t);
  // For the test, which uses the form as it stands, without a merge. If the value is KEPT_SECRET,
  // the id tells which variable's secret is meant.
  const connection = { orchestrationId, storedValue, ...(variable && { variableId: variable.id }) };

  function submit(): void {
    // Comes before the check, so that a submit that is held back makes the errors appear.
    setChecked(true);
    if (!nameError && isAddressComplete) saving.mutate({ command: "save-variable" });
  }

  // Choosing an engine also replaces the port, even one typed by hand: from PostgreSQL to MySQL it
  // goes to 3306. Returning to the stored engine therefore undoes the edit only if the stored port
  // was that engine's usual one. A failed save hides the error of a failed test, as both share one
  // place.
  return (
    <FormDialog
      title={t(variable ? "orchestration.variables.editDatabase" : "orchestration.variables.addDatabase")}
      busy={saving.isPending}
      error={saving.errorText ?? testing.errorText}
      onSubmit={submit}
      onClose={onClose}
    >
      <VariableNameField
        error={isChecked ? nameError : undefined}
        value={name}
        onValueChange={(next) => change({ name: next })}
      />
      <Field label={t("orchestration.variables.engine")}>
        <Select<Engine>
          value={engine as Engine}
          onValueChange={(next) => changeAddress({ engine: next, port: String(ENGINES[next].port) })}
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
          description={isSameAddress ? t("orchestration.variables.secretKept") : undefined}
          error={keepsAddress ? undefined : required(url)}
        >
          <Input
            spellCheck={false}
            maxLength={10_000}
            placeholder="jdbc:postgresql://"
            value={url}
            onValueChange={(next) => changeAddress({ url: next })}
          />
        </Field>
      ) : (
        <>
          <div className="grid grid-cols-[1fr_7rem] gap-x-3">
            <Field label={t("orchestration.variables.host")} error={required(host)}>
              <Input
                spellCheck={false}
                value={host}
                onValueChange={(next) => changeAddress({ host: next })}
              />
            </Field>
            <Field label={t("orchestration.variables.port")} error={portError}>
              <Input
                inputMode="numeric"
                value={port}
                onValueChange={(next) => changeAddress({ port: next })}
              />
            </Field>
          </div>
          <Field label={t("orchestration.variables.database")} error={required(database)}>
            <Input
              spellCheck={false}
              value={database}
              onValueChange={(next) => changeAddress({ database: next })}
            />
          </Field>
          <div className="grid grid-cols-2 items-start gap-x-3">
            <Field label={t("orchestration.variables.username")}>
              <Input
                spellCheck={false}
                autoComplete="off"
                value={username}
                onValueChange={(next) => changeAddress({ username: next })}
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
                onChange={({ currentTarget }) => changeAddress({ password: currentTarget.value })}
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
