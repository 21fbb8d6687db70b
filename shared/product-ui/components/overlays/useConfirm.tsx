import { createContext, use, useCallback, useEffect, useRef, useState, type ReactNode } from "react";
import { ConfirmDialog, type ConfirmTexts } from "./ConfirmDialog.tsx";

type Confirm = (texts: ConfirmTexts) => Promise<boolean>;

const ConfirmContext = createContext<Confirm | undefined>(undefined);

/** `if (await confirm({ title, dangerous: true })) remove.mutate(id)`. */
export function useConfirm(): Confirm {
  const confirm = use(ConfirmContext);
  if (!confirm) throw new Error("CONFIRM_PROVIDER_MISSING");
  return confirm;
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
