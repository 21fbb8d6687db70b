import { createContext, use, useCallback, useEffect, useRef, useState, type ReactNode } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ConfirmDialog, type ConfirmTexts } from "./ConfirmDialog.tsx";

type Confirm = (texts: ConfirmTexts) => Promise<boolean>;

const ConfirmContext = createContext<Confirm | undefined>(undefined);

/** `if (await confirm({ title, dangerous: true })) remove.mutate(id)`. */
export function useConfirm(): Confirm {
  const confirm = use(ConfirmContext);
  if (!confirm) throw new Error("CONFIRM_PROVIDER_MISSING");
  return confirm;
}

/** Asks before a deletion that cannot be undone. */
export function useConfirmDeletion(): (title: string) => Promise<boolean> {
  const [t, confirm] = [useTranslate(), useConfirm()];
  return (title) =>
    confirm({
      title,
      description: t("common.irreversible"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
}

/** A question that is replaced by another, or outlives its provider, counts as declined. */
export function ConfirmProvider({ children }: { readonly children: ReactNode }) {
  const [texts, setTexts] = useState<ConfirmTexts>();
  const resolveOpen = useRef<(confirmed: boolean) => void>(undefined);
  const confirm = useCallback<Confirm>((next) => {
    resolveOpen.current?.(false);
    setTexts(next);
    return new Promise((resolve) => (resolveOpen.current = resolve));
  }, []);
  const settle = useCallback((confirmed: boolean) => {
    resolveOpen.current?.(confirmed);
    setTexts(undefined);
  }, []);
  useEffect(() => () => settle(false), [settle]);

  return (
    <ConfirmContext value={confirm}>
      {children}
      {texts && (
        <ConfirmDialog open {...texts} onConfirm={() => settle(true)} onCancel={() => settle(false)} />
      )}
    </ConfirmContext>
  );
}
