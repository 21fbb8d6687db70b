/*
 * Shows a settings section whose button opens a dialog with a list of rules, each a term and its
 * explanation. One piece of local state holds whether the dialog is open, so the button and the
 * dialog's own open and close requests go through the same setter. All text comes from the
 * translations, and nothing is loaded or saved here.
 */
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Section } from "../../components/layout/Section.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/**
 * Each entry yields two translation keys: "where" reads knowledgeCenter.algorithm.where and
 * knowledgeCenter.algorithm.whereHint. A new entry needs both texts, and the order here is the
 * order in the dialog.
 */
const RULES = ["where", "words", "order", "agents"] as const;

/** Says how documents are found, for those who decide on what the libraries hold. */
export function SearchAlgorithm({ className }: { readonly className?: string }) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  return (
    <Section
      title={t("knowledgeCenter.algorithmTitle")}
      description={t("knowledgeCenter.algorithmHint")}
      className={className}
      actions={<Button onClick={() => setOpen(true)}>{t("knowledgeCenter.algorithmDetails")}</Button>}
    >
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>{t("knowledgeCenter.algorithmTitle")}</DialogTitle>
            <DialogDescription>{t("knowledgeCenter.algorithmHint")}</DialogDescription>
          </DialogHeader>
          <DialogBody>
            <dl className="grid gap-3">
              {RULES.map((rule) => (
                <div key={rule}>
                  <dt className="font-medium">{t(`knowledgeCenter.algorithm.${rule}`)}</dt>
                  <dd className="text-muted">{t(`knowledgeCenter.algorithm.${rule}Hint`)}</dd>
                </div>
              ))}
            </dl>
          </DialogBody>
        </DialogContent>
      </Dialog>
    </Section>
  );
}
