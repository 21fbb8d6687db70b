/*
 * Runs a messenger's bot for the signed-in owner: a scan yields its credential, a receiver hands
 * the bound person's messages to the workbench, and the workbench sends its replies through the
 * transport. A snapshot opens the receiver from the stored credential, a finished scan from the
 * new one, and both end in `#connect`. Stopping raises `#era`, by which work that was waiting then
 * notices that it is outdated. Each receiver has two chains of promises, `storing` for changes of
 * its credential and `handedOn` for messages, and both keep their order.
 */
import { createHash, randomInt } from "node:crypto";
import {
  ASSISTANT_SCAN_EXPIRED,
  type AssistantChannelProvider,
  type AssistantChannelSnapshot,
  type AssistantChannelState,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { fullTextName } from "@corvane/client-sdk/text/shorten.ts";
import { createTranslator, defaultLocale, type Locale, type MessageKey } from "@corvane/localization";
import type { FindMessengers } from "./addresses.ts";
import type { BotConnection, BotProtocol, ReceivedMessage, Scan } from "./bot.ts";
import type {
  AssistantChannelService,
  ChannelAuthorization,
  ChannelAuthState,
  ChannelCredentials,
  ChannelIdentity,
  ChannelMessage,
  ChannelMessageWorkbench,
  ChannelProgress,
  ChannelReply,
  ChannelReplyTarget,
  ChannelTransport,
} from "./contract.ts";
import type { ChannelCredential } from "./credentials.ts";
import { assistantChannelCredentialScope, channelOwner } from "./owner.ts";
import { splitBeginning, splitText } from "./text.ts";

export interface ChannelPorts<Credential> {
  readonly identity: ChannelIdentity;
  readonly credentials: ChannelCredentials<Credential>;
  readonly workbench: ChannelMessageWorkbench;
  readonly authorization?: ChannelAuthorization | undefined;
  readonly findMessengers: FindMessengers;
}

/** More than this goes along as a file. WeChat takes ten messages for each one of the user. */
const MAX_TEXTS = 6;
const MAX_BINDING_ATTEMPTS = 5;
/**
 * The same refusal isn't repeated within this time.
 */
const REFUSAL_PAUSE_MS = 10_000;

/** A scan in progress. */
interface Authorization<Credential> {
  readonly scope: string;
  readonly scan: Scan<Credential>;
  readonly abort: AbortController;
  state: AssistantChannelState;
  /**
   * Once it is set, `refreshAuthorization` takes no further step. The scan stays, so that
   * snapshots show the error until another scan begins or everything stops.
   */
  errorCode?: string;
  /** The step that waits for the user. */
  step?: Promise<void> | undefined;
}

/** The bot that receives, or has stopped for a reason that only the user can mend. */
interface Receiver<Credential> {
  readonly scope: string;
  readonly owner: WorkbenchOwnerScope;
  /**
   * Replaced only after the new one has been saved, so a failed save leaves the old one in use.
   */
  credential: Credential;
  /** Settles when the latest change of the credential is stored. */
  storing: Promise<void>;
  state: AssistantChannelState;
  errorCode?: string;
  /**
   * Missing until the protocol has connected. `#connected` refuses to send without it.
   */
  connection?: BotConnection;
  /**
   * Set as long as nobody is bound. `#describe` then reports a connected receiver as waiting for
   * the binding.
   */
  bindingCode?: string | undefined;
  failedBindings: number;
  /** The latest message that got no agent was told so. */
  refusal?: { readonly text: string; readonly at: number };
  /**
   * Set by `#closeReceiver` and not taken back. Callbacks and messages may still hold this
   * receiver after another has replaced it, and learn it from here.
   */
  isClosed: boolean;
  /** Settles when the latest message has been handed on. */
  handedOn: Promise<void>;
}

/**
 * The number runs from 0 to 999999 and keeps its zeros in front: 42 gives `/bind 000042`.
 */
const newBindingCode = () => `/bind ${String(randomInt(1_000_000)).padStart(6, "0")}`;

/** The bot or the person whom an answer was meant for is gone. */
const receiverGone = () => Object.assign(new Error("ASSISTANT_CHANNEL_RECEIVER_GONE"), { status: 410 });

/**
 * Depends only on the message answered and the part's name, so a part that is sent again carries
 * the same key as the first time.
 */
const partKey = (target: ChannelReplyTarget, part: string) =>
  createHash("sha256")
    .update(JSON.stringify([target.sourceMessageId, part]))
    .digest("hex")
    .slice(0, 32);

export class BotChannelService<Credential extends ChannelCredential> implements AssistantChannelService {
  readonly #protocol: BotProtocol<Credential>;
  readonly #ports: ChannelPorts<Credential>;
  #authorization: Authorization<Credential> | undefined;
  #receiver: Receiver<Credential> | undefined;
  /** Changes whenever everything stops, so that what was under way then is dropped. */
  #era = 0;
  /** What `leave` has settled, since it is called every few seconds. */
  #left: string | undefined;
  /** Reading a credential and connecting with it. */
  #opening: { readonly scope: string; readonly done: Promise<void> } | undefined;
  /** What may not be cut off: credentials and messages being stored. */
  readonly #writes = new Set<Promise<unknown>>();

  constructor(protocol: BotProtocol<Credential>, ports: ChannelPorts<Credential>) {
    this.#protocol = protocol;
    this.#ports = ports;
    // The transport is handed over before there is a receiver. Its methods look for one at each
    // call, and fail as long as none is connected.
    ports.workbench.connect(this.#transport());
  }

  get #provider(): AssistantChannelProvider {
    return this.#protocol.provider;
  }

  /**
   * Throws for a state that is signed out or in another workspace, so callers get no further than
   * this with it.
   */
  async #enter(workspaceId: string) {
    const state = await this.#ports.identity.status();
    return {
      state,
      owner: channelOwner(workspaceId, state),
      scope: assistantChannelCredentialScope(workspaceId, state),
    };
  }

  async snapshot(workspaceId: string, hostCount?: number): Promise<AssistantChannelSnapshot> {
    // Read before the first wait. If everything stops meanwhile, this pass must not open again
    // what `#stop` has closed.
    const era = this.#era;
    const { owner, scope } = await this.#enter(workspaceId);
    if (era === this.#era) await this.#receive(owner, scope, hostCount);
    return this.#describe(scope);
  }

  async beginAuthorization(workspaceId: string): Promise<AssistantChannelSnapshot> {
    const era = this.#era;
    const { scope } = await this.#enter(workspaceId);
    // The old scan ends before a new one is asked for, so it can't finish and connect in the
    // meantime.
    this.#endAuthorization();
    const abort = new AbortController();
    const scan = await this.#protocol.beginScan(await this.#ports.findMessengers(), abort.signal);
    if (era !== this.#era) return this.#describe(scope);
    // Once more, since another call may have put its own scan here while this one was waiting.
    this.#endAuthorization();
    this.#authorization = { scope, scan, abort, state: "AWAITING_SCAN" };
    if (scan.page !== undefined) await this.#ports.authorization?.open(scan.page);
    return this.#describe(scope);
  }

  async refreshAuthorization(
    workspaceId: string,
    _provider: AssistantChannelProvider = this.#provider,
    verificationCode?: string,
  ): Promise<AssistantChannelSnapshot> {
    const { state, owner, scope } = await this.#enter(workspaceId);
    const authorization = this.#authorization;
    if (authorization?.scope === scope && authorization.errorCode === undefined) {
      // Without a code the scan can't go on, so a mere refresh only describes the state.
      const waitsForCode = authorization.state === "AWAITING_VERIFICATION" && verificationCode === undefined;
      if (!waitsForCode) {
        // Calls that come during a step wait for the same one. The field is cleared on failure
        // too, so that the next call can try again.
        authorization.step ??= this.#advance(authorization, owner, state, verificationCode).finally(() => {
          authorization.step = undefined;
        });
        await authorization.step;
      }
    }
    return this.#describe(scope);
  }

  async #advance(
    authorization: Authorization<Credential>,
    owner: WorkbenchOwnerScope,
    state: ChannelAuthState,
    verificationCode: string | undefined,
  ): Promise<void> {
    const { scan, scope, abort } = authorization;
    const { signal } = abort;
    // After an abort the failure is only the echo of our own signal. It counts as no step, and
    // whoever waits for the refresh gets a plain snapshot.
    const step = await scan.next(signal, verificationCode).catch((failure: unknown) => {
      if (signal.aborted) return undefined;
      throw failure;
    });
    // Without a step the state stays as it was, and a later refresh asks the scan again.
    if (!step || signal.aborted) return;
    if (step.kind === "verification") {
      authorization.state = "AWAITING_VERIFICATION";
      return;
    }
    if (step.kind === "expired") {
      authorization.state = "DISCONNECTED";
      authorization.errorCode = ASSISTANT_SCAN_EXPIRED;
      return;
    }
    // From here on the snapshot no longer carries the scan's address, which `#describe` gives only
    // with `AWAITING_SCAN`.
    authorization.state = "CONNECTING";
    // The old receiver goes first and finishes its storing. Under the same scope, a late change of
    // its credential would overwrite the one saved below.
    await this.#closeReceiver();
    const era = this.#era;
    try {
      // The cloud may have to let go first.
      await this.#write(this.#ports.credentials.save(scope, step.credential));
    } finally {
      // A failed save ends the scan as well. Another scan that has taken its place meanwhile is
      // left alone.
      if (this.#authorization === authorization) this.#authorization = undefined;
    }
    // Stopped during the save: the credential is stored but not connected, and a later snapshot
    // can open it.
    if (era !== this.#era) return;
    await this.#connect(owner, scope, step.credential);
    if (state.authenticated) await this.#ports.authorization?.connected(state.locale);
  }

  async disconnect(workspaceId: string): Promise<AssistantChannelSnapshot> {
    const { scope } = await this.#enter(workspaceId);
    // Writes under way are finished first. The other way round, a late save could bring the
    // removed credential back.
    await this.#stop();
    await this.#write(this.#ports.credentials.remove(scope));
    return this.#describe(scope);
  }

  async reconcile(state: ChannelAuthState): Promise<void> {
    const workspaceId = state.authenticated ? state.currentWorkspaceId : undefined;
    if (workspaceId === undefined) return this.#stop();
    const owner = channelOwner(workspaceId, state);
    // Only another owner makes the receiver stop. For the same one the snapshot below finds it in
    // place and leaves it connected.
    if (this.#receiver && !sameWorkbenchOwner(this.#receiver.owner, owner)) await this.#stop();
    await this.snapshot(workspaceId);
  }

  async leave(scope: string, locale: Locale, isAnswered: boolean): Promise<void> {
    const { credentials, findMessengers, workbench } = this.#ports;
    const left = isAnswered ? "TOLD" : "SILENT";
    // A repeated call ends here without reading the store.
    if (this.#left === `${scope}:${left}`) return;
    const credential = await credentials.load(scope);
    // Noted only once the credential could be read, so that a failed reading is tried again.
    this.#left = `${scope}:${left}`;
    // `TOLD` is final, whereas `SILENT` can still become `TOLD`: a call with `isAnswered` then
    // saves the new value and tells the person.
    if (!credential || credential.left === left || credential.left === "TOLD") return;
    // Before it is said, so that it can't be said twice.
    await this.#write(credentials.save(scope, { ...credential, left }));
    if (!isAnswered) return;
    const text = createTranslator(locale)("assistantChannels.reply.moved");
    const telling = findMessengers().then((messengers) => this.#protocol.tell(messengers, credential, text));
    // Whoever asks for the host needn't wait for it, but a service may allow the bot only one connection.
    this.#write(telling).catch((failure: unknown) => workbench.passedOver(failure));
  }

  prepareForQuit(): Promise<void> {
    return this.#stop();
  }

  async #stop(): Promise<void> {
    // Raised before anything is awaited, so that work which goes on during the closing already
    // sees the new era.
    this.#era++;
    this.#endAuthorization();
    await this.#closeReceiver();
    // A write that ends may lead to another, and `allSettled` waits only for those that were there
    // when it was called. Failures reach whoever began the write and don't end the loop.
    while (this.#writes.size > 0) await Promise.allSettled(this.#writes);
  }

  #endAuthorization(): void {
    this.#authorization?.abort.abort();
    this.#authorization = undefined;
  }

  async #closeReceiver(): Promise<void> {
    const receiver = this.#receiver;
    // Taken away before the first wait, so that nobody sends through a receiver that is closing
    // and a second call has nothing left to close.
    this.#receiver = undefined;
    if (!receiver) return;
    // A receiver that is still connecting has no connection to close here. `#open` sees this mark
    // afterwards and closes it.
    receiver.isClosed = true;
    await receiver.connection?.close();
    // What follows may be the credential of another bot.
    await receiver.storing;
  }

  /**
   * Result and failure pass through unchanged. The set only lets `#stop` wait until the work has
   * settled.
   */
  async #write<Result>(work: Promise<Result>): Promise<Result> {
    this.#writes.add(work);
    try {
      return await work;
    } finally {
      this.#writes.delete(work);
    }
  }

  #describe(scope: string): AssistantChannelSnapshot {
    const provider = this.#provider;
    // A scan goes before the receiver: while one is under way for this scope, the snapshot shows
    // its state even if a bot is connected.
    const authorization = this.#authorization?.scope === scope ? this.#authorization : undefined;
    if (authorization) {
      const { state, errorCode, scan } = authorization;
      return {
        provider,
        state,
        ...(errorCode !== undefined && { errorCode }),
        ...(state === "AWAITING_SCAN" && { authorization: { url: scan.url, expiresAt: scan.expiresAt } }),
      };
    }
    // A receiver of another scope is reported as disconnected, so that its binding code doesn't
    // reach a different owner.
    const receiver = this.#receiver?.scope === scope ? this.#receiver : undefined;
    if (!receiver) return { provider, state: "DISCONNECTED" };
    // `AWAITING_BINDING` isn't stored in the receiver's state. It follows from a connection for
    // which a binding code is still open.
    const { state, errorCode, bindingCode, credential } = receiver;
    return {
      provider,
      state: state === "CONNECTED" && bindingCode !== undefined ? "AWAITING_BINDING" : state,
      ...(errorCode !== undefined && { errorCode }),
      ...(bindingCode !== undefined && { bindingCode }),
      connectedAt: credential.connectedAt,
    };
  }

  // Receiving

  async #receive(owner: WorkbenchOwnerScope, scope: string, hostCount: number | undefined): Promise<void> {
    const receiver = this.#receiver;
    if (receiver?.scope === scope) {
      // A new credential doesn't know it yet.
      if (hostCount === undefined || hostCount === receiver.credential.hostCount) return;
      return this.#change(receiver, (credential) => ({ ...credential, hostCount }));
    }
    // Calls that come while the credential is being read share that opening, instead of reading
    // and connecting a second time.
    if (this.#opening?.scope === scope) return this.#opening.done;
    const era = this.#era;
    const done = (async () => {
      const { credentials } = this.#ports;
      let credential = await credentials.load(scope);
      const { left, hostCount: before = Infinity } = credential ?? {};
      // With 3 stored, a count of 4 doesn't yet mean that the channel was elsewhere, but 5 does.
      // Without a stored count the limit is infinite, and a missing new count is taken as 0, so in
      // both cases only `left` can tell.
      const wasElsewhere = left !== undefined || (hostCount ?? 0) > before + 1;
      if (credential && wasElsewhere && era === this.#era) {
        // Messages sent before `returnedAt` get a refusal instead of an agent, see `#refusalOf`.
        // Clearing `left` lets a later `leave` mark the credential and tell the person anew.
        credential = { ...credential, left: undefined, hostCount, returnedAt: Date.now() };
        await this.#write(credentials.save(scope, credential));
      }
      // Forgotten, so that the next `leave` looks into the store again.
      this.#left = undefined;
      // Asked again, since both the reading and the save may have taken long enough for a stop.
      if (credential && era === this.#era) await this.#connect(owner, scope, credential);
    })();
    const opening = { scope, done };
    this.#opening = opening;
    try {
      await done;
    } finally {
      // An opening for another scope may have replaced this one, and its entry has to stay.
      if (this.#opening === opening) this.#opening = undefined;
    }
  }

  /** Changes come from several sides at once, and each is made to what the one before has left. */
  #change(receiver: Receiver<Credential>, change: (credential: Credential) => Credential): Promise<void> {
    // The credential is read when its turn comes, not at the call. Two changes made at once would
    // otherwise start from the same one, and the second would undo the first.
    const stored = receiver.storing.then(async () => {
      const credential = change(receiver.credential);
      await this.#ports.credentials.save(receiver.scope, credential);
      receiver.credential = credential;
    });
    // The chain itself forgets failures, so that one failed save doesn't block all later ones. The
    // caller still gets the failure from `stored`.
    receiver.storing = stored.catch(() => undefined);
    return this.#write(stored);
  }

  async #connect(owner: WorkbenchOwnerScope, scope: string, credential: Credential): Promise<void> {
    await this.#closeReceiver();
    const isBound = this.#protocol.boundSender(credential) !== undefined;
    const receiver: Receiver<Credential> = {
      scope,
      owner,
      credential,
      storing: Promise.resolve(),
      state: "CONNECTING",
      failedBindings: 0,
      isClosed: false,
      handedOn: Promise.resolve(),
      bindingCode: isBound ? undefined : newBindingCode(),
    };
    // In place before the connection exists, so that a stop during the opening finds it and can
    // mark it as closed.
    this.#receiver = receiver;
    // Runs only up to its first wait before `handedOn` is set below, so no message can come in
    // ahead of that.
    const opening = this.#open(receiver);
    // What the last run has left goes before what comes now.
    receiver.handedOn = opening.catch(() => undefined);
    try {
      await opening;
    } finally {
      // Without a connection the next pass tries again.
      if (!receiver.connection && this.#receiver === receiver) this.#receiver = undefined;
    }
  }

  async #open(receiver: Receiver<Credential>): Promise<void> {
    const { findMessengers, workbench } = this.#ports;
    const { owner, credential } = receiver;
    // A change without a code also removes the error of the state before.
    const change = (state: AssistantChannelState, errorCode?: string) => {
      receiver.state = state;
      if (errorCode === undefined) delete receiver.errorCode;
      else receiver.errorCode = errorCode;
    };
    const connection = await this.#protocol.connect(await findMessengers(), credential, {
      connected() {
        // The first connection isn't resumed here, since `#open` does that itself at its end. Only
        // one that was lost in between is.
        const isBack = receiver.state === "RECONNECTING";
        change("CONNECTED");
        if (!isBack || receiver.isClosed) return;
        // What could not be sent meanwhile.
        workbench
          .resume(owner, credential.returnedAt)
          .catch((failure: unknown) => workbench.passedOver(failure));
      },
      reconnecting: () => change("RECONNECTING"),
      // Once opened, the receiver stays in place with its error. `#receive` finds it there and
      // doesn't connect again at each pass.
      ended: (code) => change("ERROR", code),
      received: (message) => this.#take(receiver, message),
      passedOver: (failure) => workbench.passedOver(failure),
      store: async (next) => {
        // By now the same scope may hold another bot's credential, which a late store would
        // overwrite.
        if (receiver.isClosed) throw new Error("ASSISTANT_CHANNEL_STOPPED");
        // The count is taken out and put back last, so whatever `next` carries, the one that
        // `#receive` has stored remains.
        await this.#change(receiver, ({ hostCount, ...credential }) => ({
          ...credential,
          ...next,
          hostCount,
        }));
      },
    });
    // Closed while the protocol was connecting, when `#closeReceiver` had nothing to close yet.
    if (receiver.isClosed) return connection.close();
    // Set before resuming, because replies that are sent then look for the connection here.
    receiver.connection = connection;
    await workbench.resume(owner, credential.returnedAt);
  }

  /**
   * Only the bound person's messages reach an agent. All others are acknowledged and forgotten. Messages are handed
   * on in the order of their arrival, since a text may belong to the file before it.
   */
  #take(receiver: Receiver<Credential>, received: ReceivedMessage): Promise<void> {
    const message = this.#boundMessage(receiver.credential, received);
    // To learn who is signed in and who hosts the channel takes the network, and a kill may come first.
    const kept =
      message &&
      !this.#refusalOf(receiver, message) &&
      this.#protocol.deliversOnce &&
      this.#write(this.#ports.workbench.keep(receiver.owner, message));
    // Waits for the message before it as well as for its own storing. If the storing fails, it
    // isn't handed on and the protocol gets the failure.
    const taken = Promise.all([kept, receiver.handedOn]).then(() => this.#handOn(receiver, received));
    // A failed message must not hold up the next one, so only `taken` carries the failure.
    receiver.handedOn = taken.catch(() => undefined);
    return taken;
  }

  async #handOn(receiver: Receiver<Credential>, received: ReceivedMessage): Promise<void> {
    const { identity, workbench } = this.#ports;
    const state = await identity.status();
    const owner = channelOwner(receiver.owner.workspaceId, state);
    // Throws instead of dropping the message silently, so that the protocol learns that nobody
    // took it.
    if (receiver.isClosed || !sameWorkbenchOwner(owner, receiver.owner))
      throw new Error("ASSISTANT_CHANNEL_STOPPED");
    // Worked out again, since the message before it may have been the `/bind` that bound this
    // sender. On arrival the sender was still a stranger.
    const message = this.#boundMessage(receiver.credential, received);
    // The order matters: a refusal goes before the agent, and binding is tried only while nobody
    // is bound. A stranger's message to a bound bot falls through and is done with.
    const refusal = message && this.#refusalOf(receiver, message);
    if (refusal) await this.#refuse(receiver, received, this.#say(state, refusal));
    else if (message) await this.#write(workbench.start(owner, message));
    else if (this.#protocol.boundSender(receiver.credential) === undefined)
      await this.#bind(receiver, received, state);
  }

  /** Why a message gets no agent. */
  #refusalOf(
    { credential }: Receiver<Credential>,
    { text, files, quoted, sentAt = Infinity }: ChannelMessage,
  ): MessageKey | undefined {
    // Some services count in seconds.
    if (sentAt + 1000 < (credential.returnedAt ?? 0)) return "assistantChannels.reply.notDone";
    // A quote without any words is enough to reach an agent.
    const isEmpty = text.trim() === "" && files.length === 0 && quoted === undefined;
    return isEmpty ? "assistantChannels.reply.unreadable" : undefined;
  }

  async #refuse(
    receiver: Receiver<Credential>,
    { id, senderId, replyContext }: ReceivedMessage,
    text: string,
  ): Promise<void> {
    // What has piled up is refused at once.
    if (receiver.refusal?.text === text && Date.now() - receiver.refusal.at < REFUSAL_PAUSE_MS) return;
    // Noted before sending, so an answer that fails counts for the pause too.
    receiver.refusal = { text, at: Date.now() };
    const key = createHash("md5").update(`refused:${id}`).digest("hex");
    // A service that takes no answer must not bring the message for ever.
    await receiver.connection?.sendText({ senderId, replyContext, key }, text).catch(() => undefined);
  }

  #boundMessage(
    credential: Credential,
    { id, senderId, text, files, quoted, sentAt, replyContext }: ReceivedMessage,
  ): ChannelMessage | undefined {
    // With nobody bound there is no sender to match, so this gives no message then either.
    if (this.#protocol.boundSender(credential) !== senderId) return undefined;
    const provider = this.#provider.toLowerCase();
    // Colons separate the parts of the room's id, so those inside the ids are replaced: bot `a:b`
    // and sender `c` end in `a_b:c`.
    const room = [this.#protocol.botId(credential), senderId].map((part) => part.replaceAll(":", "_"));
    // `replyContext` packs the sender together with the service's own context. `#connected`
    // unpacks the pair when a reply is sent.
    return {
      sourceMessageId: `${provider}:${createHash("sha256").update(id).digest("hex")}`,
      roomId: `${provider}:single:${room.join(":")}`,
      text,
      files,
      quoted,
      sentAt,
      replyContext: JSON.stringify([senderId, replyContext]),
    };
  }

  async #bind(
    receiver: Receiver<Credential>,
    { id, senderId, text, replyContext }: ReceivedMessage,
    state: ChannelAuthState,
  ): Promise<void> {
    // Spaces and capitals are forgiven: ` /Bind  000042` matches `/bind 000042`.
    if (text.trim().replace(/\s+/g, " ").toLowerCase() !== receiver.bindingCode) {
      // Nobody gets to try them all.
      if (text.trim().startsWith("/bind") && ++receiver.failedBindings >= MAX_BINDING_ATTEMPTS) {
        // The fifth wrong code in a row gets here, and the count starts anew for the code that
        // replaces it.
        receiver.bindingCode = newBindingCode();
        receiver.failedBindings = 0;
      }
      return;
    }
    // Stored before the code is withdrawn. If the save fails, the same code can be sent again.
    await this.#change(receiver, (credential) => this.#protocol.bind(credential, senderId));
    receiver.bindingCode = undefined;
    const welcome = this.#say(state, "assistantChannels.reply.bound");
    // The binding holds, whether or not it can be said.
    await receiver.connection
      ?.sendText(
        { senderId, replyContext, key: createHash("md5").update(`bound:${id}`).digest("hex") },
        welcome,
      )
      .catch(() => undefined);
  }

  #say(state: ChannelAuthState, key: MessageKey): string {
    return createTranslator(state.authenticated ? state.locale : defaultLocale)(key);
  }

  // Sending

  #transport(): ChannelTransport {
    // Nothing of a connection is held here, so one transport serves every receiver that follows.
    return {
      download: async (owner, file) => (await this.#connected(owner)).connection.download(file),
      upload: async (owner, target, file) => {
        const { connection, senderId } = await this.#connected(owner, target);
        return connection.upload(senderId, file);
      },
      update: (owner, target, replies, progress) => this.#send(owner, target, replies, progress),
    };
  }

  /** Fails while the channel isn't hosted here, the owner works elsewhere, or there is no connection. */
  async #connected(owner: WorkbenchOwnerScope, target?: ChannelReplyTarget) {
    const state = await this.#ports.identity.status();
    // Read after the wait, since the receiver may have been replaced during it.
    const receiver = this.#receiver;
    if (!sameWorkbenchOwner(channelOwner(owner.workspaceId, state), owner))
      throw new Error("ASSISTANT_WORKSPACE_DENIED");
    if (!receiver?.connection || !sameWorkbenchOwner(receiver.owner, owner))
      throw new Error("ASSISTANT_CHANNEL_STOPPED");
    // Downloads have no target and so no person to check. Their two texts stay empty.
    const [senderId, replyContext] = target
      ? (JSON.parse(target.replyContext) as [string, string])
      : ["", ""];
    // Someone else may have been bound since the question came, and must not get the answer to it.
    if (target && this.#protocol.boundSender(receiver.credential) !== senderId) throw receiverGone();
    const locale = state.authenticated ? state.locale : defaultLocale;
    return { connection: receiver.connection, senderId, replyContext, locale };
  }

  async #send(
    owner: WorkbenchOwnerScope,
    target: ChannelReplyTarget,
    replies: readonly ChannelReply[],
    progress: ChannelProgress,
  ): Promise<void> {
    for (const { id, content, fileIds } of replies) {
      // Looked up for each reply, since the bot or its owner may change while the one before is
      // being sent.
      const { connection, senderId, replyContext, locale } = await this.#connected(owner, target);
      const send = async (
        part: string,
        action: (to: { senderId: string; replyContext: string; key: string }) => Promise<void>,
      ) => {
        // Reply `r1` gives names such as `r1:text-0`, `r1:whole` and `r1:file-` with the file's
        // id. They have to stay the same from one attempt to the next.
        const name = `${id}:${part}`;
        // An earlier attempt has already sent this part.
        if (progress.has(name)) return;
        await action({ senderId, replyContext, key: partKey(target, name) });
        // Only after sending. If it breaks off between the two, the part goes out again with the
        // same key instead of getting lost.
        await progress.add(name);
      };
      let texts = splitText(content, connection.maxTextLength);
      // Many phones can't open Markdown files.
      const fileName = fullTextName(locale, content).replace(/md$/, "txt");
      const uploadWhole = () =>
        connection.upload(senderId, { fileName, mediaType: "text/plain", bytes: Buffer.from(content) });
      let whole: string | undefined;
      // A mark in the progress and not a part that is sent: it says that the texts name the file.
      const promise = `${id}:names-whole`;
      if (texts.length > MAX_TEXTS) {
        // Settled before the first text, which doesn't wait for a file that can't go. One that is named has to come.
        if (!progress.has(promise) && !progress.has(`${id}:text-0`)) {
          // A failed upload isn't fatal here. The texts then go without naming a file, and none is
          // sent at the end.
          whole = await uploadWhole().catch(() => undefined);
          if (whole !== undefined) await progress.add(promise);
        }
        // Taken from the progress and not from `whole`, so that a later attempt words and cuts the
        // texts as the first did. Their indexes would otherwise stand for other pieces.
        const reader = { locale, place: progress.has(promise) ? fileName : undefined };
        texts = splitBeginning(content, connection.maxTextLength, MAX_TEXTS, reader);
      }
      for (const [index, text] of texts.entries())
        await send(`text-${index}`, (to) => connection.sendText(to, text));
      // In a later attempt `whole` is empty although the file was promised, so it is uploaded
      // again.
      if (progress.has(promise))
        await send("whole", async (to) => connection.sendFile(to, whole ?? (await uploadWhole())));
      // A failure here leaves the method, and the replies after it wait for another attempt, which
      // skips what the progress holds.
      for (const fileId of fileIds) await send(`file-${fileId}`, (to) => connection.sendFile(to, fileId));
    }
  }
}
