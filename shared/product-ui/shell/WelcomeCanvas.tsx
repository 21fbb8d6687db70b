/*
 * Greets the user by the time of day, introduces the partner once it is known, and offers two
 * cards that lead on to the workspaces and to personalizing. The component loads nothing itself:
 * partner, failure and actions come in as props. Its only state is the greeting, which is chosen
 * at mount.
 */
import type { MessageKey, Translate } from "@corvane/localization";
import Layers from "lucide-react/icons/layers";
import Smile from "lucide-react/icons/smile";
import { useState, type ReactNode } from "react";
import { TextButton } from "../components/buttons/TextButton.tsx";

interface WelcomeCanvasProps {
  readonly name: string;
  readonly workspaceName: string;
  /** Undefined until it is known; its name may be empty. */
  readonly partner: { readonly name: string; readonly picture: string } | undefined;
  /** Why the partner isn't there, and how to ask again. */
  readonly failure?: { readonly text: string; readonly onRetry: () => void } | undefined;
  /**
   * Called by the first card, as `onPersonalize` is by the second.
   */
  readonly onWorkspaces: () => void;
  readonly onPersonalize: () => void;
  readonly translate: Translate;
}

function greetingAt(
  hour: number,
): "desktop.welcome.morning" | "desktop.welcome.afternoon" | "desktop.welcome.evening" {
  // Each range includes its first hour and excludes its last: 11 is morning, 12 and 17 are
  // afternoon, 18 is evening. The hours from 0 to 4 match neither range and therefore count as
  // evening.
  if (hour >= 5 && hour < 12) return "desktop.welcome.morning";
  return hour >= 12 && hour < 18 ? "desktop.welcome.afternoon" : "desktop.welcome.evening";
}

/** The first page of a workspace: the user's digital partner says hello, and what there is to do. */
export function WelcomeCanvas({
  name,
  workspaceName,
  partner,
  failure,
  onWorkspaces,
  onPersonalize,
  translate: t,
}: WelcomeCanvasProps) {
  // The initializer runs once, in the user's local time, so the greeting doesn't change under the
  // reader when a later render falls after noon.
  const [greeting] = useState(() => greetingAt(new Date().getHours()));
  // An undefined partner and an empty name both give the unnamed wording, but the text is rendered
  // only once `partner` is set. Until then the line stays blank instead of introducing someone not
  // yet known.
  const introduction = partner?.name
    ? t("desktop.welcome.partner", { partner: partner.name, workspace: workspaceName })
    : t("desktop.welcome.unnamedPartner", { workspace: workspaceName });
  // The paragraph's minimum height and the fixed picture box keep their space while the partner is
  // missing, so the cards below don't jump when it arrives. `role="status"` lets screen readers
  // announce the introduction or the failure when it appears later.
  return (
    <div className="relative isolate grid h-full grid-rows-[minmax(2rem,1fr)_auto_minmax(2rem,1.6fr)] overflow-y-auto px-8">
      <div
        aria-hidden="true"
        className="absolute inset-x-0 top-0 -z-10 h-1/2 bg-linear-to-b from-accent-soft to-transparent opacity-60"
      />
      <div className="row-start-2 mx-auto w-full max-w-180">
        <div className="flex items-center gap-6">
          <div className="min-w-0 grow">
            <h1 className="text-2xl font-semibold tracking-tight">{t(greeting, { name })}</h1>
            <p role="status" className="mt-2 min-h-13 max-w-104 text-lg text-pretty text-muted">
              {partner && introduction}
              {failure && (
                <>
                  {failure.text} <TextButton onClick={failure.onRetry}>{t("common.retry")}</TextButton>
                </>
              )}
            </p>
          </div>
          <div className="-mb-2.5 size-48 shrink-0">
            {partner && (
              <img src={partner.picture} alt="" draggable={false} className="size-full animate-appear" />
            )}
          </div>
        </div>
        <div className="grid gap-4 sm:grid-cols-2">
          <Entry
            icon={<Layers aria-hidden="true" className="size-5 shrink-0 text-accent-ink" />}
            title="desktop.welcome.workspace"
            hint="desktop.welcome.workspaceHint"
            onOpen={onWorkspaces}
            translate={t}
          />
          <Entry
            icon={<Smile aria-hidden="true" className="size-5 shrink-0 text-accent-ink" />}
            title="desktop.welcome.personalize"
            hint="desktop.welcome.personalizeHint"
            onOpen={onPersonalize}
            translate={t}
          />
        </div>
        <p className="mt-6 text-sm text-muted">{t("desktop.welcome.later")}</p>
      </div>
    </div>
  );
}

interface EntryProps {
  readonly icon: ReactNode;
  /**
   * Title and hint are message keys, which Entry translates itself, so finished text doesn't
   * belong here.
   */
  readonly title: MessageKey;
  readonly hint: MessageKey;
  readonly onOpen: () => void;
  readonly translate: Translate;
}

/**
 * The whole card is one button, so a click anywhere on it opens the entry. Its texts are
 * block-styled spans because HTML allows no paragraphs or divs inside a button.
 */
function Entry({ icon, title, hint, onOpen, translate: t }: EntryProps) {
  return (
    <button
      type="button"
      onClick={onOpen}
      className="flex gap-3.5 rounded-lg border border-line bg-surface p-4.5 text-left shadow-raised transition-colors hover:border-edge"
    >
      {icon}
      <span className="min-w-0">
        <span className="block font-medium">{t(title)}</span>
        <span className="mt-0.5 block text-muted">{t(hint)}</span>
      </span>
    </button>
  );
}
