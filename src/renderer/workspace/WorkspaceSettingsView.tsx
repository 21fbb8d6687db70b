/*
 * Shows the current workspace's settings, with leaving and deleting below them. Saving and both
 * ways out run through the one mutation `change`, so they share the busy flag, the error and the
 * message line under the heading. The form's writes pass through `save`, and the danger zone's
 * confirmed action through `part`. New states go up through `onState`, and the view is then drawn
 * again from its `workspace` prop.
 */
import { workspaceLifecycleCapabilities } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { Translate } from "@corvane/localization";
import { DesktopBrandMark } from "@corvane/product-ui/brand/DesktopBrandMark.tsx";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { Card } from "@corvane/product-ui/components/layout/Card.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { DocumentTabContext } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { usePagePart } from "@corvane/product-ui/shell/tabs/usePagePart.ts";
import {
  WorkspaceDangerZone,
  type WorkspaceDanger,
} from "@corvane/product-ui/workspace/WorkspaceDangerZone.tsx";
import { WorkspaceSettings } from "@corvane/product-ui/workspace/WorkspaceSettings.tsx";
import { useEffect, useRef, useState } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DesktopAuthState, SignedInWorkspace } from "../../shared/identity/authState.ts";
import { loadWorkspace } from "./loadWorkspace.ts";
import { useOwnerCount } from "./useOwnerCount.ts";
import { workspaceErrors } from "./workspaceError.ts";

/**
 * `onBack` returns to the list and `onClose` leaves the overlay. The latter is undefined when
 * there is nothing to return to, and its button is then missing.
 */
interface WorkspaceSettingsViewProps {
  readonly controller: DesktopBridgeApi["identity"];
  readonly membershipController: DesktopBridgeApi["memberships"];
  readonly displayName: string;
  readonly workspace: SignedInWorkspace;
  readonly onState: (state: DesktopAuthState) => void;
  readonly onBack: () => void;
  readonly onClose: (() => void) | undefined;
  readonly loggingOut: boolean;
  readonly onLogout: () => void;
  readonly translate: Translate;
}

/** The current workspace's settings, and the ways out of it. */
export function WorkspaceSettingsView({
  controller,
  membershipController,
  displayName,
  workspace,
  onState,
  onBack,
  onClose,
  loggingOut,
  onLogout,
  translate: t,
}: WorkspaceSettingsViewProps) {
  // The role is compared without regard to case. For anyone but an owner the form can't be edited.
  const isOwner = workspace.role.toUpperCase() === "OWNER";
  // Undefined until the count is loaded, and for everyone who isn't an owner.
  // `workspaceLifecycleCapabilities` gets it as it is.
  const ownerCount = useOwnerCount(membershipController, workspace);
  const [saved, setSaved] = useState(false);
  const heading = useRef<HTMLHeadingElement>(null);
  const message = useRef<HTMLParagraphElement>(null);
  // The mutation's argument is the work itself, which is how different requests can share one
  // status.
  const change = useMutation(
    (perform: () => Promise<void>) => {
      // The earlier "saved" goes away first, so it can't stand there while the next request runs
      // or after it fails.
      setSaved(false);
      return perform();
    },
    {
      errors: workspaceErrors,
      inlineError: true,
      // The button may be far below.
      onError: () => message.current?.scrollIntoView({ block: "center" }),
    },
  );
  // A logout started from here runs in the overlay, so its progress has to come in as a prop.
  const busy = change.isPending || loggingOut;
  // `form` is handed to the settings through the context, and `leave` belongs to the same page
  // part. Going back and closing both pass through `leave`, so the form's part is involved before
  // the screen goes.
  const { part: form, leave } = usePagePart();
  const goBack = () => void leave(onBack);

  // The keyboard and screen readers come along to the new screen.
  useEffect(() => heading.current?.focus(), []);

  // The message appears after the write has resolved. If it rejects, `setSaved` is skipped and the
  // mutation shows the error.
  const save = (write: () => Promise<unknown>) =>
    change.run(async () => {
      await write();
      setSaved(true);
    });
  // Runs after the danger zone's confirmation. If the request fails, nothing below it happens: the
  // settings stay open and show the error.
  const part = (danger: WorkspaceDanger) =>
    change.mutate(async () => {
      // The method is taken off the controller and called without it, so neither of the two may
      // depend on `this`.
      const end = danger === "leave" ? controller.leaveWorkspace : controller.deleteWorkspace;
      const next = await end(workspace.id);
      // The state goes up first, so the list that `onBack` opens no longer rests on the workspace
      // as it was.
      onState(next);
      onBack();
      // Closing needs a workspace to return to. After deleting "design" with "sales" as the new
      // current one the overlay closes; with none left it stays and shows what fits the new state.
      if (next.authenticated && next.currentWorkspaceId !== undefined) onClose?.();
    });

  // The line under the heading falls back to this hint when there is neither an error nor a fresh
  // save.
  const hint = isOwner ? "desktop.workspace.settingsHint" : "desktop.workspace.ownerOnly";
  return (
    <main className="h-full overflow-y-auto px-8">
      <div className="mx-auto max-w-160 pb-12">
        <header className="flex items-center gap-3 pt-10 pb-6">
          <DesktopBrandMark className="block size-8 shrink-0" />
          <div className="min-w-0 grow">
            <p className="font-semibold">Corvane</p>
            <p className="truncate text-sm text-muted">{displayName}</p>
          </div>
          {onClose && (
            <Button tone="ghost" disabled={busy} onClick={() => void leave(onClose)}>
              {t("desktop.invitation.backWorkbench")}
            </Button>
          )}
          <Button tone="ghost" disabled={busy} onClick={onLogout}>
            {t("onboarding.logout")}
          </Button>
        </header>
        <Card density="none" className="block p-7">
          <h2 ref={heading} tabIndex={-1} className="text-xl font-semibold outline-none">
            {t("desktop.workspace.settings")}
          </h2>
          <p
            ref={message}
            role="status"
            className={`mt-1 mb-6 max-h-48 overflow-y-auto whitespace-pre-wrap ${messageTone(change.failure, saved)}`}
          >
            {change.errorText ?? t(saved ? "desktop.workspace.saved" : hint)}
          </p>
          <DocumentTabContext value={form}>
            <WorkspaceSettings
              key={workspace.id}
              workspace={workspace}
              editable={isOwner}
              busy={busy}
              onSave={save}
              onUpdate={async (texts, seen) =>
                onState(await controller.updateWorkspace(workspace.id, texts, seen))
              }
              onLoad={() => loadWorkspace(controller, workspace.id, onState)}
              onBack={goBack}
              translate={t}
            />
          </DocumentTabContext>
          <WorkspaceDangerZone
            workspaceName={workspace.name}
            isOwner={isOwner}
            capabilities={workspaceLifecycleCapabilities(workspace.role, ownerCount)}
            busy={busy}
            onConfirm={part}
            translate={t}
          />
        </Card>
      </div>
    </main>
  );
}

/**
 * An error outranks a save, in the same order as the text beside it.
 */
function messageTone(failure: unknown, saved: boolean): string {
  if (failure !== undefined) return "text-danger-ink";
  return saved ? "text-success-ink" : "text-muted";
}
