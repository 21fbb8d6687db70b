/*
 * Collects the name, lifetime and scopes of a new token and passes them to the parent's onCreate.
 * One state object holds the whole input; each control replaces it with a changed copy, and
 * submitting sends it as it stands. The button stays disabled until the name has more than spaces
 * and at least one scope is ticked.
 */
import {
  PERSONAL_TOKEN_SCOPES,
  type PersonalTokenScope,
} from "@corvane/client-sdk/identity/personalTokens.ts";
import { useState } from "react";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { settingsErrors } from "../errors.ts";

/**
 * Each value also serves as a stem: with "Hint" added it is the key of the scope's description, so
 * a new scope needs both texts.
 */
export const SCOPE_LABELS = {
  REPOSITORY_READ: "desktop.settings.scope.repositoryRead",
  REPOSITORY_WRITE: "desktop.settings.scope.repositoryWrite",
  AUTOMATION_EXECUTE: "desktop.settings.scope.automationExecute",
  LOCAL_EXECUTION: "desktop.settings.scope.localExecution",
} as const;

/**
 * The source of both the choices and the type of expiryDays, so a number added here is allowed in
 * both.
 */
const EXPIRY_DAYS = [30, 90, 365] as const;

export interface TokenInput {
  readonly name: string;
  readonly scopes: readonly PersonalTokenScope[];
  /**
   * The select works with strings, so 90 goes in as "90" and comes back through Number. The cast
   * there holds because every choice is made from EXPIRY_DAYS.
   */
  readonly expiryDays: (typeof EXPIRY_DAYS)[number];
}

interface CreateTokenDialogProps {
  readonly title: string;
  /**
   * The result isn't read here, so a caller that needs the created token has to take it from its
   * own promise.
   */
  readonly onCreate: (input: TokenInput) => Promise<unknown>;
  readonly onClose: () => void;
}

export function CreateTokenDialog({ title, onCreate, onClose }: CreateTokenDialogProps) {
  const t = useTranslate();
  // All scopes start ticked except LOCAL_EXECUTION, which the member has to grant on purpose. A
  // scope added to the imported list would start ticked as well.
  const [input, setInput] = useState<TokenInput>({
    name: "",
    scopes: PERSONAL_TOKEN_SCOPES.filter((scope) => scope !== "LOCAL_EXECUTION"),
    expiryDays: 90,
  });
  const form = useWriteForm(() => onCreate(input), { errors: settingsErrors, onClose });
  // Filters the full list instead of adding or removing an entry. The scopes thus keep the list's
  // order whatever the order of ticking, and ticking one that is already there can't add it twice.
  const toggle = (scope: PersonalTokenScope, checked: boolean) =>
    setInput({
      ...input,
      scopes: PERSONAL_TOKEN_SCOPES.filter((each) =>
        each === scope ? checked : input.scopes.includes(each),
      ),
    });
  return (
    <FormDialog
      {...form}
      title={title}
      submitLabel={t("common.create")}
      submitDisabled={input.name.trim() === "" || input.scopes.length === 0}
    >
      <Field label={t("common.name")}>
        <Input
          maxLength={100}
          placeholder={t("settings.token.namePlaceholder")}
          value={input.name}
          onValueChange={(name) => setInput({ ...input, name })}
        />
      </Field>
      <Field label={t("settings.token.expiryDays")}>
        <Select
          choices={EXPIRY_DAYS.map((days) => ({
            value: String(days),
            label: t("settings.token.days", { count: days }),
          }))}
          value={String(input.expiryDays)}
          onValueChange={(days) =>
            setInput({ ...input, expiryDays: Number(days) as TokenInput["expiryDays"] })
          }
        />
      </Field>
      <fieldset className="flex flex-col gap-2.5">
        <legend className="mb-1.5 font-medium">{t("settings.token.scopes")}</legend>
        {PERSONAL_TOKEN_SCOPES.map((scope) => (
          <Checkbox
            key={scope}
            description={t(`${SCOPE_LABELS[scope]}Hint`)}
            checked={input.scopes.includes(scope)}
            onCheckedChange={(checked) => toggle(scope, checked)}
          >
            {t(SCOPE_LABELS[scope])}
          </Checkbox>
        ))}
      </fieldset>
    </FormDialog>
  );
}
