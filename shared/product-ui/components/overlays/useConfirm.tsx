import { createContext, use, useCallback, useEffect, useRef, useState, type ReactNode } from "react";
import { useStableCallback } from "../../data/useStableCallback.ts";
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
export function useConfirmDeletion(): (title: string, whatElseGoes?: string) => Promise<boolean> {
  const [t, confirm] = [useTranslate(), useConfirm()];
  return (title, whatElseGoes) =>
    confirm({
      title,
      description: [whatElseGoes, t("common.irreversible")].filter(Boolean).join(" "),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
}

interface ConfirmProviderProps {
  /** Whether the tab that it belongs to is on screen. */
  readonly isOnScreen?: boolean;
  /** Puts the question beside the page, so that both are hidden, and shown again, as one. */
  readonly around?: (content: ReactNode) => ReactNode;
  readonly children: ReactNode;
}

/**
 * A question that is replaced by another, or outlives its provider, counts as declined. Each tab has a provider of its
 * own, inside the window's, which asks what tabs ask while they are hidden.
 */
export function ConfirmProvider({
  isOnScreen = true,
  around = (content) => content,
  children,
}: ConfirmProviderProps) {
  const ofWindow = use(ConfirmContext);
  const [texts, setTexts] = useState<ConfirmTexts>();
  const resolveOpen = useRef<(confirmed: boolean) => void>(undefined);
  const confirm = useStableCallback<Parameters<Confirm>, Promise<boolean>>((next) => {
    if (!isOnScreen && ofWindow) return ofWindow(next);
    resolveOpen.current?.(false);
    setTexts(next);
    return new Promise((resolve) => (resolveOpen.current = resolve));
  });
  const settle = useCallback((confirmed: boolean) => {
    resolveOpen.current?.(confirmed);
    setTexts(undefined);
  }, []);
  useEffect(() => () => settle(false), [settle]);

  return (
    <ConfirmContext value={confirm}>
      {around(
        <>
          {children}
          {texts && (
            <ConfirmDialog open {...texts} onConfirm={() => settle(true)} onCancel={() => settle(false)} />
          )}
        </>,
      )}
    </ConfirmContext>
  );
}
