/*
 * A password input for secrets that are never shown again once stored. It holds only newly typed
 * text, and a placeholder tells that a stored value exists.
 */
import { MAX_MCP_VALUE_LENGTH } from "@corvane/client-sdk/connectors/input.ts";
import { PasswordInput } from "../../components/forms/PasswordInput.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface SecretInputProps {
  readonly "aria-label"?: string;
  readonly value: string;
  /** A value is stored, and stays while this is empty. */
  readonly isStored: boolean;
  readonly onValueChange: (value: string) => void;
}

/**
 * Turns the DOM change event into plain text for the caller. An empty value therefore has two
 * meanings, told apart by `isStored`: nothing given yet, or keep what is stored.
 */
export function SecretInput({ isStored, onValueChange, ...rest }: SecretInputProps) {
  const t = useTranslate();
  return (
    <PasswordInput
      autoComplete="new-password"
      revealLabel={t("connectors.form.reveal")}
      maxLength={MAX_MCP_VALUE_LENGTH}
      placeholder={isStored ? t("connectors.form.stored") : undefined}
      onChange={(event) => onValueChange(event.currentTarget.value)}
      {...rest}
    />
  );
}
