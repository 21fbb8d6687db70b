/*
 * Holds the fields, test logic and footer from which connection forms are put together. The fields
 * keep no values: the form passes in value and error and hears of each change. The test hook runs
 * one test at a time and keeps its result for TestResult to show. The footer's save button and the
 * form element are separate components, tied together only by a shared id.
 */
import { useRef, useState, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { PasswordInput } from "../components/forms/PasswordInput.tsx";
import { useWorded } from "../i18n/useShownText.ts";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { ConnectionLogoPicker } from "./ModelProviderLogo.tsx";
import type { ModelProviderActionResult } from "./records.ts";
import { formatModelTestTime } from "./status.tsx";

/** What the forms of model providers and of search services share. */

interface TextFieldProps {
  readonly value: string;
  readonly error?: string | undefined;
  readonly onChange: (value: string) => void;
}

/**
 * A description given by the caller wins. Otherwise a non-empty hint means that a key is stored,
 * which takes precedence over the key being optional. The hint is only the placeholder, so the
 * value stays empty until something is typed.
 */
export function ApiKeyField({
  label,
  hint,
  isOptional = false,
  description,
  value,
  error,
  onChange,
}: TextFieldProps & {
  readonly description?: string | undefined;
  readonly label?: string | undefined;
  readonly hint: string;
  readonly isOptional?: boolean;
}) {
  const t = useTranslate();
  return (
    <Field
      label={label ?? t("models.form.apiKey")}
      description={
        description ??
        t(
          hint
            ? "models.form.apiKeyStored"
            : isOptional
              ? "models.form.apiKeyOptional"
              : "models.form.apiKeyHint",
        )
      }
      error={error}
    >
      <PasswordInput
        autoComplete="new-password"
        revealLabel={t("models.form.revealKey")}
        maxLength={4096}
        placeholder={hint}
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
      />
    </Field>
  );
}

export function BaseUrlField({
  description,
  value,
  error,
  onChange,
}: TextFieldProps & { readonly description: string }) {
  const t = useTranslate();
  return (
    <Field label={t("models.form.baseUrl")} description={description} error={error}>
      <Input spellCheck={false} value={value} onValueChange={onChange} />
    </Field>
  );
}

/**
 * The logo is changed right beside the name and has its own callback; the error shown here is that
 * of the name.
 */
export function ConnectionNameField({
  logo,
  onLogoChange,
  value,
  error,
  onChange,
}: TextFieldProps & { readonly logo: string; readonly onLogoChange: (logo: string) => void }) {
  const t = useTranslate();
  return (
    <Field label={t("common.name")} error={error}>
      <div className="flex gap-3">
        <Input maxLength={80} value={value} onValueChange={onChange} />
        <ConnectionLogoPicker logo={logo} onChange={onLogoChange} />
      </div>
    </Field>
  );
}

/** A connection test and its last result. `clear` also drops the result of a test that is still running. */
export function useConnectionTest(provider: string) {
  const t = useTranslate();
  // Counts the calls of clear. It is a ref because a running test must read the current number,
  // not the one from the render it was started in.
  const generation = useRef(0);
  const [busy, setBusy] = useState(false);
  const [result, setResult] = useWorded<ModelProviderActionResult>();
  async function run(test: () => Promise<ModelProviderActionResult>): Promise<void> {
    // Remembered before waiting: if a test starts at 0 and clear makes it 1, the outcome no longer
    // matches and is dropped.
    const started = generation.current;
    setBusy(true);
    // A rejected test becomes an ordinary error result, so the steps below run for it too and the
    // button doesn't stay busy.
    const outcome = await test().catch((): ModelProviderActionResult => ({
      kind: "error",
      message: t("models.toast.testUnavailable"),
      available: false,
      testedAt: new Date().toISOString(),
    }));
    // Comes before the check on purpose: a dropped test has ended as well and must free the
    // button.
    setBusy(false);
    // Skips the toast along with the result, since both would speak of values that have been
    // cleared.
    if (generation.current !== started) return;
    setResult(outcome);
    // A form shows at the field what is wrong with it.
    if (!outcome.field)
      productToast[outcome.kind](outcome.message, { id: `model-provider-test:${provider}` });
  }
  return {
    busy,
    result,
    // Ignored while a test is running, even if clear was called in the meantime; the next test can
    // start once the old one has settled.
    run: (test: () => Promise<ModelProviderActionResult>) => void (busy || run(test)),
    // Doesn't stop the request or touch busy; it only makes the outcome count as outdated.
    clear() {
      generation.current += 1;
      setResult();
    },
  };
}

/** It stands below the fields, out of sight in a low window. */
const reveal = (element: HTMLElement | null) => element?.scrollIntoView?.({ block: "nearest" });

/**
 * The ref function is defined outside the component and so stays the same between renders. React
 * therefore calls it when the result appears and not on each update, which would keep pulling the
 * view back.
 */
export function TestResult({ result }: { readonly result: ModelProviderActionResult | undefined }) {
  const t = useTranslate();
  const locale = useLocale();
  const format = useFormat();
  if (!result) return undefined;
  const { kind, message, detail, testedAt, latencyMs } = result;
  // A missing time or duration is filtered out, so the separator appears only between two facts. A
  // latency of 0 is left out as well.
  const facts = [
    testedAt && formatModelTestTime(testedAt, locale, t),
    latencyMs && format.duration(latencyMs),
  ].filter(Boolean);
  return (
    <div ref={reveal}>
      <Alert tone={kind === "error" ? "danger" : kind} title={message}>
        {detail && <p>{detail}</p>}
        <p className="text-sm text-muted">{facts.join(" · ")}</p>
      </Alert>
    </div>
  );
}

interface ConnectionFooterProps {
  /**
   * Must equal the id given to ConnectionForm, because the save button stands outside the form
   * element and submits it by that id.
   */
  readonly formId: string;
  readonly saving: boolean;
  readonly testing: boolean;
  readonly testDisabled?: boolean;
  readonly onTest: () => void;
  readonly onClose: () => void;
}

export function ConnectionFooter({
  formId,
  saving,
  testing,
  testDisabled,
  onTest,
  onClose,
}: ConnectionFooterProps): ReactNode {
  const t = useTranslate();
  return (
    <>
      <Button className="mr-auto" busy={testing} disabled={testDisabled} onClick={onTest}>
        {t("models.action.test")}
      </Button>
      <Button onClick={onClose}>{t("common.close")}</Button>
      <Button type="submit" form={formId} tone="primary" busy={saving}>
        {t("common.save")}
      </Button>
    </>
  );
}

/**
 * The browser's own validation is off, so onSubmit is called even with invalid fields and the
 * caller has to check them.
 */
export const ConnectionForm = ({
  id,
  onSubmit,
  children,
}: {
  readonly id: string;
  readonly onSubmit: () => void;
  readonly children: ReactNode;
}) => (
  <form
    id={id}
    noValidate
    onSubmit={(event) => {
      // Without this the browser would submit the form itself and load a new page.
      event.preventDefault();
      onSubmit();
    }}
  >
    {children}
  </form>
);
