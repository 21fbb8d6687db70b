/*
 * Renders one settings row whose button opens a dialog with the third-party notices. Whether the
 * dialog is open is state of the section, while the text belongs to a child in the dialog's body,
 * which gets it through the loader that the caller hands in. The text is printed as it is, with
 * its own line breaks, and can be selected.
 */
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { SettingsRow, SettingsSection } from "../components/layout/Settings.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogHeader,
  DialogTitle,
} from "../components/overlays/Dialog.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

type LoadNotices = () => Promise<string>;

function Notices({ load }: { readonly load: LoadNotices }) {
  // The key is constant and doesn't name the loader, so two different loaders would share it.
  const notices = useQuery({ key: ["third-party-notices"], load });
  return (
    <AsyncView query={notices}>
      {(text) => <pre className="text-xs whitespace-pre-wrap select-text">{text}</pre>}
    </AsyncView>
  );
}

/** Under which terms the application holds the work of others. */
export function AboutSection({ loadNotices }: { readonly loadNotices: LoadNotices }) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  // Names both the row and the dialog it opens, so the two can't differ.
  const title = t("desktop.settings.notices");
  return (
    <SettingsSection title={t("desktop.settings.about")}>
      <SettingsRow label={title} description={t("desktop.settings.noticesHint")}>
        <Button onClick={() => setOpen(true)}>{t("common.open")}</Button>
      </SettingsRow>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent size="large" aria-describedby={undefined}>
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
          </DialogHeader>
          <DialogBody tabIndex={0}>
            <Notices load={loadNotices} />
          </DialogBody>
        </DialogContent>
      </Dialog>
    </SettingsSection>
  );
}
