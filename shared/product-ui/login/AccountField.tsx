/*
 * Renders the labelled input for the account, while the text and its changes belong to the parent.
 * The parent can pass whatever failure the step has, as only one about the account is shown here.
 */
import type { ComponentProps } from "react";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import type { LoginFailure } from "./failures.ts";
import { useLogin } from "./loginContext.ts";

/**
 * Focus and blur are left to the parent; both are spread onto the input last.
 */
interface AccountFieldProps extends Pick<ComponentProps<"input">, "autoFocus" | "onBlur"> {
  readonly account: string;
  readonly onAccountChange: (account: string) => void;
  readonly failure: LoginFailure | undefined;
}

/** Whose password it is: an e-mail address or an account name. */
export function AccountField({ account, onAccountChange, failure, ...rest }: AccountFieldProps) {
  const { translate: t } = useLogin();
  return (
    <Field
      label={t("login.password.account")}
      error={failure?.field === "account" ? failure.text : undefined}
    >
      <Input
        name="username"
        autoComplete="username"
        autoCapitalize="none"
        spellCheck={false}
        value={account}
        onChange={(event) => onAccountChange(event.target.value)}
        {...rest}
      />
    </Field>
  );
}
