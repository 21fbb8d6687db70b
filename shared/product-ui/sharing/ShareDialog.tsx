/*
 * Loads a conversation's history, converts it to share messages, and uses that one array for both
 * the preview and the published snapshot. A second query lists the existing links with their URLs.
 * Creating or revoking a link invalidates that list, which is keyed by the session key, and a
 * newly created link is copied straight away. Changing an option only converts the loaded history
 * again, without another read.
 */
import { redactShareText } from "@corvane/client-sdk/sharing/redaction.ts";
import { toConversationShareMessages } from "@corvane/client-sdk/sharing/shareMessages.ts";
import {
  CONVERSATION_SHARE_MAX_FILES,
  LOCAL_SESSION_KEY_PREFIX,
  type ConversationShare,
  type ConversationSharing,
} from "@corvane/client-sdk/sharing/types.ts";
import Copy from "lucide-react/icons/copy";
import ExternalLink from "lucide-react/icons/external-link";
import Link from "lucide-react/icons/link";
import { useEffect, useId, useMemo, useRef, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../components/overlays/Dialog.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import type { ErrorTable } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import type { HistoryActions } from "../transcript/types.ts";
import { readShareHistory } from "./readShareHistory.ts";
import { SharePreview } from "./SharePreview.tsx";

/**
 * Counted in UTF-16 units, as `slice` does, so an emoji usually takes two.
 */
const MAX_TITLE_LENGTH = 200;

/**
 * Message keys for the error codes of `create`. The various file and directory failures share one
 * text.
 */
const errors: ErrorTable = {
  CONVERSATION_SHARE_TOO_MANY_FILES: "conversationShare.error.tooManyFiles",
  CONVERSATION_SHARE_TOO_LARGE: "conversationShare.error.tooLarge",
  CONVERSATION_SHARE_FILE_CHANGED: "conversationShare.error.file",
  CONVERSATION_SHARE_FILE_INVALID: "conversationShare.error.file",
  CONVERSATION_SHARE_FILE_UNAVAILABLE: "conversationShare.error.file",
  WORKBENCH_RESOURCE_UNAVAILABLE: "conversationShare.error.file",
  DIRECTORY_UNAVAILABLE: "conversationShare.error.file",
  GOVERNANCE_ACTION_DENIED: "automation.failure.GOVERNANCE_ACTION_DENIED",
};

/**
 * The list query and both mutations must build their key here; with differing keys, the list would
 * not reload after a link is created or revoked.
 */
const linksKey = (sessionKey: string) => ["conversationShares", sessionKey] as const;

interface ShareLinkProps {
  /**
   * The list query adds `url`, which it requests for each share separately.
   */
  readonly share: ConversationShare & { readonly url: string };
  readonly sharing: ConversationSharing;
  readonly sessionKey: string;
}

function ShareLink({ share: { id, url, createdAt, messageCount }, sharing, sessionKey }: ShareLinkProps) {
  const [t, format, confirm] = [useTranslate(), useFormat(), useConfirm()];
  const copy = useMutation(() => sharing.copy(url), { successMessage: t("conversationShare.copied") });
  const open = useMutation(() => sharing.open(url));
  // Takes the share's id, whereas copying and opening take its URL.
  const revoke = useMutation(() => sharing.revoke(id), {
    invalidates: [linksKey(sessionKey)],
    successMessage: t("conversationShare.revoked"),
  });
  const askToRevoke = async () => {
    const texts = {
      title: t("conversationShare.revokeTitle"),
      description: t("conversationShare.revokeDescription"),
      confirmLabel: t("conversationShare.revoke"),
    };
    // Nothing is revoked unless the user confirms.
    if (await confirm({ ...texts, dangerous: true })) revoke.mutate();
  };
  return (
    <li className="flex items-center gap-1 py-1.5 pr-1.5 pl-3">
      <div className="mr-2 grid min-w-0 grow">
        <span className="truncate text-sm select-all">{url}</span>
        <span className="text-xs text-muted">
          {format.dateTime(createdAt)} · {t("conversationShare.messageCount", { count: messageCount })}
        </span>
      </div>
      <IconButton
        size="compact"
        icon={Copy}
        label={t("conversationShare.copy")}
        onClick={() => copy.mutate()}
      />
      <IconButton
        size="compact"
        icon={ExternalLink}
        label={t("desktop.workbench.preview.openInBrowser")}
        onClick={() => open.mutate()}
      />
      <Button
        tone="ghost"
        size="compact"
        className="text-danger-ink"
        busy={revoke.isPending}
        onClick={() => void askToRevoke()}
      >
        {t("conversationShare.revoke")}
      </Button>
    </li>
  );
}

interface ShareDialogProps {
  readonly sharing: ConversationSharing;
  readonly actions: HistoryActions;
  /** `remote` marks a conversation that only the cloud holds. */
  readonly session: {
    readonly id: string;
    readonly title: string;
    readonly remote?: boolean | undefined;
    readonly isActive: boolean;
  };
  readonly onClose: () => void;
}

/** Publishes a snapshot of a conversation and manages its links. Mount it to open it. */
export function ShareDialog({ sharing, actions, session, onClose }: ShareDialogProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  // Local and remote conversations are told apart by the prefix. Listing and creating must use the
  // same key, or a new link would not appear among this conversation's links.
  const sessionKey = session.remote ? session.id : LOCAL_SESSION_KEY_PREFIX + session.id;
  // A running history load reads the id from this ref, because a value captured at render would
  // never show that the session has changed.
  const selectedId = useRef(session.id);
  // Once this has stored a new id, a load begun for the old session throws at its next check.
  // `void` discards the assigned string, as an effect may return only a cleanup function or
  // undefined.
  useEffect(() => void (selectedId.current = session.id), [session.id]);
  // Files are published as they are, without redaction, so the user has to ask for that.
  const [options, setOptions] = useState({ process: false, files: false });

  // Part of the history key as well as of the conversion, so the end of a run both triggers a new
  // read and changes how the messages are built.
  const { isActive } = session;
  // Once the agent has finished, the whole answer is read.
  const history = useQuery({
    key: ["conversationShareHistory", session.id, useId(), isActive],
    // Passes a getter rather than the id, since readShareHistory compares the selection again
    // after each page.
    load: () => readShareHistory(actions, () => selectedId.current),
  });
  // The URLs are requested in parallel once the list is there. If one of them fails, `Promise.all`
  // rejects and the whole list counts as failed.
  const links = useQuery({
    key: linksKey(sessionKey),
    load: async () =>
      Promise.all(
        (await sharing.list(sessionKey)).map(async (share) => ({
          ...share,
          url: await sharing.url(share.id),
        })),
      ),
  });
  // Empty until the history has loaded, which also keeps the create button disabled. The preview
  // and `create` must go on sharing this array, otherwise the user would approve something other
  // than what is published.
  const messages = useMemo(
    () => toConversationShareMessages(history.data ?? [], t, { ...options, isActive }),
    [history.data, t, options, isActive],
  );
  // Looks at the raw history, not at `messages`, so the checkbox doesn't depend on whether files
  // are currently included.
  const hasFiles = history.data?.some((entry) => "attachments" in entry && entry.attachments?.length);
  // Asks for the URL by id, so a new link can be copied without waiting for the list to reload.
  const copy = useMutation(async (id: string) => sharing.copy(await sharing.url(id)), {
    successMessage: t("conversationShare.copied"),
  });
  // The title is redacted before it is cut, so that redaction sees all of it. The cut can split a
  // surrogate pair: with an emoji at indexes 199 and 200, only its first half stays, and
  // `toWellFormed` replaces that with U+FFFD. The title still has at most 200 units.
  const create = useMutation(
    () =>
      sharing.create(sessionKey, {
        title: redactShareText(session.title).slice(0, MAX_TITLE_LENGTH).toWellFormed(),
        locale,
        messages,
      }),
    {
      invalidates: [linksKey(sessionKey)],
      errors,
      inlineError: true,
      // Copying is a mutation of its own, so if it fails, the link has still been created.
      onSuccess: ({ id }) => copy.mutate(id),
    },
  );

  // `open` is fixed, so the dialog closes only when the parent reacts to `onClose` by no longer
  // rendering it. The create button also waits for `isFetching`, so that an outdated history can't
  // be published during a reload.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="large">
        <DialogHeader>
          <DialogTitle>{t("conversationShare.title")}</DialogTitle>
          <DialogDescription>{t("conversationShare.description")}</DialogDescription>
        </DialogHeader>
        <DialogBody className="flex flex-col gap-3 *:shrink-0">
          <div
            role="region"
            tabIndex={0}
            aria-label={t("desktop.workbench.preview.title")}
            className="h-64 overflow-y-auto rounded-lg border border-line bg-surface p-4"
          >
            <AsyncView query={history}>{() => <SharePreview messages={messages} />}</AsyncView>
          </div>
          <Checkbox
            checked={options.process}
            onCheckedChange={(process) => setOptions({ ...options, process })}
          >
            {t("conversationShare.includeProcess")}
          </Checkbox>
          {hasFiles && (
            <Checkbox
              checked={options.files}
              description={t("conversationShare.includeFilesHint", { count: CONVERSATION_SHARE_MAX_FILES })}
              onCheckedChange={(files) => setOptions({ ...options, files })}
            >
              {t("conversationShare.includeFiles")}
            </Checkbox>
          )}
          {create.errorText && <Alert>{create.errorText}</Alert>}
          {!links.isPending && (
            <AsyncView query={links} empty={null}>
              {(shares) => (
                <ul
                  aria-label={t("conversationShare.links")}
                  className="divide-y divide-line rounded-lg border border-line"
                >
                  {shares.map((share) => (
                    <ShareLink key={share.id} share={share} sharing={sharing} sessionKey={sessionKey} />
                  ))}
                </ul>
              )}
            </AsyncView>
          )}
        </DialogBody>
        <DialogFooter>
          <Button
            tone="primary"
            icon={Link}
            busy={create.isPending}
            disabled={messages.length === 0 || history.isFetching}
            onClick={() => create.mutate()}
          >
            {t("conversationShare.create")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
