/*
 * Renders the settings page for updates from a model that the caller owns. The page keeps no
 * state: buttons and switches only call back, and what shows next comes with the next model.
 * `nextUpdateAction` steers most of it, as its result picks the buttons and also decides whether
 * the switches can be used. While a step runs it gives nothing, so the buttons go, the switches
 * lock and `UpdateProgress` takes their place.
 */
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import Download from "lucide-react/icons/download";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { Switch } from "../components/forms/Switch.tsx";
import { decorativeIcon } from "../components/icon.tsx";
import { Section } from "../components/layout/Section.tsx";
import { SettingsRow, SettingsSection } from "../components/layout/Settings.tsx";
import { Markdown } from "../components/text/Markdown.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { KnownAddressContext } from "../components/text/WebLink.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { AboutSection } from "./AboutSection.tsx";
import {
  nextUpdateAction,
  type ProductReleaseNotes,
  type ProductUpdateModel,
  type UpdateAction,
} from "./model.ts";
import { UpdateProgress } from "./UpdateProgress.tsx";

/**
 * Each entry holds the name of a flag in the model, the key of its label and the key of its hint.
 * `as const` keeps the names literal, so that `model[name]` is known to be a boolean and `[name]`
 * can be sent back as a flag.
 */
const SWITCHES = [
  ["automaticChecks", "desktop.settings.updateAutomaticChecks", "desktop.settings.updateAutomaticChecksHint"],
  [
    "automaticDownloads",
    "desktop.settings.updateAutomaticDownloads",
    "desktop.settings.updateAutomaticDownloadsHint",
  ],
] as const;

/**
 * The two flags are handed over as a pair, so a receiver gets the whole setting and not just the
 * switch that moved.
 */
export type AutomaticUpdateFlags = Pick<ProductUpdateModel, "automaticChecks" | "automaticDownloads">;

interface ProductDesktopUpdatePageProps {
  /**
   * Comes on top of the model's stage: it marks the action buttons as busy and locks the switches
   * even when the stage would allow a next step.
   */
  readonly busy: boolean;
  readonly model: ProductUpdateModel;
  readonly onAction: (action: UpdateAction) => void;
  readonly onConfigure: (flags: AutomaticUpdateFlags) => void;
  readonly loadNotices: () => Promise<string>;
}

/**
 * Only a failure and being up to date have icons of their own. The other stages, whether an update
 * waits or a step is running, share the download icon.
 */
function stageIcon(stage: ProductUpdateModel["stage"]) {
  if (stage === "failed") return decorativeIcon(CircleAlert, "size-5 text-danger-ink");
  if (stage === "up-to-date") return decorativeIcon(CircleCheck, "size-5 text-success-ink");
  return decorativeIcon(Download, "size-5 text-accent-ink");
}

/** These are the product's own words. */
const isOwn = () => true;

/**
 * Leaves the summary out when it equals the details, which would otherwise print the same text
 * twice. The comparison is exact, so a difference in white space alone is enough to show both.
 * Without a publishing date the section has no description.
 */
function ReleaseNotes({ notes, title }: { readonly notes: ProductReleaseNotes; readonly title: string }) {
  const format = useFormat();
  return (
    <Section title={title} description={notes.publishedAt && format.date(notes.publishedAt)}>
      <div className="rounded-lg border border-line bg-surface px-4 py-3.5">
        <p className="font-medium">{notes.title}</p>
        {notes.summary !== notes.details && (
          <p className="mt-1 whitespace-pre-wrap text-muted">{notes.summary}</p>
        )}
        <KnownAddressContext value={isOwn}>
          <Markdown kind="file" text={notes.details} className="mt-2" />
        </KnownAddressContext>
      </div>
    </Section>
  );
}

/** The application's own version: what is offered, what happens to it, and what happens by itself. */
export function ProductDesktopUpdatePage({
  busy,
  model,
  onAction,
  onConfigure,
  loadNotices,
}: ProductDesktopUpdatePageProps) {
  const t = useTranslate();
  // The flags are taken out of the model so that a switch can send both. The changed one is
  // written last and wins: with checks on and downloads off, turning downloads on sends true for
  // both.
  const { automaticChecks, automaticDownloads, currentReleaseNotes, latestReleaseNotes } = model;
  // Undefined while a step runs, which hides the buttons and locks the switches below.
  const next = nextUpdateAction(model);
  // Builds the button for one action, whose text is found by the action's name, so a new
  // `UpdateAction` needs a text of its own. The next step is primary unless it is a mere check.
  // "available" gives a primary "download" with a secondary "check" beside it, "ready" gives
  // "install" alone, and "up-to-date" with neither retry nor rollback gives one secondary "check".
  const action = (each: UpdateAction, isPrimary: boolean) => (
    <Button tone={isPrimary ? "primary" : "secondary"} busy={busy} onClick={() => onAction(each)}>
      {t(`desktop.settings.updateAction.${each}`)}
    </Button>
  );
  return (
    <div className="flex flex-col gap-7">
      <div className="rounded-lg border border-line bg-surface p-4">
        {/* All at the left, clear of the toasts that follow the update. */}
        <div className="flex gap-4">
          <span className="mt-0.5">{stageIcon(model.stage)}</span>
          <div className="min-w-0 grow">
            <div role="status">
              <p className="font-semibold">{model.title}</p>
              <p className={cn(model.stage === "failed" ? "text-danger-ink" : "text-muted")}>
                {model.description}
              </p>
            </div>
            <UpdateProgress model={model} />
            {next && (
              <div className="mt-3 flex gap-2">
                {action(next, next !== "check")}
                {["download", "retry", "rollback"].includes(next) && action("check", false)}
              </div>
            )}
          </div>
        </div>
        <p className="mt-3.5 flex flex-wrap gap-x-4 border-t border-line pt-3 text-sm text-muted">
          <span>{t("desktop.settings.updateCurrentVersion", { version: model.currentVersion })}</span>
          {model.lastCheckedAt && (
            <span>
              {t("desktop.settings.updateLastChecked")} <RelativeTime value={model.lastCheckedAt} />
            </span>
          )}
        </p>
      </div>
      {latestReleaseNotes && (
        <ReleaseNotes
          notes={latestReleaseNotes}
          title={t("desktop.settings.updateNotesNew", { version: latestReleaseNotes.version })}
        />
      )}
      <SettingsSection title={t("desktop.settings.updateAutomatic")}>
        {SWITCHES.map(([name, label, hint]) => (
          <SettingsRow key={name} label={t(label)} description={t(hint)}>
            <Switch
              checked={model[name]}
              disabled={busy || !next}
              onCheckedChange={(on) => onConfigure({ automaticChecks, automaticDownloads, [name]: on })}
            />
          </SettingsRow>
        ))}
      </SettingsSection>
      {currentReleaseNotes && (
        <ReleaseNotes
          notes={currentReleaseNotes}
          title={t("desktop.settings.updateNotesCurrent", { version: currentReleaseNotes.version })}
        />
      )}
      <AboutSection loadNotices={loadNotices} />
    </div>
  );
}
