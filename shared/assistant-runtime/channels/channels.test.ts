/*
 * Runs the channel services against a messenger server in the same process, and follows messages
 * from the phone to the workbench and answers back. `startChannel` builds one desktop: the real
 * service with identity, credentials and workbench held in memory. `connect` adds a sign-in by
 * scanned code. A second `startChannel` with the same `stored` map plays a restart, as nothing
 * else is carried over. Where a case needs odd answers or broken connections, tests replace a
 * protocol's `connect` or call it directly against a tiny HTTP server.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startMessengers, type Messengers } from "../../../platform/messengers/server.ts";
import { messengersAt } from "./addresses.ts";
import type {
  AssistantChannelService,
  ChannelAuthState,
  ChannelMessage,
  ChannelMessageWorkbench,
  ChannelProgress,
  ChannelTransport,
} from "./contract.ts";
import { feishuProtocol } from "./feishu.ts";
import { channelCredentialName } from "./owner.ts";
import {
  DesktopWeComAssistantChannelService,
  DesktopWeixinAssistantChannelService,
  FeishuAssistantChannelService,
} from "./services.ts";
import { weixinProtocol } from "./weixin.ts";

/**
 * Its ids are those in `signedIn`. A test that stores a credential under
 * `channelCredentialName(owner)` relies on that, since the service has to find it for w1.
 */
const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };
const signedIn: ChannelAuthState = {
  authenticated: true,
  actorId: "a1",
  locale: "en-US",
  currentWorkspaceId: "w1",
  selectionVersion: 1,
  workspaces: [{ id: "w1", tenantId: "t1" }],
};

/** One desktop. `stored` is what outlives its end. */
function startChannel(
  provider: AssistantChannelProvider,
  { origin }: Pick<Messengers, "origin">,
  stored = new Map<string, unknown>(),
) {
  // In the order of arrival. A message whose source id is already here isn't added again, so the
  // workbench itself takes repeats.
  const taken: ChannelMessage[] = [];
  /** How many new messages went before what the last run had left. */
  const takenBeforeRest: number[] = [];
  const kept = new Set<string>();
  // Read at each call, so a test can change these while the service runs. Each status call uses up
  // one entry of `delaysMs`: with [0, 200] the first answers at once, the second after 200 ms, and
  // later ones at once again.
  const desktop = {
    isHosted: true,
    canStore: true,
    delaysMs: [] as number[],
    storingMs: 0,
    isStoring: false,
  };
  let transport: ChannelTransport | undefined;
  const workbench: ChannelMessageWorkbench = {
    connect: (given) => void (transport = given),
    async start(_owner, message) {
      if (!desktop.canStore) throw new Error("ENOSPC");
      if (!taken.some(({ sourceMessageId }) => sourceMessageId === message.sourceMessageId))
        taken.push(message);
    },
    async resume() {
      // Gives a new message time to overtake if the service doesn't wait for this promise. The
      // count is taken after the pause, so an overtaking message would show in it.
      await sleep(100);
      takenBeforeRest.push(taken.length);
    },
    passedOver: () => undefined,
    keep: async (_owner, { text }) => void kept.add(text),
  };
  const identity = {
    status: async () => {
      await sleep(desktop.delaysMs.shift() ?? 0);
      if (!desktop.isHosted) throw new Error("ASSISTANT_CHANNEL_HOST_NOT_LOCAL");
      return signedIn;
    },
  };
  const credentials = {
    // One map holds the credentials of whichever service is tested, and `never` fits the type that
    // each of them asks for.
    load: async (scope: string) => stored.get(scope) as never,
    async save(scope: string, credential: unknown) {
      // Set before the wait, so a test can act while a save is under way; the map changes only
      // after it. Nothing here sets it back to false.
      desktop.isStoring = true;
      await sleep(desktop.storingMs);
      stored.set(scope, credential);
    },
    remove: async (scope: string) => void stored.delete(scope),
  };
  const find = async () => messengersAt(origin);
  const service: AssistantChannelService =
    provider === "WECOM"
      ? new DesktopWeComAssistantChannelService(identity, credentials, workbench, undefined, find)
      : provider === "WEIXIN"
        ? new DesktopWeixinAssistantChannelService(identity, credentials, workbench, find)
        : new FeishuAssistantChannelService(identity, credentials, workbench, find);
  // Registered at the start, so the service is stopped even if the test fails halfway.
  onTestFinished(() => service.prepareForQuit());
  return {
    service,
    stored,
    taken,
    takenBeforeRest,
    kept,
    desktop,
    // Destructuring or spreading the result reads this at once, as `connect` does below. It would
    // throw there if the service hadn't yet given the workbench its transport.
    get transport() {
      if (!transport) throw new Error("not connected");
      return transport;
    },
    state: async () => (await service.snapshot("w1")).state,
  };
}

/**
 * Remembers in memory which parts of an answer have gone out. Two updates that share one are a
 * delivery and its repetition; a new one makes the same answer count as unsent.
 */
const noProgress = (): ChannelProgress => {
  const parts = new Set<string>();
  return { has: (part) => parts.has(part), add: async (part) => void parts.add(part) };
};

/**
 * Signs a bot in as a user would. The code is the piece of the authorization address that consists
 * of 24 hex digits. WeChat is connected right after the scan, while the other two first wait for a
 * binding code.
 */
async function connect(provider: AssistantChannelProvider, messengers: Messengers) {
  const channel = startChannel(provider, messengers);
  const { authorization } = await channel.service.beginAuthorization("w1");
  const code = authorization?.url.split(/[/?]/).find((part) => /^[0-9a-f]{24}$/.test(part)) ?? "";
  // Begun before the scan but awaited after it, because it waits for what the user does. Awaiting
  // it here would hold up the very scan that it needs.
  const scanned = channel.service.refreshAuthorization("w1", provider);
  messengers.scan(code);
  await scanned;
  const botId = messengers.store.state.bots.at(-1)?.id ?? "";
  const snapshot = await vi.waitFor(async () => {
    const current = await channel.service.snapshot("w1");
    expect(current.state).toBe(provider === "WEIXIN" ? "CONNECTED" : "AWAITING_BINDING");
    return current;
  });
  // Reads the server's store afresh at each call. A file stands in the list as its contents, so
  // texts and files can be compared together and in order.
  const said = () =>
    messengers.store.state.messages
      .filter((message) => message.isFromBot && message.botId === botId)
      .map(({ text, fileId }) =>
        fileId ? Buffer.from(messengers.store.state.files[fileId]?.base64 ?? "", "base64").toString() : text,
      );
  return { ...channel, channel, botId, snapshot, said };
}

// The steps build on each other: `taken` and `said()` keep growing from one to the next, so a step
// added in between shifts the counts that later ones expect.
test.each(["WECOM", "WEIXIN", "FEISHU"] as const)(
  "%s: the bound person's messages and files arrive once, answers go back, and strangers get nothing",
  async (provider) => {
    const messengers = await startMessengers();
    onTestFinished(() => messengers.close());
    const { channel, botId, snapshot, said } = await connect(provider, messengers);
    const { taken, service, desktop } = channel;

    if (provider !== "WEIXIN") {
      messengers.write(botId, "/bind 000000x", { personId: "stranger" });
      messengers.write(botId, "Hi", { personId: "stranger" });
      messengers.write(botId, snapshot.bindingCode ?? "");
      await vi.waitFor(async () => expect(await channel.state()).toBe("CONNECTED"));
      // `said()` has what the bot wrote to anybody, so a single greeting also shows that the
      // stranger got no answer to either message.
      await vi.waitFor(() => expect(said()).toEqual([expect.stringContaining("connected")]));
    }
    // Later checks start from here, so they needn't know whether this messenger has sent a
    // greeting.
    const welcome = said().length;
    // Who hosts the channel is known later for the file than for the text that follows it.
    desktop.delaysMs = [0, 200];
    messengers.write(botId, "Let me in", { personId: "stranger" });
    messengers.write(botId, "Write a summary", {
      file: { name: "notes.txt", bytes: Buffer.from("Ürümqi 早上好") },
    });
    await vi.waitFor(() => expect(taken).toHaveLength(2));
    // One message with a file arrives as two, the file first and without text.
    expect(taken.map(({ text }) => text)).toEqual(["", "Write a summary"]);
    const [withFile, message] = taken;
    if (!withFile || !message) throw new Error("nothing taken");
    const file = await channel.transport.download(owner, withFile.files[0] ?? "");
    expect([file.fileName, Buffer.from(file.bytes).toString()]).toEqual(["notes.txt", "Ürümqi 早上好"]);

    const fileId = await channel.transport.upload(owner, message, { ...file, fileName: "summary.md" });
    if (provider === "FEISHU") {
      // An empty file has to fail with 413, which `isRefused` counts as final and not as something
      // to try again.
      const empty = channel.transport.upload(owner, message, { ...file, bytes: new Uint8Array() });
      await expect(empty).rejects.toMatchObject({ status: 413 });
    }
    const replies = [{ id: "answer", content: "**Done**", fileIds: [fileId] }];
    const progress = noProgress();
    await channel.transport.update(owner, message, replies, progress);
    // The same progress again, as after a lost response: the list below must not show anything
    // twice.
    await channel.transport.update(owner, message, replies, progress);
    expect(said().slice(welcome)).toEqual(["**Done**", "Ürümqi 早上好"]);

    const before = said().length;
    // A row has 20 characters with its line break, so this makes 80,000 characters in 4,000 lines,
    // too much to send as texts alone.
    const long = "A row of the report\n".repeat(4000);
    const whole = [{ id: "long", content: long, fileIds: [] }];
    await channel.transport.update(owner, message, whole, progress);
    await channel.transport.update(owner, message, whole, progress);
    const parts = said().slice(before);
    // Six texts and one file, though the update ran twice. The sixth text says how many lines are
    // shown and names the file, which then brings the whole.
    expect(parts).toHaveLength(7);
    expect(parts[5]).toMatch(/ of 4,000 lines; all are in Full text \w{4}\.txt$/);
    expect(parts[6]).toBe(long);

    const [quotes] = messengers.store.state.messages.filter(({ text }) => text === "**Done**");
    messengers.write(botId, "What does this mean?", { quotes: quotes?.number ?? 0 });
    await vi.waitFor(() => expect(taken).toHaveLength(3));
    // `pop` takes the question out again, so two messages remain. The check that nothing is taken
    // while the channel is hosted elsewhere counts on that.
    expect(taken.pop()).toMatchObject({ text: "What does this mean?", quoted: "**Done**" });

    // Elsewhere the cloud answers: nothing is taken or sent, and nothing is lost.
    desktop.isHosted = false;
    messengers.write(botId, "While away");
    // New progress, so that the answer counts as unsent and it is the host check that stops it,
    // not an earlier delivery.
    await expect(channel.transport.update(owner, message, replies, noProgress())).rejects.toThrow(
      "NOT_LOCAL",
    );
    // WeCom never sends a message again, so it has to outlive a kill from the start.
    const kept = ["", "Write a summary", "What does this mean?", "While away"];
    await vi.waitFor(() => expect([...channel.kept]).toEqual(provider === "WECOM" ? kept : []));
    // Nothing tells that a message was left alone, so it gets 300 ms to turn up by mistake.
    await sleep(300);
    expect(taken).toHaveLength(2);
    desktop.isHosted = true;
    await vi.waitFor(() => expect(taken.at(-1)?.text).toBe("While away"));

    // A restart goes on by itself.
    await service.prepareForQuit();
    const restarted = startChannel(provider, messengers, channel.stored);
    messengers.write(botId, "Good morning");
    await vi.waitFor(async () => expect(await restarted.state()).toBe("CONNECTED"));
    // This desktop's list began empty. With just the new message in it, none of the earlier ones
    // has been brought a second time.
    await vi.waitFor(() => expect(restarted.taken.map(({ text }) => text)).toEqual(["Good morning"]));
    // One resume, and no new message taken before it had finished.
    expect(restarted.takenBeforeRest).toEqual([0]);

    // Somebody has removed the bot from the phone.
    await restarted.service.disconnect("w1");
    expect(await restarted.state()).toBe("DISCONNECTED");
    expect(restarted.stored.size).toBe(0);
  },
);

test.each(["WECOM", "WEIXIN", "FEISHU"] as const)(
  "%s: a contact from which the assistant has moved says so once, and doesn't act late",
  async (provider) => {
    const messengers = await startMessengers();
    onTestFinished(() => messengers.close());
    const { channel, service, taken, stored, snapshot, botId, said } = await connect(provider, messengers);
    // WeChat gives no binding code, as the scan has already bound the person.
    if (snapshot.bindingCode) messengers.write(botId, snapshot.bindingCode);
    await vi.waitFor(async () => expect(await channel.state()).toBe("CONNECTED"));
    messengers.write(botId, "Before");
    await vi.waitFor(() => expect(taken).toHaveLength(1));
    // Put into the store directly with neither text nor file, which makes it a message that the
    // service can't read. The bot has to say so instead of staying silent.
    messengers.store.add({ botId, personId: "lin", isFromBot: false, text: "" });
    await vi.waitFor(() => expect(said().at(-1)).toContain("can't read this kind of message"));
    const before = said().length;

    await service.prepareForQuit();
    // The map has a single entry, and its key is the name under which the credential is stored.
    const [scope = ""] = stored.keys();
    await service.leave(scope, "en-US", false);
    // With the call above this makes four, and still the contact is told just once.
    for (let pass = 0; pass < 3; pass += 1) await service.leave(scope, "en-US", true);
    await vi.waitFor(() => expect(said().slice(before)).toEqual([expect.stringContaining("another chat")]));
    await service.prepareForQuit();
    messengers.write(botId, "Pay the bill");
    // As if it had been written long ago.
    Object.assign(messengers.store.state.messages.at(-1) ?? {}, { sentAt: Date.now() - 60_000 });

    // The service was stopped above, and asking for its state brings it back. So the bill is a
    // message that waited while nobody was connected.
    await vi.waitFor(async () => expect(await channel.state()).toBe("CONNECTED"));
    await vi.waitFor(() => expect(said().at(-1)).toContain("has not been done"));
    messengers.write(botId, "Good morning");
    await vi.waitFor(() => expect(taken.map(({ text }) => text)).toEqual(["Before", "Good morning"]));
    // The two are the notice of the other chat and the refusal of the late message. "Good morning"
    // is taken without either being repeated.
    expect(said()).toHaveLength(before + 2);
  },
);

// Each row tells for each delivery in turn whether the upload works, and how the last text has to
// end. The first pattern alone has a group, which catches the file's name.
test.each([
  ["follows once it can, where the texts name it", [true, false, true], /all are in (Full text .*)$/],
  ["is said to be missing, where it couldn't go first", [false, true], /the rest is missing here$/],
])("after a broken connection, the whole of a long answer %s", async (_what, uploads, lastWords) => {
  const said: string[] = [];
  // The place in `uploads` of the delivery under way. The connection below reads it at each call,
  // so the loop further down decides what fails.
  let attempt = -1;
  const connecting = vi.spyOn(weixinProtocol, "connect").mockReturnValue({
    maxTextLength: 400,
    download: () => expect.unreachable(),
    async upload(_senderId, { fileName }) {
      if (!uploads[attempt]) throw new Error("ECONNRESET");
      return fileName;
    },
    async sendText(_target, text) {
      // The first delivery breaks off after two texts, whether or not its upload worked. The next
      // one therefore has to go on in the middle of the answer.
      if (attempt === 0 && said.length === 2) throw new Error("ECONNRESET");
      said.push(text);
    },
    sendFile: async (_target, name) => void said.push(name),
    close: () => undefined,
  });
  // `weixinProtocol` is one object for the whole file, and later tests connect through it for
  // real.
  onTestFinished(() => connecting.mockRestore());
  // A stored credential lets the service connect without a scan.
  const stored = new Map([[channelCredentialName(owner), { botId: "b", userId: "lin" }]]);
  const { service, transport } = startChannel("WEIXIN", { origin: "http://127.0.0.1:1" }, stored);
  await service.snapshot("w1");
  const target = { sourceMessageId: "m", roomId: "r", replyContext: '["lin",""]' };
  // 300 rows of 20 characters are 6,000, against the 400 that one text may have here.
  const replies = [{ id: "answer", content: "A row of the report\n".repeat(300), fileIds: [] }];
  const progress = noProgress();
  // All deliveries but the last have to fail. They share one progress, so a text that has gone out
  // isn't sent again by the next.
  for (attempt = 0; attempt < uploads.length; attempt += 1) {
    const sending = transport.update(owner, target, replies, progress);
    if (attempt < uploads.length - 1) await expect(sending).rejects.toThrow("ECONNRESET");
    else await sending;
  }
  const [, file] = lastWords.exec(said[5] ?? "") ?? expect.unreachable();
  // Six texts are sent in either row. In the first the file follows once, though two of its
  // uploads worked; in the second nothing follows, as the last text has already called the rest
  // missing.
  expect(said.slice(6)).toEqual(file ? [file] : []);
});

// The first desktop hosts as number 1. Number 2 follows it directly, so the waiting message is
// still carried out. Number 3 leaves a gap: somebody else was host in between and may have dealt
// with the message, so it is refused.
test.each([
  [2, "after a new sign-in", false],
  [3, "after another desktop, of which this one knows nothing", true],
])("as the channel's host number %i, %s, what waited is refused: %s", async (hostCount, _when, isRefused) => {
  const messengers = await startMessengers();
  onTestFinished(() => messengers.close());
  const { service, stored, botId, said } = await connect("WEIXIN", messengers);
  await service.snapshot("w1", 1);
  await service.prepareForQuit();
  messengers.write(botId, "Pay the bill");
  // A minute back, so that it was clearly written before the second desktop started.
  Object.assign(messengers.store.state.messages.at(-1) ?? {}, { sentAt: Date.now() - 60_000 });

  const restarted = startChannel("WEIXIN", messengers, stored);
  await restarted.service.snapshot("w1", hostCount);
  if (isRefused) await vi.waitFor(() => expect(said().at(-1)).toContain("has not been done"));
  else await vi.waitFor(() => expect(restarted.taken).toHaveLength(1));
  // Checked in both rows, since the refusal alone wouldn't show that the message was also kept
  // from the workbench.
  expect(restarted.taken).toHaveLength(isRefused ? 0 : 1);
});

test("whoever is bound while something else is stored stays so after a restart", async () => {
  const messengers = await startMessengers();
  onTestFinished(() => messengers.close());
  const { service, desktop, stored, botId, snapshot } = await connect("FEISHU", messengers);
  // The sign-in has already set `isStoring`, so it is reset here. Once it is true again, the
  // binding is being saved, and 500 ms remain to come in between.
  Object.assign(desktop, { storingMs: 500, isStoring: false });
  messengers.write(botId, snapshot.bindingCode ?? "");
  await vi.waitFor(() => expect(desktop.isStoring).toBe(true));
  // The new host number changes the same credential while the binding is still on its way to the
  // store.
  await service.snapshot("w1", 2);
  await service.prepareForQuit();
  // Both changes have to be in the one entry. If the second save started from the credential as it
  // was before the binding, `boundSenderId` would be lost.
  expect(stored.values().toArray()).toEqual([
    expect.objectContaining({ hostCount: 2, boundSenderId: "lin" }),
  ]);
});

test("WeChat: a message without an id of its own goes by its item's, and an unreadable one stops nothing", async () => {
  const item = (text: string, rest: object = {}) => ({ type: 1, text_item: { text }, ...rest });
  const message = (rest: object) => ({ message_type: 1, from_user_id: "lin", context_token: "c", ...rest });
  // The first has no id anywhere and has to be passed over. The second is known by its item's id,
  // 7, and the third by its own, 8.
  const msgs = [
    message({ item_list: [item("No id at all")] }),
    message({ item_list: [item("By its item", { msg_id: "7" })] }),
    // Newer phones only name what they quote.
    message({ message_id: 8, item_list: [item("What is that?", { ref_msg: { svr_id: "3" } })] }),
  ];
  const server = createServer((request, response) => {
    // `splice(0)` empties the list as it answers, so the first poll gets all three messages and
    // later ones get none.
    const isFirst = request.url === "/ilink/bot/getupdates" && msgs.length > 0;
    response.end(JSON.stringify({ ret: 0, msgs: isFirst ? msgs.splice(0) : [], get_updates_buf: "1" }));
  });
  // Port 0 lets the system choose a free one, which can be read from the server only once it
  // listens.
  await new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const [received, passedOver, stored] = [vi.fn(async () => {}), vi.fn(), Promise.withResolvers<unknown>()];
  const connection = await weixinProtocol.connect(
    messengersAt(baseUrl),
    { botId: "b", token: "t", userId: "lin", baseUrl, connectedAt: "2026-12-01T08:00:00.000Z" },
    {
      connected: () => undefined,
      reconnecting: () => undefined,
      ended: () => undefined,
      received,
      passedOver,
      store: async (credential) => stored.resolve(credential),
    },
  );
  onTestFinished(() => connection.close());
  // The credential now has the server's cursor and the context for replies. The checks below don't
  // wait, so they rely on this being stored after the messages were handed on.
  expect(await stored.promise).toMatchObject({ cursor: "1", replyContext: "c" });
  expect(received.mock.calls).toMatchObject([
    [{ id: "7", text: "By its item" }],
    [{ id: "8", text: "What is that?", quoted: "" }],
  ]);
  expect(passedOver).toHaveBeenCalledTimes(1);
});

test("Feishu: only a refused sign-in asks for a new scan; a busy service is tried again", async () => {
  // One code for each request. The expected calls show what has to become of them: 1 is reported
  // as a refused connection, 514 as an expired sign-in.
  const codes = [1, 514];
  const server = createServer((_request, response) => {
    response.setHeader("Content-Type", "application/json");
    response.end(JSON.stringify({ code: codes.shift(), msg: "no", data: {} }));
  });
  await new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const credential = {
    appId: "cli_0123456789abcdef",
    appSecret: "secret",
    connectedAt: "2026-12-01T08:00:00.000Z",
  };
  const ended = vi.fn<(code: string) => void>();
  // Throws if the connection reports anything but an end, as neither answer lets it connect.
  const unexpected = () => expect.unreachable();
  const connection = await feishuProtocol.connect(messengersAt(origin), credential, {
    connected: unexpected,
    reconnecting: unexpected,
    received: unexpected,
    store: unexpected,
    passedOver: unexpected,
    ended,
  });
  onTestFinished(() => connection.close());
  // The second call can come only if the service tried again by itself after the first.
  await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(2));
  expect(ended.mock.calls).toEqual([["ASSISTANT_CONNECTION_REFUSED"], ["ASSISTANT_SIGN_IN_EXPIRED"]]);
});
