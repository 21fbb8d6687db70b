/*
 * Turns reads, user commands and changes of the signed-in user into calls on the local services
 * and the control plane. Steps for one provider are chained on its tail and don't overlap, while
 * different providers proceed side by side; only a scan for a new sign-in runs outside the chain.
 * A step compares the remote host with any pending hand-off, then stops or uses the local service.
 * Its result is recorded if the owner hasn't changed since it was queued, and listeners hear of it
 * when it differs from the last one.
 */
import type {
  AssistantChannelService,
  ChannelAuthState,
} from "@corvane/assistant-runtime/channels/contract.ts";
import { assistantChannelCredentialScope } from "@corvane/assistant-runtime/channels/owner.ts";
import type {
  AssistantChannelCommand,
  AssistantChannelProvider,
  AssistantChannelSnapshot,
  AssistantExecutionHost,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import { defaultLocale } from "@corvane/localization/locales.ts";
import { HANDOFF_MARGIN_MS, type DesktopAssistantChannelHandoff } from "./handoff.ts";
import type { DesktopAssistantChannelHostingClient } from "./hosting.ts";

export interface LocalConversation {
  readonly sessionId: string;
  readonly directory: { readonly path: string; readonly bookmark: string };
}

type Provider = AssistantChannelProvider;
type Snapshot = AssistantChannelSnapshot;

/** In the order in which their failures are reported. */
const PROVIDERS = ["FEISHU", "WECOM", "WEIXIN"] as const;
const DEFAULT_PROVIDER: Provider = "WECOM";

/** What the registry knows of one messaging service. */
interface Channel {
  readonly service: AssistantChannelService;
  /** The last queued step; it never rejects. */
  tail: Promise<unknown>;
  /**
   * The read under way, shared by callers that ask for the same workspace. A newly queued step
   * clears it, so a read after a command can't return what was true before it.
   */
  read?: { readonly workspaceId: string; readonly result: Promise<Snapshot> } | undefined;
  timer?: NodeJS.Timeout | undefined;
  /**
   * The last workspace and snapshot that listeners were told of, as JSON; undefined makes the next
   * result count as new.
   */
  remembered?: string | undefined;
  /**
   * Set by the last recorded result: hosted here and neither DISCONNECTED nor ERROR. A background
   * pass doesn't skip such a channel.
   */
  isActive: boolean;
  /** A new hand-off first clears what an earlier one has left on this desktop. */
  needsCleanup: boolean;
}

/**
 * Waits for all steps even when one fails, then rejects with the first failure in the order of the
 * array, not of time.
 */
async function settleAll(steps: readonly Promise<unknown>[]): Promise<void> {
  const failed = (await Promise.allSettled(steps)).find(({ status }) => status === "rejected");
  if (failed?.status === "rejected") throw failed.reason;
}

const currentWorkspaceId = (state: ChannelAuthState) =>
  state.authenticated ? state.currentWorkspaceId : undefined;

/**
 * Decides for each messaging service whether this desktop runs its bot. A channel runs here only while the
 * control plane says so, and stops when that can't be confirmed.
 */
export class DesktopAssistantChannelRegistry {
  readonly #channels: ReadonlyMap<Provider, Channel>;
  readonly #hosting: DesktopAssistantChannelHostingClient | undefined;
  readonly #handoff: DesktopAssistantChannelHandoff | undefined;
  readonly #resolveConversation: ((workspaceId: string) => Promise<LocalConversation>) | undefined;
  readonly #hasCredential:
    | ((workspaceId: string, provider: Provider, state: ChannelAuthState) => Promise<boolean>)
    | undefined;
  readonly #listeners = new Set<(workspaceId: string) => void>();
  /**
   * Signed out until the first reconcile; the steps read this field when they run, not when they
   * are queued.
   */
  #state: ChannelAuthState = { authenticated: false };

  constructor(
    services: Readonly<Record<Provider, AssistantChannelService>>,
    hosting?: DesktopAssistantChannelHostingClient,
    handoff?: DesktopAssistantChannelHandoff,
    resolveConversation?: (workspaceId: string) => Promise<LocalConversation>,
    hasCredential?: (workspaceId: string, provider: Provider, state: ChannelAuthState) => Promise<boolean>,
  ) {
    this.#channels = new Map(
      PROVIDERS.map((provider) => [
        provider,
        { service: services[provider], tail: Promise.resolve(), isActive: false, needsCleanup: false },
      ]),
    );
    this.#hosting = hosting;
    this.#handoff = handoff;
    this.#resolveConversation = resolveConversation;
    this.#hasCredential = hasCredential;
  }

  onChanged(listener: (workspaceId: string) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async localConversation(workspaceId: string): Promise<LocalConversation> {
    if (!this.#resolveConversation) throw new Error("ASSISTANT_LOCAL_CONVERSATION_UNAVAILABLE");
    return this.#resolveConversation(workspaceId);
  }

  #channel(provider: Provider): Channel {
    const channel = this.#channels.get(provider);
    if (!channel) throw new Error("ASSISTANT_PROVIDER_INVALID");
    return channel;
  }

  /**
   * Tells who is signed in and where, for example ["ann","w",1]. When one of the three parts
   * changes, results of steps that were queued before are no longer recorded.
   */
  get #owner(): string {
    const state = this.#state;
    return state.authenticated
      ? JSON.stringify([state.actorId, state.currentWorkspaceId, state.selectionVersion])
      : "";
  }

  #isPending(workspaceId: string, provider: Provider): boolean {
    return this.#handoff?.isPending(workspaceId, provider) ?? false;
  }

  // One step at a time for each service

  #serial(provider: Provider, step: () => Promise<Snapshot>): Promise<Snapshot> {
    const channel = this.#channel(provider);
    channel.read = undefined;
    // Taken when the step is queued: one that had to wait through a change of user must not be
    // recorded for the new one.
    const owner = this.#owner;
    // The step runs only because the tail never rejects. A step must not await another queued step
    // of its own provider, since that one waits for this one to end; steps therefore call the
    // unqueued helpers.
    const result = channel.tail.then(step).then((snapshot) => {
      this.#record(provider, owner, currentWorkspaceId(this.#state), snapshot);
      return snapshot;
    });
    // The caller still gets the failure through the result; the queue goes on without it.
    channel.tail = result.catch(() => undefined);
    return result;
  }

  #record(provider: Provider, owner: string, workspaceId: string | undefined, snapshot: Snapshot): void {
    if (owner !== this.#owner) return;
    // A snapshot without a host comes from a local service, so it counts as local.
    const { executionHost = "LOCAL", state } = snapshot;
    this.#channel(provider).isActive =
      executionHost === "LOCAL" && state !== "DISCONNECTED" && state !== "ERROR";
    if (workspaceId !== undefined) this.#remember(provider, workspaceId, snapshot);
  }

  #remember(provider: Provider, workspaceId: string, snapshot: Snapshot): void {
    const channel = this.#channel(provider);
    // The workspace is part of the text, so an equal snapshot in another workspace is announced
    // again.
    const text = JSON.stringify([workspaceId, snapshot]);
    if (text === channel.remembered) return;
    channel.remembered = text;
    for (const listener of this.#listeners) {
      try {
        listener(workspaceId);
      } catch {
        // A page's failure is no reason to stop receiving.
      }
    }
  }

  // Reading

  snapshot(workspaceId: string, provider: Provider = DEFAULT_PROVIDER): Promise<Snapshot> {
    const channel = this.#channel(provider);
    if (channel.read?.workspaceId === workspaceId) return channel.read.result;
    const result = this.#serial(provider, () => this.#resolveSnapshot(workspaceId, provider));
    const read = { workspaceId, result };
    // Has to follow the call above, because queueing a step clears this field.
    channel.read = read;
    const forget = () => {
      // By now a later read may have taken the place, and that one must stay.
      if (channel.read === read) channel.read = undefined;
    };
    // Handles both outcomes, so this side chain leaves no unhandled rejection; the caller sees the
    // failure in the result.
    result.then(forget, forget);
    return result;
  }

  async #resolveSnapshot(workspaceId: string, provider: Provider): Promise<Snapshot> {
    const owner = this.#owner;
    try {
      if (!this.#hosting) return await this.#channel(provider).service.snapshot(workspaceId);
      // A hand-back that failed earlier is made up for before the read. If it fails again, so does
      // the read, and it stays owed.
      if (this.#handoff?.isOwed(workspaceId, provider))
        await this.#handoff.restoreCloudHost(workspaceId, provider);
      // The work runs inside the read, so an identity check that the local service makes can reuse
      // this answer.
      return await this.#hosting.readSnapshot(workspaceId, provider, async (remote) => {
        // A read claims a channel only if it is free, wasn't released by a disconnect and has its
        // sign-in on this desktop. Without a hasCredential callback it claims nothing.
        const mayHost =
          remote.unclaimed &&
          !remote.released &&
          (await this.#hasCredential?.(workspaceId, provider, this.#state));
        const current = mayHost ? await this.#claim(workspaceId, provider) : remote;
        return this.#applySnapshot(workspaceId, provider, current);
      });
    } catch (failure) {
      // Listeners are told of the error, but isActive keeps its value: a channel that was active
      // is still read in the next background pass.
      if (owner === this.#owner)
        this.#remember(provider, workspaceId, {
          provider,
          state: "ERROR",
          errorCode: "ASSISTANT_STATUS_UNAVAILABLE",
        });
      throw failure;
    }
  }

  async #applySnapshot(workspaceId: string, provider: Provider, remote: Snapshot): Promise<Snapshot> {
    const channel = this.#channel(provider);
    const { service } = channel;
    const isPending = this.#isPending(workspaceId, provider);
    // A pending hand-off keeps the local service in use although the cloud hosts, so that it can
    // offer a code. A released channel stops here even then.
    if ((remote.executionHost === "CLOUD" && !isPending) || remote.released) {
      this.#cancelTimer(channel);
      await service.prepareForQuit();
      // A credential that can't be read any more changes nothing about the host.
      if (remote.executionHost === "CLOUD")
        await this.#leave(service, workspaceId, remote).catch(() => undefined);
      return remote;
    }
    // These come from the control plane, and the local service's snapshot doesn't bring them.
    const { handoffUntil, cloudSessionId, cloudAvailable } = remote;
    const cloud = {
      ...(cloudSessionId !== undefined && { cloudSessionId }),
      ...(cloudAvailable !== undefined && { cloudAvailable }),
    };
    // With a lease that ends in 5000 ms the answer is CONNECTING, and the timer reads again after
    // 5100 ms, margin included. Once the moment is reached, the code goes on below.
    if (handoffUntil !== undefined && handoffUntil > Date.now()) {
      // A save that waits for this lease would hold up the stop until its end; it receives nothing before.
      if (!this.#handoff?.isSaving(provider)) await service.prepareForQuit();
      this.#scheduleHandoff(provider, handoffUntil);
      return { provider, state: "CONNECTING", executionHost: "LOCAL", handoffUntil, ...cloud };
    }
    this.#cancelTimer(channel);
    if (channel.needsCleanup) {
      // Reset before the attempt, so the cleanup is tried once. If it fails, the hand-off is
      // cancelled, because the old sign-in may still be there.
      channel.needsCleanup = false;
      if (isPending)
        await service.disconnect(workspaceId).catch((failure: unknown) => {
          this.#handoff?.cancel(provider);
          throw failure;
        });
    }
    // The cloud can be the host at this point only during a pending hand-off; if it is connected,
    // it goes on answering until the new code is scanned.
    const isStillAnswered = remote.executionHost === "CLOUD" && remote.state === "CONNECTED";
    // The later fields win: the host is LOCAL whatever the service itself reports.
    return {
      ...(await service.snapshot(workspaceId, remote.hostCount)),
      executionHost: "LOCAL",
      ...cloud,
      ...(isStillAnswered && { answeredAsBefore: true }),
    };
  }

  async #leave(service: AssistantChannelService, workspaceId: string, { state }: Snapshot): Promise<void> {
    const scope = assistantChannelCredentialScope(workspaceId, this.#state);
    await service.leave(scope, this.#locale, state === "CONNECTED");
  }

  #cancelTimer(channel: Channel): void {
    clearTimeout(channel.timer);
    channel.timer = undefined;
  }

  #scheduleHandoff(provider: Provider, handoffUntil: number): void {
    const channel = this.#channel(provider);
    // Replaces an earlier timer, so a channel has at most one.
    this.#cancelTimer(channel);
    const delay = Math.max(0, handoffUntil - Date.now() + HANDOFF_MARGIN_MS);
    channel.timer = setTimeout(() => {
      channel.timer = undefined;
      // Looked up when the timer fires, since the user may have changed workspace by then. Nobody
      // awaits this read, so its rejection is dropped; the read itself tells listeners of an
      // error.
      const workspaceId = currentWorkspaceId(this.#state);
      if (workspaceId !== undefined) this.snapshot(workspaceId, provider).catch(() => undefined);
    }, delay);
    // A waiting timer doesn't keep the process alive.
    channel.timer.unref();
  }

  // Commands

  #command(workspaceId: string, provider: Provider, command: AssistantChannelCommand): Promise<Snapshot> {
    // Thrown synchronously; the callers are async functions, where it becomes a rejection.
    if (!this.#hosting) throw new Error("ASSISTANT_HOSTING_UNAVAILABLE");
    return this.#hosting.command(workspaceId, provider, command);
  }

  #claim(workspaceId: string, provider: Provider): Promise<Snapshot> {
    return this.#command(workspaceId, provider, { operation: "host", executionHost: "LOCAL" });
  }

  get #locale() {
    return this.#state.authenticated ? this.#state.locale : defaultLocale;
  }

  /** What the control plane says; a channel that runs there can't run here. */
  async #readRemote(workspaceId: string, provider: Provider, claims = false) {
    const found = await this.#hosting?.snapshot(workspaceId, provider);
    // Looks at unclaimed but not at released: a user who connects the channel again overrides an
    // earlier disconnect. The claim's answer then takes the place of the snapshot that was found.
    const remote = claims && found?.unclaimed ? await this.#claim(workspaceId, provider) : found;
    // Without a control plane there is no remote, so the channel counts as local.
    const isInCloud = remote?.executionHost === "CLOUD" && !this.#isPending(workspaceId, provider);
    return { remote, isInCloud };
  }

  beginAuthorization(workspaceId: string, provider: Provider = DEFAULT_PROVIDER): Promise<Snapshot> {
    return this.#serial(provider, async () => {
      const channel = this.#channel(provider);
      const { remote, isInCloud } = await this.#readRemote(workspaceId, provider, true);
      if (isInCloud) {
        // The local service stops before the cloud begins, so that the two don't receive together.
        await channel.service.prepareForQuit();
        return this.#command(workspaceId, provider, { operation: "begin", locale: this.#locale });
      }
      // Either a lease is running or an earlier sign-in has to be cleared first. Both are done by
      // applying the snapshot. If the result carries handoffUntil, the user has to wait; otherwise
      // a code is requested below.
      if (remote && ((remote.handoffUntil ?? 0) > Date.now() || channel.needsCleanup)) {
        const applied = await this.#applySnapshot(workspaceId, provider, remote);
        if (applied.handoffUntil !== undefined) return applied;
      }
      return this.#local(await channel.service.beginAuthorization(workspaceId), remote);
    });
  }

  /** The local channel doesn't know what the cloud offers. */
  #local(snapshot: Snapshot, remote: Snapshot | undefined): Snapshot {
    if (!remote) return snapshot;
    const { cloudSessionId, cloudAvailable } = remote;
    return {
      ...snapshot,
      executionHost: "LOCAL",
      ...(cloudSessionId !== undefined && { cloudSessionId }),
      ...(cloudAvailable !== undefined && { cloudAvailable }),
    };
  }

  async refreshAuthorization(
    workspaceId: string,
    provider: Provider = DEFAULT_PROVIDER,
    verificationCode?: string,
  ): Promise<Snapshot> {
    const channel = this.#channel(provider);
    const owner = this.#owner;
    channel.read = undefined;
    // Only the choice is queued: the user may take minutes to scan, and may want to cancel meanwhile.
    const choice = channel.tail.then(async (): Promise<{ readonly result: Promise<Snapshot> }> => {
      const { remote, isInCloud } = await this.#readRemote(workspaceId, provider);
      if (!isInCloud) {
        // Started inside the queued step but not awaited there.
        const refreshed = channel.service.refreshAuthorization(workspaceId, provider, verificationCode);
        // The promise is wrapped in an object because an async function would otherwise wait for
        // it, and the queue would stand still until the scan is over.
        return { result: refreshed.then((snapshot) => this.#local(snapshot, remote)) };
      }
      await channel.service.prepareForQuit();
      const locale = this.#locale;
      // A plain refresh answers with the snapshot just read; a verification code goes to the
      // cloud.
      return {
        result:
          remote && verificationCode === undefined
            ? Promise.resolve(remote)
            : this.#command(workspaceId, provider, {
                operation: "verify",
                locale,
                verificationCode: verificationCode ?? "",
              }),
      };
    });
    channel.tail = choice.catch(() => undefined);
    // The inner await ends with the choice, the outer one with the scan itself. A failure of
    // either reaches the caller.
    const snapshot = await (await choice).result;
    // This path doesn't go through the serial helper, so it records its result itself, against the
    // owner from before the scan.
    this.#record(provider, owner, workspaceId, snapshot);
    return snapshot;
  }

  async #cancelHandoff(workspaceId: string, provider: Provider): Promise<Snapshot> {
    const channel = this.#channel(provider);
    // Comes first because it ends the wait for the lease; the stop below could otherwise last
    // until the lease is over.
    this.#handoff?.cancel(provider);
    this.#cancelTimer(channel);
    channel.needsCleanup = false;
    // A credential that was saved meanwhile is gone afterwards.
    await channel.service.prepareForQuit();
    if (!this.#handoff) throw new Error("ASSISTANT_CHANNEL_HANDOFF_UNAVAILABLE");
    // Sends a command only if the control plane doesn't name the cloud as host already.
    return this.#handoff.restoreCloudHost(workspaceId, provider);
  }

  disconnect(workspaceId: string, provider: Provider = DEFAULT_PROVIDER): Promise<Snapshot> {
    return this.#serial(provider, async () => {
      const { service } = this.#channel(provider);
      const { remote, isInCloud } = await this.#readRemote(workspaceId, provider);
      // Disconnecting during a hand-off only calls it off: the channel goes back to the cloud, and
      // no disconnect command is sent.
      if (this.#isPending(workspaceId, provider)) return this.#cancelHandoff(workspaceId, provider);
      const command = { operation: "disconnect" } as const;
      if (!isInCloud) {
        // The local sign-in goes first; the control plane is told afterwards, and a failure there
        // doesn't undo the disconnect.
        const disconnected = this.#local(await service.disconnect(workspaceId), remote);
        // Only the other desktops would go on showing this one as the host.
        if (remote) await this.#command(workspaceId, provider, command).catch(() => undefined);
        return disconnected;
      }
      await service.prepareForQuit();
      return this.#command(workspaceId, provider, command);
    });
  }

  setExecutionHost(workspaceId: string, provider: Provider, host: AssistantExecutionHost): Promise<Snapshot> {
    return this.#serial(provider, async () => {
      if (!this.#hosting) throw new Error("ASSISTANT_HOSTING_UNAVAILABLE");
      const channel = this.#channel(provider);
      const remote = await this.#hosting.snapshot(workspaceId, provider);
      const isPending = this.#isPending(workspaceId, provider);
      if (host === "LOCAL" && remote.executionHost === "CLOUD") {
        const handoff = this.#handoff;
        if (!handoff) throw new Error("ASSISTANT_CHANNEL_HANDOFF_UNAVAILABLE");
        // The user now wants the channel here, so an owed hand-back is dropped; the next read
        // would otherwise return it to the cloud.
        handoff.settle(provider);
        if (!isPending) {
          await channel.service.prepareForQuit();
          // With a credential the host command below is sent at once. Without one nothing is sent
          // yet: the cloud goes on hosting, and the hand-off sends the command when the new
          // credential is saved.
          if (!(await this.#hasCredential?.(workspaceId, provider, this.#state))) {
            handoff.select(workspaceId, provider, this.#state);
            channel.needsCleanup = true;
          }
        }
        // Asked again, because the selection above may have made it pending since the first look.
        if (this.#isPending(workspaceId, provider)) return this.#applySnapshot(workspaceId, provider, remote);
      } else if (host === "CLOUD") {
        if (isPending) return this.#cancelHandoff(workspaceId, provider);
        // Stopped before the command, so that the cloud doesn't start while this desktop still
        // receives.
        await channel.service.prepareForQuit();
      }
      const answer = await this.#command(workspaceId, provider, { operation: "host", executionHost: host });
      // The answer may carry a lease; applying it stops the service and sets the timer for the
      // next read.
      return this.#applySnapshot(workspaceId, provider, answer);
    });
  }

  // Following the signed-in user

  async reconcile(state: ChannelAuthState, background = false): Promise<void> {
    // Both values have to be taken before the new state is stored, because the owner is derived
    // from it.
    const previous = this.#state;
    const before = this.#owner;
    this.#state = state;
    // Being signed out before or now counts as a change, even if the owner's text is equal.
    const ownerChanged = !state.authenticated || !previous.authenticated || before !== this.#owner;
    if (ownerChanged) {
      // Hand-offs are cancelled before the services stop, so that no stop waits for a lease.
      this.#forget();
      for (const channel of this.#channels.values()) channel.remembered = undefined;
      if (previous.authenticated) await this.#stopAll();
    }
    // Stopping can take a while. If another reconcile has stored a newer state meanwhile, that
    // call does the rest.
    if (this.#state !== state) return;
    const workspaceId = currentWorkspaceId(state);
    if (workspaceId === undefined || !this.#hosting) return this.#reconcileServices(state);
    const read = (provider: Provider) =>
      this.#readInPass(provider, workspaceId, state, background && !ownerChanged);
    try {
      // Both reads finish before a failure is dealt with, so neither is still at work when the
      // stop begins.
      await settleAll([read("WECOM"), read("WEIXIN")]);
    } catch (failure) {
      // Covers Feishu too, which isn't read in this case.
      await this.#stopAll();
      throw failure;
    }
    // Its failure concerns no other channel.
    await read("FEISHU").catch(() => this.#stopQuietly("FEISHU"));
  }

  async #readInPass(
    provider: Provider,
    workspaceId: string,
    state: ChannelAuthState,
    mayskip: boolean,
  ): Promise<void> {
    const channel = this.#channel(provider);
    // A background pass may skip a channel with nothing running, scheduled, pending or owed,
    // provided that no credential is stored here either. Without a hasCredential callback it is
    // read anyway.
    const isIdle =
      mayskip &&
      !channel.isActive &&
      !channel.timer &&
      !this.#isPending(workspaceId, provider) &&
      !this.#handoff?.isOwed(workspaceId, provider);
    if (isIdle && this.#hasCredential && !(await this.#hasCredential(workspaceId, provider, state))) return;
    // The credential check may have outlasted this state; a newer pass then reads for itself.
    if (this.#state === state) await this.snapshot(workspaceId, provider);
  }

  #reconcileServices(state: ChannelAuthState): Promise<void> {
    return settleAll(
      [...this.#channels].map(async ([provider, channel]) => {
        this.#cancelTimer(channel);
        try {
          await channel.service.reconcile(state);
        } catch (failure) {
          // While a user is signed in, Feishu's failure stops only Feishu. When signed out it is
          // reported like the others, since the service may not have let go.
          if (provider !== "FEISHU" || !state.authenticated) throw failure;
          await this.#stopQuietly(provider);
        }
      }),
    );
  }

  /**
   * Clears what belongs to the previous owner but stops no service; the callers do that next.
   */
  #forget(): void {
    this.#handoff?.cancelAll();
    for (const channel of this.#channels.values()) {
      this.#cancelTimer(channel);
      channel.read = undefined;
      channel.isActive = false;
      channel.needsCleanup = false;
    }
  }

  #stopQuietly(provider: Provider): Promise<void> {
    return this.#channel(provider)
      .service.prepareForQuit()
      .catch(() => undefined);
  }

  #stopAll(): Promise<void> {
    // The stops start together, so one that fails doesn't keep the others from stopping; its
    // failure is reported once all have settled.
    return settleAll([...this.#channels.values()].map(({ service }) => service.prepareForQuit()));
  }

  prepareForQuit(): Promise<void> {
    this.#forget();
    return this.#stopAll();
  }
}

/** Without a confirmed host, nothing is received here: somebody else may be answering. */
export async function reconcileAssistantChannelsFailClosed(
  registry: Pick<DesktopAssistantChannelRegistry, "reconcile" | "prepareForQuit">,
  loadState: () => Promise<ChannelAuthState>,
  background = false,
): Promise<void> {
  try {
    // A state that can't be loaded ends in the catch below too, just like a failed pass.
    await registry.reconcile(await loadState(), background);
  } catch (failure) {
    // A failure to stop is dropped, so that the caller learns the first cause.
    await registry.prepareForQuit().catch(() => undefined);
    throw failure;
  }
}
