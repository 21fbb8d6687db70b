/*
 * Draws the catalog card of one managed provider and drives its connection from start through
 * authorisation to disconnect. The card does not own the connection: each result goes through
 * apply to onChange, and the parent hands it back as a prop. While the state is under way, a timer
 * polls for progress. A request counter shared by send and poll decides which replies still count,
 * so a slow answer cannot overwrite the result of a newer click.
 */
import { isSafeMcpAuthorizationUrl } from "@corvane/client-sdk/connectors/authorizationUrls.ts";
import {
  isLocalMcpProvider,
  MCP_STATUS_UNAVAILABLE,
  type ManagedConnectionView,
  type ManagedMcpProviderId,
} from "@corvane/client-sdk/connectors/managed.ts";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { MessageKey, Translate } from "@corvane/localization/translator.ts";
import ExternalLink from "lucide-react/icons/external-link";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { CopyButton } from "../components/buttons/CopyButton.tsx";
import { Badge, type BadgeTone } from "../components/feedback/Badge.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { errorMessage } from "../data/errorMessage.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { authorizationToastId } from "./authorizationToast.ts";
import { CatalogCard } from "./CatalogCard.tsx";
import { connectorErrors } from "./errors.ts";
import type { ManagedConnectorActions } from "./types.ts";

const DEFAULT_POLL_MS = 2_000;
/**
 * Lower bound for the wait a connection asks for. A pollAfterMs of 100 waits 500 ms, 3000 waits
 * 3000 ms, and a missing one takes the default of 2000 ms.
 */
const MIN_POLL_MS = 500;

/**
 * Adds a state that exists only on the client: connect sets it when there are no managed actions
 * to call.
 */
export type ManagedCardState = Omit<ManagedConnectionView, "state"> & {
  readonly state: ManagedConnectionView["state"] | "host_required";
};

const TONES: Readonly<Record<ManagedCardState["state"], BadgeTone>> = {
  installing: "accent",
  verifying: "accent",
  awaiting_authorization: "warning",
  connected: "success",
  failed: "danger",
  reauthorization_required: "warning",
  not_connected: "neutral",
  host_required: "warning",
};

/**
 * Hints for particular error codes. They win over the general failure hint, and they apply in
 * other states than failed as well.
 */
const HINTS = new Map<string, MessageKey>([
  [MCP_STATUS_UNAVAILABLE, "connectors.managed.statusUnavailableHint"],
  ["RUDUZOROR_MCP_AUTHORIZATION_OPEN_FAILED", "connectors.managed.authorizationOpenFailedHint"],
  ["RUDUZOROR_MCP_HOST_REQUIRED", "connectors.error.hostRequired"],
]);

/**
 * Compares the old and new state so that success is announced on the change to connected, not
 * again on each later update that still says connected. The toast has no time limit, so it stays
 * until the user closes it or the connection is dropped.
 */
function announce(previous: ManagedCardState, next: ManagedCardState, t: Translate): void {
  if (next.providerId !== "wecom-mcp") return;
  if (next.state === "connected" && previous.state !== "connected") {
    productToast.success(t("connectors.managed.wecom-mcp.authorizationComplete"), {
      id: authorizationToastId(next.connectionId ?? next.providerId),
      description: t("connectors.managed.connectedHint"),
      duration: Infinity,
      closeButton: true,
    });
  } else if (next.state === "not_connected") {
    // Uses the previous state for the id, since the toast was raised for the connection that is
    // now gone and the next state need not carry its id.
    productToast.dismiss(authorizationToastId(previous.connectionId ?? previous.providerId));
  }
}

function hintOf({ state, errorCode = "" }: ManagedCardState): MessageKey | undefined {
  // A disconnect keeps the last failure's code.
  if (state === "not_connected") return undefined;
  // A failed connection with an unlisted code gets the general hint, while a connected one with
  // the same code gets none.
  return HINTS.get(errorCode) ?? (state === "failed" ? "connectors.managed.failureHint" : undefined);
}

interface ManagedConnectorCardProps {
  readonly providerId: ManagedMcpProviderId;
  readonly connection: ManagedCardState | undefined;
  readonly managed: ManagedConnectorActions | undefined;
  readonly disabled?: boolean;
  readonly onChange: (connection: ManagedCardState) => void;
  readonly onShowTools?: (() => void) | undefined;
  readonly onTry?: (() => void) | undefined;
}

export function ManagedConnectorCard(props: ManagedConnectorCardProps) {
  const { providerId, managed, disabled, onChange, onShowTools, onTry } = props;
  const t = useTranslate();
  const confirm = useConfirm();
  const [isBusy, setBusy] = useState(false);
  // Number of the newest request. It is a ref because replies must compare against the current
  // value, not the one captured when their request began, and because changing it needs no render.
  const latestRequest = useRef(0);
  // A provider that the parent has no entry for counts as not connected.
  const connection = props.connection ?? { providerId, state: "not_connected" };
  const { state, connectionId, authorizationUrl, userCode, pollAfterMs, isStandIn } = connection;
  const name = t(`connectors.managed.${providerId}.name`);
  // The states that lead on to another one without a further click on this card. They turn on
  // polling and make the button a cancel button.
  const isUnderWay = state === "installing" || state === "verifying" || state === "awaiting_authorization";

  // Announces before handing the state on, while the old connection is still at hand to compare
  // with. The isStandIn mark is carried over because replies may leave it out; as next is spread
  // last, a value it does bring wins.
  function apply(next: ManagedCardState) {
    announce(connection, next, t);
    onChange({ ...(isStandIn && { isStandIn }), ...next });
  }

  /** Only the latest request counts. */
  async function send(request: () => Promise<ManagedCardState>, onFailure: (failure: unknown) => void) {
    // Taking a new number makes every earlier request and poll stale at once.
    const number = (latestRequest.current += 1);
    setBusy(true);
    // allSettled turns a rejection into a value, so the one check for staleness below covers
    // success and failure alike.
    const [outcome] = await Promise.allSettled([request()]);
    // A stale reply also leaves the busy flag alone. If request 1 returns while request 2 is
    // running, clearing the flag here would enable the button too early; request 2 clears it.
    if (number !== latestRequest.current) return;
    if (outcome.status === "fulfilled") apply(outcome.value);
    else onFailure(outcome.reason);
    setBusy(false);
  }

  async function connect() {
    // Without managed actions there is nothing to send, so the card moves directly to the state
    // that asks for a host.
    if (!managed) return apply({ providerId, state: "host_required" });
    await send(
      () => managed.start(providerId),
      (failure) => {
        // Separates not reaching the service from a start that really failed. The first case
        // stores the unavailable code, which makes hintOf choose the same message as the toast.
        const isUnavailable =
          failureCode(failure) === MCP_STATUS_UNAVAILABLE || isNetworkConnectionFailure(failure);
        apply({ providerId, state: "failed", ...(isUnavailable && { errorCode: MCP_STATUS_UNAVAILABLE }) });
        productToast.error(
          t(`connectors.managed.${isUnavailable ? "statusUnavailableHint" : "failureHint"}`),
        );
      },
    );
  }

  async function disconnect() {
    if (!managed || connectionId === undefined) return;
    const question = {
      title: t("connectors.managed.disconnectTitle", { name }),
      description: t("connectors.managed.disconnectHint"),
      confirmLabel: t("connectors.managed.disconnect"),
      dangerous: true,
    };
    // Cancelling a connection that is still under way loses nothing established, so only the other
    // states ask for confirmation.
    if (!isUnderWay && !(await confirm(question))) return;
    // The reply of the disconnect call is dropped and the new state is built here. It keeps the
    // connection id, which also lets announce and later calls refer to the same connection.
    await send(
      () =>
        managed.disconnect(connectionId).then(() => ({ providerId, connectionId, state: "not_connected" })),
      (failure) => {
        productToast.error(errorMessage(failure, connectorErrors, t));
        // It may have been disconnected all the same.
        void poll();
      },
    );
  }

  // Reads the counter without raising it, so a poll never outdates a user's request, but a request
  // sent meanwhile outdates the poll. A failed poll becomes undefined and leaves the card as it
  // is; the next one tries again.
  async function poll() {
    const number = latestRequest.current;
    const next = connectionId && (await managed?.poll(connectionId).catch(() => undefined));
    if (next && number === latestRequest.current) apply(next);
  }

  // Lets the timer call the poll of the latest render, with its current connection id, without
  // making the effect restart on each change of the connection.
  const pollNow = useEffectEvent(poll);
  // Chains timeouts rather than using an interval: the next wait starts only once the poll has
  // finished, so slow polls do not pile up. Polling pauses while a request is busy and starts anew
  // afterwards.
  useEffect(() => {
    if (!isUnderWay || isBusy) return;
    let isStopped = false;
    const schedule = () =>
      setTimeout(
        () => void pollNow().then(() => isStopped || (timer = schedule())),
        Math.max(pollAfterMs ?? DEFAULT_POLL_MS, MIN_POLL_MS),
      );
    let timer = schedule();
    // Both steps are needed. clearTimeout stops a wait that has not ended, and isStopped keeps a
    // poll already on its way from scheduling another round after the effect is gone.
    return () => {
      isStopped = true;
      clearTimeout(timer);
    };
  }, [isUnderWay, isBusy, pollAfterMs]);

  const hint = hintOf(connection);
  // Decides between the button's two actions. Under way and connected lead to disconnect; failed,
  // host_required and reauthorization_required lead to connect again.
  const isActive = isUnderWay || state === "connected";
  return (
    <CatalogCard
      catalogId={providerId}
      name={name}
      description={t(`connectors.managed.${providerId}.description`)}
      badge={
        state !== "not_connected" && (
          <Badge dot tone={TONES[state]}>
            {t(`connectors.managed.state.${state}`)}
          </Badge>
        )
      }
      action={
        <Button
          size="compact"
          tone={isActive ? "ghost" : "secondary"}
          busy={isBusy}
          disabled={disabled}
          onClick={() => void (isActive ? disconnect() : connect())}
        >
          {t(
            isUnderWay
              ? "common.cancel"
              : isActive
                ? "connectors.managed.disconnect"
                : "connectors.managed.connect",
          )}
        </Button>
      }
    >
      {(isStandIn || isLocalMcpProvider(providerId)) && (
        <p className="mt-1 text-xs text-muted">{t("connectors.managed.standInHint")}</p>
      )}
      {state === "connected" && (onShowTools || onTry) && (
        <div className="mt-2 flex flex-wrap gap-2">
          {onTry && (
            <Button size="compact" onClick={onTry}>
              {t("connectors.try")}
            </Button>
          )}
          {onShowTools && (
            <Button size="compact" onClick={onShowTools}>
              {t("connectors.managed.showTools")}
            </Button>
          )}
        </div>
      )}
      {hint && <p className="mt-1 text-sm text-muted">{t(hint)}</p>}
      {state === "awaiting_authorization" && (
        <div className="mt-2 flex flex-wrap items-center gap-2">
          {authorizationUrl && isSafeMcpAuthorizationUrl(authorizationUrl) && (
            <Button asChild size="compact">
              <a href={authorizationUrl} target="_blank" rel="noreferrer">
                <ExternalLink aria-hidden="true" className="size-3.5" />
                {t("connectors.managed.openAuthorization")}
              </a>
            </Button>
          )}
          {userCode && (
            <span className="flex flex-wrap items-center gap-x-1 text-sm">
              {t("connectors.managed.userCode")} <code className="font-mono font-semibold">{userCode}</code>
              <CopyButton text={userCode} />
            </span>
          )}
        </div>
      )}
    </CatalogCard>
  );
}
