/*
 * Lists personal tokens and lets the user create, renew and revoke them. The exported panel holds
 * two pieces of state: whether the create dialog is open, and the secret issued last. Creating and
 * renewing both end in that one secret state, which puts the box with the copyable text above the
 * list, and both then refetch the tokens. Revoking and renewing first pass through a confirmation,
 * and their pending ids mark the matching row as busy.
 */
import type { PersonalTokenScope } from "@corvane/client-sdk/identity/personalTokens.ts";
import KeyRound from "lucide-react/icons/key-round";
import Plus from "lucide-react/icons/plus";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { CopyButton } from "../../components/buttons/CopyButton.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useShownOnce } from "../../shell/tabs/useShownOnce.ts";
import { settingsErrors } from "../errors.ts";
import { ProductSettingsPanel, SettingsList, SettingsLoadState } from "../ProductSettingsPanel.tsx";
import { CreateTokenDialog, SCOPE_LABELS, type TokenInput } from "./CreateTokenDialog.tsx";

export interface TokenSummary {
  readonly id: string;
  readonly name: string;
  readonly scopes: readonly PersonalTokenScope[];
  readonly createdAt: string;
  /**
   * Must be a string that `Date.parse` understands, since the row compares the parsed value with
   * the clock to decide on the expired badge.
   */
  readonly expiresAt: string;
  /**
   * Absent until the token has been used; the row then prints the "never" text in place of a date.
   */
  readonly lastUsedAt?: string;
  /** Whom it acts as, where that may be somebody else. */
  readonly actorName?: string;
}

/**
 * Ids of up to 16 characters stay whole. A longer one keeps its first 12 plus three dots, so 17
 * characters become 15 and the result is never longer than the id.
 */
const shortToken = (id: string) => (id.length > 16 ? `${id.slice(0, 12)}...` : id);

function TokenRow({
  token,
  busy,
  onRenew,
  onRevoke,
}: {
  readonly token: TokenSummary;
  readonly busy: boolean;
  /**
   * Undefined leaves the renew button out of the row altogether, rather than disabling it.
   */
  readonly onRenew: (() => void) | undefined;
  readonly onRevoke: () => void;
}) {
  const t = useTranslate();
  const format = useFormat();
  // `Date.now` is handed over uncalled, so React runs it once when the row mounts and later
  // renders compare with the same moment. Rows are keyed by token id, so a renewed token keeps its
  // row, and its badge goes away because `expiresAt` moves past `now`.
  const [now] = useState(Date.now);
  const date = (time: string) => format.date(time, { year: "numeric", month: "2-digit", day: "2-digit" });
  const summary = t("settings.token.summary", {
    id: shortToken(token.id),
    created: date(token.createdAt),
    expires: date(token.expiresAt),
    lastUsed: token.lastUsedAt ? date(token.lastUsedAt) : t("settings.token.never"),
  });
  return (
    <li className="flex items-center gap-4 px-4 py-3">
      <div className="min-w-0 grow">
        <p className="flex items-center gap-2">
          <span className="truncate font-medium">{token.name}</span>
          {token.actorName && (
            <span className="truncate text-sm text-muted">
              {t("settings.token.actsAs", { name: token.actorName })}
            </span>
          )}
          {Date.parse(token.expiresAt) <= now && <Badge tone="warning">{t("settings.token.expired")}</Badge>}
        </p>
        <p className="text-sm text-muted">{summary}</p>
        <p className="mt-1.5 flex flex-wrap gap-1">
          {token.scopes.map((scope) => (
            <Badge key={scope}>{t(SCOPE_LABELS[scope])}</Badge>
          ))}
        </p>
      </div>
      {onRenew && (
        <Button size="compact" disabled={busy} onClick={onRenew}>
          {t("settings.token.renew")}
        </Button>
      )}
      <Button tone="danger" size="compact" busy={busy} onClick={onRevoke}>
        {t("members.revoke")}
      </Button>
    </li>
  );
}

/** A token may be renewed far down in the list. */
const showOnce = (box: HTMLElement | null) => box?.scrollIntoView({ block: "nearest" });

function IssuedToken({ secret, onDismiss }: { readonly secret: string; readonly onDismiss: () => void }) {
  const t = useTranslate();
  useShownOnce();
  // The ref callback is defined outside the component so that its identity stays the same. An
  // inline arrow would be called again on each render and scroll the list back to this box; this
  // one runs on mount, and with null on unmount, which the `?.` absorbs.
  return (
    <div
      ref={showOnce}
      role="dialog"
      aria-label={t("desktop.settings.newToken")}
      className="animate-appear rounded-lg bg-success-soft p-4"
    >
      <p className="font-semibold">{t("desktop.settings.saveToken")}</p>
      <p className="text-sm">{t("desktop.settings.saveTokenHint")}</p>
      <div className="mt-3 flex items-center gap-3">
        <div className="flex min-w-0 grow items-center gap-2 rounded-md border border-line bg-surface py-0.5 pr-0.5 pl-2.5">
          <code className="grow font-mono text-sm break-all select-all">{secret}</code>
          <CopyButton text={secret} label={t("settings.token.copy")} />
        </div>
        <Button onClick={onDismiss}>{t("settings.token.saved")}</Button>
      </div>
    </div>
  );
}

interface ProductSettingsTokensPanelProps {
  readonly title: string;
  readonly description: string;
  readonly createLabel: string;
  readonly emptyLabel: string;
  readonly tokens: AsyncState<readonly TokenSummary[]>;
  /**
   * Resolves to the secret itself, which the panel shows as it is.
   */
  readonly onCreate: (input: TokenInput) => Promise<{ readonly token: string }>;
  /** Gives the token a new secret and another 30 days. */
  readonly onRenew?: (id: string) => Promise<{ readonly token: string }>;
  readonly onRevoke: (id: string) => Promise<unknown>;
  /** Above the list. */
  readonly children?: ReactNode;
}

/** A new secret lives only in this component's state: it is gone once dismissed, or with the tab. */
export function ProductSettingsTokensPanel(props: ProductSettingsTokensPanelProps) {
  const { title, description, createLabel, emptyLabel, tokens, onCreate, onRenew, onRevoke, children } =
    props;
  const t = useTranslate();
  const confirm = useConfirm();
  const [creating, setCreating] = useState(false);
  const [secret, setSecret] = useState<string>();
  // The list is refetched after a failure too, because a revocation that fails may mean that the
  // rows on screen are out of date.
  const revoke = useMutation(onRevoke, {
    errors: settingsErrors,
    concurrent: true,
    successMessage: t("desktop.settings.tokenRevoked"),
    onSuccess: tokens.refetch,
    onError: tokens.refetch,
  });
  // Hooks have to run on every render, so the mutation exists even when `onRenew` is absent. The
  // wrapper then resolves to undefined, but no row offers the button that would start it.
  const renew = useMutation(async (id: string) => onRenew?.(id), {
    errors: settingsErrors,
    onSuccess: (issued) => {
      // Takes the place of an earlier secret that is still on screen, as there is room for one
      // only.
      setSecret(issued?.token);
      tokens.refetch();
    },
    onError: tokens.refetch,
  });

  // Handed to the dialog as a plain promise, not a mutation. If `onCreate` rejects, the error
  // travels on to the dialog, no secret is set and the list isn't refetched.
  async function create(input: TokenInput) {
    setSecret((await onCreate(input)).token);
    tokens.refetch();
  }
  // Nothing is sent until the user agrees. The row calls this with `void`, since the outcome is
  // reported through the mutation and not through this promise.
  async function askToRevoke({ id, name }: TokenSummary) {
    const question = {
      title: t("desktop.settings.revokeTokenConfirm", { name }),
      description: t("settings.token.revokeHint"),
    };
    if (await confirm({ ...question, confirmLabel: t("members.revoke"), dangerous: true })) revoke.mutate(id);
  }
  async function askToRenew({ id, name }: TokenSummary) {
    const question = {
      title: t("settings.token.renewConfirm", { name }),
      description: t("settings.token.renewHint"),
    };
    if (await confirm({ ...question, confirmLabel: t("settings.token.renew") })) renew.mutate(id);
  }
  const actions = (
    <Button tone="primary" icon={Plus} onClick={() => setCreating(true)}>
      {createLabel}
    </Button>
  );
  // The box is tied to `secret` being defined, and dismissing sets it back to undefined. It stands
  // outside the load state, so a refetch of the list doesn't take the secret off the screen.
  return (
    <ProductSettingsPanel title={title} description={description} actions={actions}>
      {secret !== undefined && <IssuedToken secret={secret} onDismiss={() => setSecret(undefined)} />}
      {children}
      <SettingsLoadState
        query={tokens}
        empty={<EmptyState icon={KeyRound} title={emptyLabel} className="grow-0" />}
      >
        {(items) => (
          <SettingsList aria-label={title}>
            {items.map((token) => (
              <TokenRow
                key={token.id}
                token={token}
                busy={revoke.pendingInputs.includes(token.id) || renew.pendingInputs.includes(token.id)}
                onRenew={onRenew && (() => void askToRenew(token))}
                onRevoke={() => void askToRevoke(token)}
              />
            ))}
          </SettingsList>
        )}
      </SettingsLoadState>
      {creating && (
        <CreateTokenDialog title={createLabel} onCreate={create} onClose={() => setCreating(false)} />
      )}
    </ProductSettingsPanel>
  );
}
